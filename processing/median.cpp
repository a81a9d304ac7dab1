#include "processing/median.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <optional>
#include <vector>

#include "core/waitbar.h"
#include "processing/median_rows.h"
#include "processing/row_order.h"
#include "processing/sliding_median.h"

using median_rows::neighbour;

namespace {

constexpr int rows_at_a_time = 8;    // between two signs to the worker of the next slice
constexpr int largest_selected = 5;  // reach of cubes that are faster without a histogram

// The part of the cube that a row sees: the same for all of its voxels, but for those at the ends.
class surroundings {
 public:
  surroundings(const voxels<const uint16_t>& grey, const median_cube& cube)
      : grey_(grey), cube_(cube), how_(cube.sigma > 0 ? median_rows::WEIGHTED : median_rows::MIDDLE) {
    const int r = cube.reach;
    if (how_ == median_rows::MIDDLE && r > largest_selected) return;
    for (int z = -r; z <= r; ++z) {
      for (int y = -r; y <= r; ++y) {
        for (int x = -r; x <= r; ++x) add(x, y, z);
      }
    }
    std::ranges::stable_sort(places_, {}, &place::weight);
  }

  median_rows::rule how() const { return how_; }

  std::vector<neighbour> of_row(int y, int z) const {
    std::vector<neighbour> result;
    for (const place& p : places_) {
      if (y + p.y < 0 || y + p.y >= grey_.height || z + p.z < 0 || z + p.z >= grey_.depth) continue;
      result.push_back({grey_.row(y + p.y, z + p.z).data(), p.x, p.weight});
    }
    return result;
  }

  // Calls body(row) for all rows that a row sees.
  template <class Body>
  void each_row(int y, int z, Body&& body) const {
    const int r = cube_.reach;
    for (int other_z = std::max(z - r, 0); other_z <= std::min(z + r, grey_.depth - 1); ++other_z) {
      for (int other_y = std::max(y - r, 0); other_y <= std::min(y + r, grey_.height - 1); ++other_y) {
        body(grey_.row(other_y, other_z).data());
      }
    }
  }

  // Does the row see nine whole rows, long enough for the fast way?
  bool has_cubes(int y, int z) const {
    return how_ == median_rows::MIDDLE && cube_.reach == 1 && grey_.width >= median_rows::cubes::shortest &&
           y > 0 && y < grey_.height - 1 && z > 0 && z < grey_.depth - 1;
  }

 private:
  struct place {
    int x, y, z;
    uint16_t weight;
  };

  void add(int x, int y, int z) {
    int weight = 1;
    if (how_ == median_rows::WEIGHTED) {
      weight = static_cast<int>(10 * std::exp(-(x * x + y * y + z * z) / (2 * cube_.sigma * cube_.sigma)));
    }
    if (weight > 0) places_.push_back({x, y, z, static_cast<uint16_t>(weight)});
  }

  const voxels<const uint16_t> grey_;
  const median_cube cube_;
  const median_rows::rule how_;
  std::vector<place> places_;
};

template <class Body>
void with_cube_rows(const voxels<const uint16_t>& grey, int y, int z, Body&& body) {
  const uint16_t* rows[9];
  for (int i = 0; i < 9; ++i) rows[i] = grey.row(y + i % 3 - 1, z + i / 3 - 1).data();
  body(rows);
}

// Slides a window along a row and calls write(x, median) for each place.
template <class Write>
void slide(std::optional<sliding_median>& kept, const surroundings& around, int y, int z, int width,
           int reach, Write&& write) {
  if (!kept) kept.emplace();  // large, so it stays empty between the rows
  sliding_median& window = *kept;
  const auto column = [&](int x) {
    return [&, x](auto&& body) {
      if (x >= 0 && x < width) around.each_row(y, z, [&](const uint16_t* row) { body(row[x]); });
    };
  };
  for (int x = 0; x < reach; ++x) window.add(column(x));
  for (int x = 0; x < width; ++x) {
    window.add(column(x + reach));
    window.remove(column(x - reach - 1));
    write(x, window.value());
  }
  for (int x = std::max(width - reach - 1, 0); x < width; ++x) window.remove(column(x));
}

// Adds up what body(first, last) returns for groups of slices. The workers take them in their order: where
// the image is flat they are done sooner.
template <class Body>
int64_t filter_slices(const char* title, int depth, int at_a_time, Body&& body) {
  std::atomic_ref(global_state.escape).store(0, std::memory_order_relaxed);
  const waitbar progress(title, depth);
  std::atomic<int64_t> filtered = 0;
  parallel_bands(depth, at_a_time, [&](int64_t first, int64_t last, int worker) {
    filtered += body(static_cast<int>(first), static_cast<int>(last));
    waitbarUpdate(worker, static_cast<int>(last - first), 0);
  });
  return filtered;
}

}  // namespace

int64_t median_into_back(const voxels<const uint16_t>& grey, const voxels<uint8_t>& low,
                         const voxels<uint8_t>& high, const median_cube& cube, const char* title) {
  const surroundings around(grey, cube);
  constexpr int tile = 32;  // rows that stay in the cache while the slices go by
  return filter_slices(
      title, grey.depth, std::clamp(grey.depth / 32, 1, 8), [&](int first, int last) -> int64_t {
        std::vector<uint16_t> medians(grey.width);
        median_rows::cubes cubes(grey.width);
        std::optional<sliding_median> window;
        size_t filtered = 0;
        const auto filter_row = [&](int y, int z) {
          if (abort_wanted()) return;
          if (around.has_cubes(y, z)) {
            with_cube_rows(grey, y, z, [&](const auto& rows) { cubes.medians(rows, medians.data()); });
          } else if (around.how() == median_rows::WEIGHTED || cube.reach <= largest_selected) {
            median_rows::select(around.of_row(y, z), around.how(), grey.width, medians.data());
          } else {
            slide(window, around, y, z, grey.width, cube.reach,
                  [&](int x, uint16_t value) { medians[x] = value; });
          }
          filtered += median_rows::write_back(medians.data(), grey.row(y, z), low.row(y, z).data(),
                                              high.row(y, z).data());
        };
        for (int top = 0; top < grey.height && !operation_aborted(); top += tile) {
          for (int z = first; z < last; ++z) {
            for (int y = top; y < std::min(top + tile, grey.height); ++y) filter_row(y, z);
          }
        }
        return static_cast<int64_t>(filtered);
      });
}

namespace {

class filter_in_place {
 public:
  filter_in_place(const voxels<uint16_t>& grey, const median_cube& cube)
      : grey_(grey),
        seen_{grey.data, grey.width, grey.height, grey.depth},
        cube_(cube),
        around_(seen_, cube) {}

  int64_t run(const char* title) {
    row_order order(grey_.depth, grey_.height, cube_.reach);
    return filter_slices(title, grey_.depth, 1, [&](int z, int) -> int64_t {
      const row_order::guard whole(order, z);
      return operation_aborted() ? 0 : filter_slice(z, order);
    });
  }

 private:
  int64_t filter_slice(int z, row_order& order) const {
    buffers b(grey_.width);
    int64_t filtered = 0;
    for (int y = 0; y < grey_.height && !abort_wanted(); ++y) {
      order.wait_for(y, z);
      filtered += grey_.width - std::ranges::count(grey_.row(y, z), 65535);
      if (cube_.sigma > 0) {
        filter_weighted(y, z);
      } else if (cube_.reach == 1) {
        filter_smallest(y, z, b);
      } else {
        const auto row = grey_.row(y, z);
        slide(b.window, around_, y, z, grey_.width, cube_.reach, [&](int x, uint16_t value) {
          if (row[x] == 65535) return;
          b.window->remove([&](auto&& body) { body(row[x]); });
          row[x] = value;
          b.window->add([&](auto&& body) { body(row[x]); });
        });
      }
      if (y % rows_at_a_time == 0) order.finish(y + 1, z);
    }
    return filtered;
  }

  struct buffers {
    explicit buffers(int width) : cubes(width), lowest(width), highest(width) {}
    median_rows::cubes cubes;
    std::vector<uint16_t> lowest, highest;
    std::optional<sliding_median> window;
  };

  // Only the left neighbour is not known beforehand.
  void filter_smallest(int y, int z, buffers& b) const {
    if (around_.has_cubes(y, z)) {
      with_cube_rows(seen_, y, z,
                     [&](const auto& rows) { b.cubes.bounds(rows, b.lowest.data(), b.highest.data()); });
    } else {
      auto neighbours = around_.of_row(y, z);
      const auto left = std::ranges::find_if(neighbours, [&](const neighbour& each) {
        return each.dx == -1 && each.row == seen_.row(y, z).data();
      });
      for (auto [value, bounds] : {std::pair(0, &b.lowest), std::pair(65535, &b.highest)}) {
        const std::vector<uint16_t> unknown(grey_.width, static_cast<uint16_t>(value));
        left->row = unknown.data();
        median_rows::select(neighbours, median_rows::MIDDLE, grey_.width, bounds->data());
      }
    }
    const auto row = grey_.row(y, z);
    uint16_t left = 0;
    for (int x = 0; x < grey_.width; ++x) {
      if (row[x] != 65535) row[x] = std::min(std::max(left, b.lowest[x]), b.highest[x]);
      left = row[x];
    }
  }

  void filter_weighted(int y, int z) const {
    const auto neighbours = around_.of_row(y, z);
    const auto row = grey_.row(y, z);
    median_rows::single_voxels voxels(neighbours, median_rows::WEIGHTED, grey_.width);
    for (int x = 0; x < grey_.width; ++x) {
      if (row[x] != 65535) row[x] = voxels.select(x);
    }
  }

  const voxels<uint16_t> grey_;
  const voxels<const uint16_t> seen_;
  const median_cube cube_;
  const surroundings around_;
};

}  // namespace

int64_t median_in_place(const voxels<uint16_t>& grey, const median_cube& cube, const char* title) {
  return filter_in_place(grey, cube).run(title);
}
