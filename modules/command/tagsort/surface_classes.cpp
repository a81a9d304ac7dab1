// Classifies surfaces by their shape around each voxel.
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <vector>

#include "commands/voxel_call.h"
#include "modules/command/tagsort/surface_search.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/mask_growth.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/command/tagsort/surface_classes.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

// Small cylinders are looked at as cubes of bits around their voxel, slice by slice.
#ifndef ZEMTAL_TAGSORT_SURFACE_CLASSES_SHARED
#define ZEMTAL_TAGSORT_SURFACE_CLASSES_SHARED
namespace bit_cubes {

constexpr int largest_reach = 7;

// Up to 15 rows of 15 voxels. Each row has 16 bits, of which the last one stays empty, as does the last row.
using slice = uint64_t __attribute__((vector_size(32)));
constexpr int rows_a_word = 4;

struct cylinder_slice {
  slice inside, border;
};
struct cylinder {
  const cylinder_slice* slices;
  int first, last;  // that are not empty
};
// The surface around a voxel: rows that begin at a bit of their first byte.
struct window {
  const uint8_t* rows;
  size_t row_bytes, slice_bytes;
  int first_bit, reach;
};

}  // namespace bit_cubes
#endif

HWY_BEFORE_NAMESPACE();
namespace bit_cubes::HWY_NAMESPACE {

using cube = slice[2 * largest_reach + 3];  // with an empty slice on either side

static HWY_INLINE void take_slice(const window& from, int z, slice* surface) {
  const int side = 2 * from.reach + 1;
  const uint32_t wanted = (uint32_t{1} << side) - 1;
  const uint8_t* row = from.rows + z * from.slice_bytes;
  uint64_t words[4] = {};
  for (int y = 0; y < side; ++y, row += from.row_bytes) {
    uint32_t bits;
    std::memcpy(&bits, row, sizeof bits);
    words[y / rows_a_word] |= uint64_t{bits >> from.first_bit & wanted} << y % rows_a_word * 16;
  }
  *surface = slice{words[0], words[1], words[2], words[3]};
}

// Which of some voxels of a slice touch what was taken.
static HWY_INLINE void find_touching(const cube& taken, int z, const slice& among, slice* found) {
  const slice near = taken[z - 1] | taken[z] | taken[z + 1];
  const slice before = __builtin_shufflevector(near, near, 3, 0, 1, 2);
  const slice behind = __builtin_shufflevector(near, near, 1, 2, 3, 0);
  const slice rows = near | near << 16 | near >> 16 | before >> 48 | behind << 48;
  *found = (rows | rows << 1 | rows >> 1) & among;
}

static HWY_INLINE bool any(const slice& bits) { return (bits[0] | bits[1] | bits[2] | bits[3]) != 0; }

// Fills what is open from what was taken, from one slice to another.
static HWY_INLINE void flood(const cube& open, int first, int last, cube& taken) {
  slice news;
  const auto spread = [&](int z) HWY_ATTR {
    slice found;
    find_touching(taken, z, open[z], &found);
    news |= found & ~taken[z];
    taken[z] |= found;
  };
  do {
    news = slice{};
    for (int z = first; z <= last; ++z) spread(z);
    for (int z = last - 1; z >= first; --z) spread(z);
  } while (any(news));
}

static int count_exits(const window& surface, const cylinder& within) {
  const int first = within.first + 1, last = within.last + 1;
  cube open, border, taken;
  for (int z = first; z <= last; ++z) {
    slice here;
    take_slice(surface, z - 1, &here);
    open[z] = here & within.slices[z - 1].inside;
    border[z] = here & within.slices[z - 1].border;
  }
  std::fill(taken + first - 1, taken + last + 2, slice{});
  const int reach = surface.reach;
  taken[reach + 1][reach / rows_a_word] = uint64_t{1} << (reach % rows_a_word * 16 + reach);
  flood(open, first, last, taken);

  for (int z = first; z <= last; ++z) find_touching(taken, z, border[z], &border[z]);
  int pieces = 0;
  for (int z = first; z <= last; ++z) {
    while (any(border[z])) {
      std::fill(taken + z - 1, taken + last + 2, slice{});
      int word = 0;
      while (border[z][word] == 0) ++word;
      taken[z][word] = border[z][word] & -border[z][word];
      flood(border, z, last, taken);
      for (int i = z; i <= last; ++i) border[i] &= ~taken[i];
      ++pieces;
    }
  }
  return pieces;
}

}  // namespace bit_cubes::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace bit_cubes {
HWY_EXPORT(count_exits);
}

namespace {

struct band {
  double lowest, highest, radius;
};

// In how many pieces does the surface around a voxel leave the cylinder along its normal?
int count_exits(const framed_mask& surface, const voxel_position& seed, uint16_t normal, const band& limits,
                notes* mine) {
  const normal_axis axis(seed, normal);
  std::vector<voxel_position>&waiting = mine->waiting, &border = mine->found;
  mine->start(seed);
  mine->set(seed, notes::taken);
  waiting.assign(1, seed);
  border.clear();
  while (!waiting.empty()) {
    const voxel_position from = waiting.back();
    waiting.pop_back();
    each_member_around(surface, from, [&](const voxel_position& at) {
      if ((*mine)[at] != notes::unknown) return;
      const normal_axis::place place = axis.of(at);
      if (place.height < limits.lowest || place.height > limits.highest) return mine->set(at, notes::taken);
      const bool leaves = place.radius > limits.radius;
      mine->set(at, leaves ? notes::border : notes::taken);
      (leaves ? border : waiting).push_back(at);
    });
  }
  int pieces = 0;
  for (const voxel_position& first : border) {
    if ((*mine)[first] != notes::border) continue;
    ++pieces;
    mine->set(first, notes::taken);
    waiting.assign(1, first);
    while (!waiting.empty()) {
      const voxel_position from = waiting.back();
      waiting.pop_back();
      each_member_around(surface, from, [&](const voxel_position& at) {
        if ((*mine)[at] != notes::border) return;
        mine->set(at, notes::taken);
        waiting.push_back(at);
      });
    }
  }
  return pieces;
}

// The same for small cylinders, in cubes of bits.
class small_windows {
 public:
  static int reach_of(const band& limits) {
    const double height = std::max(std::abs(limits.lowest), std::abs(limits.highest));
    return static_cast<int>(std::hypot(std::max(limits.radius, 0.0), height) + 1.01);
  }

  small_windows(const voxel_mask& surface, const band& limits)
      : limits_(limits),
        reach_(reach_of(limits)),
        side_(2 * reach_ + 1),
        width_(surface.width),
        height_(surface.height),
        depth_(surface.depth),
        row_bytes_(surface.words * 8 + 16),
        slice_bytes_(row_bytes_ * (height_ + 2 * reach_)),
        rows_(slice_bytes_ * (depth_ + 2 * reach_)),
        slices_(normals * side_),
        cylinders_(normals),
        made_(new std::once_flag[normals]),
        exits_inside_(normals) {
    parallel_slabs(depth_, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < height_; ++y) {
          std::memcpy(&rows_[(z + reach_) * slice_bytes_ + (y + reach_) * row_bytes_ + 8], surface.row(y, z),
                      surface.words * 8);
        }
      }
    });
  }
  int reach() const { return reach_; }

  int count_exits(const voxel_position& seed, uint16_t normal) {
    std::call_once(made_[normal], [&] { make_cylinder(normal); });
    const int first = 64 + seed.x - reach_;  // bit of its row
    const uint8_t* const rows = &rows_[seed.z * slice_bytes_ + seed.y * row_bytes_ + first / 8];
    return HWY_DYNAMIC_DISPATCH(bit_cubes::count_exits)({rows, row_bytes_, slice_bytes_, first % 8, reach_},
                                                        cylinders_[normal]);
  }

  // Where all voxels around are surface, as far as the block goes, only the normal counts.
  int count_exits_inside(const voxel_position& seed, uint16_t normal) {
    const bool is_whole = seed.x >= reach_ && seed.x < width_ - reach_ && seed.y >= reach_ &&
                          seed.y < height_ - reach_ && seed.z >= reach_ && seed.z < depth_ - reach_;
    if (!is_whole) return count_exits(seed, normal);
    const std::atomic_ref noted(exits_inside_[normal]);
    int exits = noted.load(std::memory_order_relaxed) - 1;
    if (exits < 0) noted.store(1 + (exits = count_exits(seed, normal)), std::memory_order_relaxed);
    return exits;
  }

 private:
  static constexpr size_t normals = 65536;

  void make_cylinder(uint16_t normal) {
    const normal_axis axis({}, normal);
    bit_cubes::cylinder_slice* const slices = &slices_[size_t{normal} * side_];
    int first = reach_, last = reach_;
    for (int z = 0; z < side_; ++z) {
      bit_cubes::cylinder_slice slice = {};
      for (int y = 0; y < side_; ++y) {
        for (int x = 0; x < side_; ++x) {
          const voxel_position at = {x - reach_, y - reach_, z - reach_};
          const normal_axis::place place = axis.of(at);
          if (at == voxel_position{} || place.height < limits_.lowest || place.height > limits_.highest)
            continue;
          bit_cubes::slice& part = place.radius > limits_.radius ? slice.border : slice.inside;
          part[y / bit_cubes::rows_a_word] |= uint64_t{1} << (y % bit_cubes::rows_a_word * 16 + x);
          first = std::min(first, z);
          last = std::max(last, z);
        }
      }
      slices[z] = slice;
    }
    cylinders_[normal] = {slices, first, last};
  }

  const band limits_;
  const int reach_, side_, width_, height_, depth_;
  const size_t row_bytes_, slice_bytes_;
  std::vector<uint8_t> rows_;  // with room around the block
  const scratch<bit_cubes::cylinder_slice> slices_;
  std::vector<bit_cubes::cylinder> cylinders_;  // by the normal
  const std::unique_ptr<std::once_flag[]> made_;
  std::vector<int> exits_inside_;  // one more; 0: not asked for yet
};

}  // namespace

int mod_command_tagsort_markcg_surfclass(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Norm");
  call.writes("Class");
  call.synopsis("(zmin zmax rmax from to)");
  const int lowest = call.int_in(-500, 500, "zmin=-500..0");
  const int highest = call.int_in(-500, 500, "zmax=0..500");
  call.number_from(2);
  const int radius = call.int_in(-500, 500, "rmax=0..-+500");
  const uint32_t from = call.class_set("fromset", SET_INPUT), to = call.class_set("toset", SET_OUTPUT);
  call.map_classes(from, to, "No valid input classes.", call.disjoint);
  const uint32_t all = call.scratch_set(), others = call.scratch_set();
  if (call.answered()) return 0;

  sets_all(all);
  sets_copy(from | to, others);
  sets_invert(others);
  uint8_t class_of[256];  // by the number of pieces
  sets_makemaptrans(all, to, class_of);
  const band limits = {0.1 * lowest, 0.1 * highest, 0.1 * radius};
  for (const voxel_block& block : call.blocks()) {
    // Voxels that have got their class still are surface.
    const voxel_mask seeds(block.classes, from), surface(block.classes, from | to);
    const auto classify = [&](const auto& empty, const auto& count) {
      each_slice("SurfClassify", {block}, empty, [&](const slice_rows& slice, auto& mine) {
        for (const voxel_row& at : slice) {
          if (abort_wanted()) return;
          seeds.each_in_row(at.y, at.z, [&](int x) {
            if (operation_aborted()) return;
            at.classes[x] = class_of[std::min(count({x, at.y, at.z}, at.grey[x], &mine), 255)];
          });
        }
      });
    };
    if (small_windows::reach_of(limits) <= bit_cubes::largest_reach) {
      small_windows windows(surface, limits);
      voxel_mask near_gaps(block.classes, others);
      for (int axis = 0; axis < 3; ++axis) {
        grow_mask("SurfClassify", &near_gaps, nullptr, axis, windows.reach(), GROW_UP | GROW_DOWN);
      }
      classify(0, [&](const voxel_position& seed, uint16_t normal, int*) {
        return near_gaps.has(seed.x, seed.y, seed.z) ? windows.count_exits(seed, normal)
                                                     : windows.count_exits_inside(seed, normal);
      });
    } else {
      const framed_mask members(surface);
      const notes empty(std::max(std::abs(limits.lowest), std::abs(limits.highest)), limits.radius);
      classify(empty, [&](const voxel_position& seed, uint16_t normal, notes* mine) {
        abort_wanted();  // the next one does not begin then
        return count_exits(members, seed, normal, limits, mine);
      });
    }
  }
  return answer_search(&call, "Classifying surfaces", highest, radius);
}
#endif
