// Finds thin tubes: voxels that what is as bright as they are surrounds in a slice, but not far.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>

#include "core/tokenise.h"
#include "modules/command/surgery/cross_section.h"
#include "modules/command/surgery/surgery.h"

namespace {

int nearest(double value) { return static_cast<int>(std::floor(value + 0.5)); }

struct tube_rules {
  bool marks_seed = false, marks_centre = false, marks_section = false, draws_line = false;
  double line_factor = 1;
  int grey_difference = 0;
  double radius = 0;

  int reach() const { return static_cast<int>(radius + 1.5); }
  int squared_radius() const { return nearest(radius * radius); }
  int most_cells() const { return nearest(squared_radius() * std::numbers::pi); }
  grey_window window(int grey) const {
    return grey_difference < 0 ? grey_window{std::max(grey + grey_difference, 0), 65535}
                               : grey_window{0, std::min(grey + grey_difference, 65535)};
  }
};

// Slices across x, with rows along y.
void turn(const voxels<uint16_t>& grey, uint16_t* turned) {
  constexpr int square = 32;
  parallel_bands(grey.depth, 1, [&](int64_t first, int64_t last, int) {
    for (int z = static_cast<int>(first); z < last; ++z) {
      for (int y = 0; y < grey.height; y += square) {
        for (int x = 0; x < grey.width; ++x) {
          uint16_t* const row = turned + (static_cast<size_t>(x) * grey.depth + z) * grey.height;
          for (int i = y; i < std::min(y + square, grey.height); ++i) row[i] = grey(x, i, z);
        }
      }
    }
  });
}

class tube_finder {
 public:
  tube_finder(const voxel_block& block, const tube_rules& rules, const voxel_mask& candidates,
              const voxel_mask* found)
      : grey_(block.grey),
        rules_(rules),
        candidates_(candidates),
        turned_candidates_(candidates, 0),
        turned_grey_(block.grey.size()),
        found_(found) {
    turn(grey_, turned_grey_.data());
    const size_t width = grey_.width, slice = grey_.slice_size(), height = grey_.height;
    const int sizes[] = {grey_.width, grey_.height, grey_.depth};
    const uint16_t* const end = grey_.data + grey_.size();
    planes_[0] = {0, 1, {grey_.data, end, width, slice, sizes[0], sizes[1], &candidates_, false}};
    planes_[1] = {0, 2, {grey_.data, end, slice, width, sizes[0], sizes[2], &candidates_, true}};
    planes_[2] = {1,
                  2,
                  {turned_grey_.data(), turned_grey_.data() + grey_.size(), height, height * grey_.depth,
                   sizes[1], sizes[2], &turned_candidates_, false}};
  }

  // Looks at a row of seeds; returns for how many there is a tube.
  int64_t operator()(const voxel_row& row, cross_section* section) const {
    int64_t count = 0;
    candidates_.each_in_row(row.y, row.z, [&](int x) {
      const bool stopped = x % 16 ? operation_aborted() : abort_wanted();
      if (!stopped) count += is_in_tube({x, row.y, row.z}, section);
    });
    return count;
  }

 private:
  struct plane {
    int u, v;  // its axes
    section_source source;
  };
  struct centre {
    int64_t cells = INT64_MAX;
    double at[3] = {};  // from the seed
    int across = 0;     // the axis along which the tube runs
  };

  static std::array<int, 3> coordinates(const voxel_position& at) { return {at.x, at.y, at.z}; }
  template <class Number>
  bool contains_point(const std::array<Number, 3>& at) const {
    return at[0] >= 0 && at[0] < grey_.width && at[1] >= 0 && at[1] < grey_.height && at[2] >= 0 &&
           at[2] < grey_.depth;
  }

  // Does anything within reach along the axis not fit?
  bool ends_along(int axis, const voxel_position& seed, const grey_window& window) const {
    const int at = coordinates(seed)[axis], reach = rules_.reach();
    if (axis == 2) {
      const uint16_t* const middle = &grey_(seed.x, seed.y, seed.z);
      const auto step = static_cast<ptrdiff_t>(grey_.slice_size());
      for (int z = std::max(at - reach, 0); z <= std::min(at + reach, grey_.depth - 1); ++z) {
        if (!window.includes(middle[(z - at) * step]) || !candidates_.has(seed.x, seed.y, z)) return true;
      }
      return false;
    }
    const section_source& rows = planes_[axis == 0 ? 0 : 2].source;
    const int first = std::max(at - reach, 0), last = std::min(at + reach, rows.width - 1);
    return !rows.all_fit(first, last, axis == 0 ? seed.y : seed.z, axis == 0 ? seed.z : seed.x, window);
  }

  bool is_in_tube(const voxel_position& seed, cross_section* section) const {
    const grey_window window = rules_.window(grey_(seed.x, seed.y, seed.z));
    bool ends[3];
    int open = 0;
    for (int axis = 0; axis < 3; ++axis) {
      ends[axis] = ends_along(axis, seed, window);
      open += !ends[axis];
      if (open > 1) return false;
    }
    centre best;
    const std::array<int, 3> at = coordinates(seed);
    for (const plane& slice : planes_) {
      if (!ends[slice.u] || !ends[slice.v]) continue;
      const int across = 3 - slice.u - slice.v;
      if (!section->find(slice.source, at[slice.u], at[slice.v], at[across], window, rules_.reach(),
                         rules_.squared_radius(), rules_.most_cells())) {
        continue;
      }
      if (rules_.marks_section) mark_section(slice, at, section->area());
      if (section->cells() >= best.cells) continue;
      best = {section->cells(), {}, across};
      best.at[slice.u] = section->mean_u();
      best.at[slice.v] = section->mean_v();
    }
    if (best.cells == INT64_MAX) return false;
    if (rules_.marks_seed) mark(at);
    std::array<int, 3> middle;
    for (int i = 0; i < 3; ++i) middle[i] = nearest(at[i] + best.at[i]);
    if (rules_.marks_centre) mark(middle);
    if (rules_.draws_line && !abort_wanted()) draw_line(middle, best.across, window);
    return true;
  }

  void mark_section(const plane& slice, std::array<int, 3> at,
                    const std::vector<cross_section::run>& area) const {
    const int u = at[slice.u], v = at[slice.v];
    for (const cross_section::run& run : area) {
      at[slice.v] = v + run.v;
      for (int i = run.first; i <= run.last; ++i) {
        at[slice.u] = u + i;
        mark(at);
      }
    }
  }

  // Others may mark voxels of the same word.
  void mark(const std::array<int, 3>& at) const {
    uint64_t& word = found_->row(at[1], at[2])[at[0] / 64];
    const uint64_t bit = uint64_t{1} << at[0] % 64;
    const std::atomic_ref shared(word);
    if (!(shared.load(std::memory_order_relaxed) & bit)) shared.fetch_or(bit, std::memory_order_relaxed);
  }

  struct mean_way {
    int64_t voxels = 0, sum[3] = {};

    void add(const std::array<int, 3>& way, int64_t count, int64_t along_x) {
      voxels += count;
      sum[0] += along_x;
      sum[1] += count * way[1];
      sum[2] += count * way[2];
    }
    double operator[](int axis) const { return static_cast<double>(sum[axis]) / static_cast<double>(voxels); }
  };

  // Leads through the centres of what fits on either side along the axis.
  void draw_line(const std::array<int, 3>& middle, int axis, const grey_window& window) const {
    const int reach = rules_.reach();
    mean_way before, behind;
    for (int dz = std::max(-reach, -middle[2]); dz <= std::min(reach, grey_.depth - 1 - middle[2]); ++dz) {
      for (int dy = std::max(-reach, -middle[1]); dy <= std::min(reach, grey_.height - 1 - middle[1]); ++dy) {
        const uint16_t* const row = &grey_(middle[0], middle[1] + dy, middle[2] + dz);
        const int first = std::max(-reach, -middle[0]), last = std::min(reach, grey_.width - 1 - middle[0]);
        const auto add = [&](mean_way* half, int from, int to) {
          int count = 0, sum = 0;
          for (int dx = from; dx <= to; ++dx) {
            const int fits = window.includes(row[dx]);
            count += fits;
            sum += fits * dx;
          }
          half->add({0, dy, dz}, count, sum);
        };
        const int along = axis == 1 ? dy : dz;
        if (axis == 0 || along <= 0) add(&before, first, axis == 0 ? std::min(last, 0) : last);
        if (axis == 0 || along >= 0) add(&behind, axis == 0 ? std::max(first, 0) : first, last);
      }
    }
    if (before.voxels == 0 || behind.voxels == 0) return;
    double way[3], start[3], squares = 0;
    const double factor = rules_.line_factor;
    for (int i = 0; i < 3; ++i) {
      way[i] = behind[i] - before[i];
      start[i] = middle[i] + 0.5 + before[i] + way[i] * (1 - factor) / 2;
      squares += way[i] * way[i];
    }
    const double steps = std::trunc(std::abs(factor) * std::sqrt(squares) + 1.5);
    // Steps are shorter than a voxel, but half as long at least when there are many: no more of them than
    // this lie in the volume on either side of the middle.
    const int64_t most = 2 * (int64_t{grey_.width} + grey_.height + grey_.depth) + 8;
    const auto last = static_cast<int64_t>(steps);
    for (int64_t i = std::max<int64_t>(0, last / 2 - most); i <= std::min(last, last / 2 + most); ++i) {
      std::array<double, 3> point;
      for (int k = 0; k < 3; ++k)
        point[k] = std::trunc(start[k] + static_cast<double>(i) * way[k] * factor / steps);
      if (!contains_point(point)) continue;
      mark({static_cast<int>(point[0]), static_cast<int>(point[1]), static_cast<int>(point[2])});
    }
  }

  const voxels<uint16_t> grey_;
  const tube_rules rules_;
  const voxel_mask& candidates_;
  const voxel_mask turned_candidates_;
  const scratch<uint16_t> turned_grey_;
  const voxel_mask* const found_;
  plane planes_[3];
};

// The sections of a worker have room that is used again and again.
struct tube_count {
  int64_t seeds = 0;
  cross_section section = {};
  void operator+=(const tube_count& other) { seeds += other.seeds; }
};

}  // namespace

int mod_command_tagsort_markcg_line(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-sca] [-t tangfac] from to greydiff maxradius)");
  call.writes("Class");
  call.reads("Norm");
  tube_rules rules;
  while (const char option = call.option("scat")) {
    rules.marks_seed |= option == 's';
    rules.marks_centre |= option == 'c';
    rules.marks_section |= option == 'a';
    if (option != 't') continue;
    rules.draws_line = true;
    call.number_from(2);
    call.read("tangfac(double)", parse_getdouble, &rules.line_factor);
    constexpr double longest = 1e9;  // steps are counted
    if (!call.answered() && !(std::abs(rules.line_factor) <= longest)) call.invalid("tangfac(double)");
  }
  call.number_from(1);
  const uint32_t from = call.class_set("fromset"), to = call.class_set("toset");
  const class_change change = call.map_classes(from, to, "No valid input classes.");
  rules.grey_difference = call.int_in(-65535, 65535, "greydiff=-65535..65535");
  rules.radius = call.double_in(0, 200, "maxradius=0..200");
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;
  const voxel_block& block = blocks.front();
  const voxel_mask candidates(block.classes, from | to);
  voxel_mask found(block.width, block.height, block.slices);
  found.clear();
  const tube_finder find(block, rules, candidates, &found);
  const int64_t seeds = call.each_slice("MarkGC_Line", tube_count(),
                                        [&find](const slice_rows& slice, tube_count& mine) {
                                          for (const voxel_row& at : slice) {
                                            if (abort_wanted()) return;
                                            mine.seeds += find(at, &mine.section);
                                          }
                                        })
                            .seeds;
  found.keep(voxel_mask(block.classes, from));
  change.apply(block.classes, found);
  return call.voxels_changed(seeds);
}
