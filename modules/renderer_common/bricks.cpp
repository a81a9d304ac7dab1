#include "modules/renderer_common/bricks.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <list>
#include <utility>

#include "core/parallel.h"
#include "modules/renderer_common/row_range.h"
#include "processing/distance.h"

namespace {

// The newest results, by what they were derived from.
template <class Key, class Result>
class recent_results {
 public:
  struct entry {
    Key key;
    Result result;
  };

  template <class Make>
  const Result& get(const Key& key, Make&& make) {
    const auto known = std::ranges::find(all_, key, &entry::key);
    if (known != all_.end()) {
      all_.splice(all_.begin(), all_, known);
    } else {
      all_.push_front({key, make()});
      if (all_.size() > most) all_.pop_back();
    }
    return all_.front().result;
  }
  // The newest whose key is `like` the wanted one; null without any.
  template <class Like>
  const entry* find(Like&& like) const {
    const auto found = std::ranges::find_if(all_, like, &entry::key);
    return found == all_.end() ? nullptr : &*found;
  }

 private:
  static constexpr size_t most = 4;
  std::list<entry> all_;
};

// Calls body(y, z, brick) for the rows of bricks, on the workers; `brick` is the first of the row.
template <class Body>
void each_brick_row(const block_size& bricks, Body&& body) {
  parallel_bands(int64_t{bricks.height} * bricks.depth, 4, [&](int64_t first, int64_t end, int) {
    for (int64_t i = first; i < end; ++i) {
      body(static_cast<int>(i % bricks.height), static_cast<int>(i / bricks.height), i * bricks.width);
    }
  });
}

// Calls body(row) for the rows of voxels in a row of bricks, and those `around` it.
template <class T, class Body>
void each_voxel_row(const T* data, const block_size& size, int brick_y, int brick_z, int around,
                    Body&& body) {
  const auto first = [=](int brick) { return std::max((brick << brick_bits) - around, 0); };
  const auto end = [=](int brick, int limit) {
    return std::min(((brick + 1) << brick_bits) + around, limit);
  };
  for (int z = first(brick_z); z < end(brick_z, size.depth); ++z) {
    for (int y = first(brick_y); y < end(brick_y, size.height); ++y) {
      body(data + (static_cast<size_t>(z) * size.height + y) * size.width, y, z);
    }
  }
}

// The smallest and the largest of each brick's columns, then of the brick.
template <class T>
struct column_range {
  std::vector<T> min, max;

  explicit column_range(int width) : min(width, std::numeric_limits<T>::max()), max(width) {}
  void add(const T* row) { widen_range(row, min.size(), min.data(), max.data()); }
  void get(int brick, T* low, T* high) const {
    const size_t first = std::max((brick << brick_bits) - 1, 0);
    const size_t end = std::min<size_t>(((brick + 1) << brick_bits) + 1, min.size());
    *low = *std::min_element(min.begin() + first, min.begin() + end);
    *high = *std::max_element(max.begin() + first, max.begin() + end);
  }
};

struct range_key {
  stamped_block<uint16_t> norm;
  stamped_block<uint8_t> classes;
  block_size size;

  bool operator==(const range_key&) const = default;
};

using recent_ranges = recent_results<range_key, brick_ranges>;

// Commands mostly change one of the fields: what is known of the other stays.
brick_ranges find_ranges(const range_key& of, const recent_ranges& recent) {
  const auto* const like = recent.find([&](const range_key& known) {
    return known.size == of.size && !known.classes.data == !of.classes.data &&
           (known.norm == of.norm || known.classes == of.classes);
  });
  const bool knows_norm = like && like->key.norm == of.norm, knows_classes = like && !knows_norm;
  const block_size bricks = of.size.in_bricks();
  brick_ranges result = like ? like->result : brick_ranges{bricks, std::vector<brick_range>(bricks.count())};
  each_brick_row(bricks, [&](int y, int z, size_t brick) {
    if (!knows_norm) {
      column_range<uint16_t> columns(of.size.width);
      each_voxel_row(of.norm.data, of.size, y, z, 1,
                     [&](const uint16_t* row, int, int) { columns.add(row); });
      for (int x = 0; x < bricks.width; ++x)
        columns.get(x, &result.all[brick + x].norm_min, &result.all[brick + x].norm_max);
    }
    if (!knows_classes && of.classes.data) {
      column_range<uint8_t> columns(of.size.width);
      each_voxel_row(of.classes.data, of.size, y, z, 1,
                     [&](const uint8_t* row, int, int) { columns.add(row); });
      for (int x = 0; x < bricks.width; ++x)
        columns.get(x, &result.all[brick + x].class_min, &result.all[brick + x].class_max);
    }
  });
  return result;
}

struct depth_key {
  stamped_block<uint8_t> depth;
  block_size size;

  bool operator==(const depth_key&) const = default;
};

// Is no voxel of a row more than 1 above any voxel around it? Then no distance passes over a 0.
bool is_sound(const uint8_t* row, const block_size& size, int y, int z, std::vector<uint8_t>* lowest) {
  uint8_t* const low = lowest->data() + 1;
  const size_t width = size.width;
  std::fill_n(low, width, 255);
  for (int k = z > 0 ? -1 : 0; k <= (z + 1 < size.depth ? 1 : 0); ++k) {
    for (int j = y > 0 ? -1 : 0; j <= (y + 1 < size.height ? 1 : 0); ++j) {
      const uint8_t* const near = row + (static_cast<ptrdiff_t>(k) * size.height + j) * size.width;
      for (size_t x = 0; x < width; ++x) low[x] = std::min(low[x], near[x]);
    }
  }
  low[-1] = low[width] = 255;
  uint8_t wrong = 0;
  for (size_t x = 0; x < width; ++x) {
    const uint8_t least = std::min(std::min(low[x - 1], low[x + 1]), low[x]);
    wrong |= static_cast<uint8_t>(row[x] - least) > 1;
  }
  return !wrong;
}

// Takes what a row has less of into `least`. Returns the largest of the row.
uint8_t lower_to(const uint8_t* row, size_t width, uint8_t* __restrict least) {
  uint8_t most = 0;
  for (size_t x = 0; x < width; ++x) {
    least[x] = std::min(least[x], row[x]);
    most = std::max(most, row[x]);
  }
  return most;
}

// A bit for each 0 among four neighbours of a row, for all blocks that the row goes through.
void mark_zeros(const uint8_t* row, size_t width, int shift, uint64_t* __restrict zeros) {
  constexpr size_t edge = depth_leaps::block_edge;
  constexpr uint32_t low_bits = 0x7f7f7f7f;
  const auto four = [](uint32_t bytes) -> uint64_t {
    const uint32_t some = (((bytes & low_bits) + low_bits) | bytes) >> 7, none = ~some & 0x01010101;
    return (none | none >> 7 | none >> 14 | none >> 21) & 15;
  };
  const size_t whole = width / edge;
  for (size_t block = 0; block < whole; ++block) {
    uint32_t bytes;
    std::memcpy(&bytes, row + block * edge, edge);
    zeros[block] |= four(bytes) << shift;
  }
  for (size_t x = whole * edge; x < width; ++x) {
    zeros[whole] |= uint64_t{row[x] == 0} << (shift + x % edge);
  }
}

depth_leaps find_leaps(const depth_key& of) {
  constexpr int edge = depth_leaps::block_edge, bits = depth_leaps::block_bits;
  constexpr size_t behind = 4;  // what is read of the last ones goes beyond them
  const auto blocks = [](int voxels) { return (voxels + edge - 1) >> bits; };
  const int width = of.size.width, height = of.size.height, depth = of.size.depth;
  depth_leaps result;
  result.size = {blocks(width), blocks(height), blocks(depth)};
  result.least.resize(result.size.count() + behind);
  result.zeros.resize(result.size.count() + 1);
  std::atomic<bool> sound = true, any = false;
  parallel_bands(int64_t{result.size.height} * result.size.depth, 8, [&](int64_t first, int64_t end, int) {
    std::vector<uint8_t> least(width), around(width + 2);
    for (int64_t i = first; i < end && sound; ++i) {
      const int first_y = static_cast<int>(i % result.size.height) * edge;
      const int first_z = static_cast<int>(i / result.size.height) * edge;
      const size_t block = i * result.size.width;
      std::ranges::fill(least, 255);
      for (int z = first_z; z < std::min(first_z + edge, depth); ++z) {
        for (int y = first_y; y < std::min(first_y + edge, height); ++y) {
          const uint8_t* const row = of.depth.data + (static_cast<size_t>(z) * height + y) * width;
          const uint8_t most = lower_to(row, width, least.data());
          if (most > 0) any = true;
          // Marks that are not distances yet pass over nothing.
          if (most > 1 && !is_sound(row, of.size, y, z, &around)) sound = false;
          mark_zeros(row, width, (y % edge + z % edge * edge) * edge, &result.zeros[block]);
        }
      }
      for (int x = 0; x < width; x += edge) {
        result.least[block + x / edge] =
            *std::min_element(least.begin() + x, least.begin() + std::min(x + edge, width));
      }
    }
  });
  result.any = any;
  const bool within_reach = result.zeros.size() < INT32_MAX / sizeof(uint64_t);
  if (!any || !sound || !within_reach) {
    result.least.clear();
    result.zeros.clear();
  }
  return result;
}

}  // namespace

const depth_leaps& leaps_by_depth(const stamped_block<uint8_t>& depth, const block_size& size) {
  static recent_results<depth_key, depth_leaps> recent;
  const depth_key key = {depth, size};
  return recent.get(key, [&] { return find_leaps(key); });
}

const brick_ranges& ranges_of(const stamped_block<uint16_t>& norm, const stamped_block<uint8_t>& classes,
                              const block_size& size) {
  static recent_ranges recent;
  const range_key key = {norm, classes, size};
  return recent.get(key, [&] { return find_ranges(key, recent); });
}

void leap_around_zeros(leap_table* table) {
  make_distance_map(table->values.data(), table->size.width, table->size.height, table->size.depth);
  for (uint8_t& steps : table->values) {
    if (steps > 0) steps = static_cast<uint8_t>(std::min(((steps - 1) << brick_bits) + 1, 255));
  }
}
