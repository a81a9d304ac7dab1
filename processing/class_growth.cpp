#include "processing/class_growth.h"

#include <algorithm>
#include <optional>

#include "processing/mask_growth.h"
#include "processing/voxel_lines.h"
#include "volume/sets.h"

namespace {

constexpr const char* titles[] = {"Dilate X", "Dilate Y", "Dilate Z"};

// ---- Into several classes: line by line ----

// `spread` is the class that a source hands on.
class line_growth {
 public:
  explicit line_growth(const class_growth& how) : how_(how), change_(how.from, how.to) {}

  // Both ways. Between two sources the first gives its class to `size` voxels, the second to as many of those
  // that are left. With fewer than `size` left it takes the last one of the first, too, which counts twice.
  int64_t both_ways(uint8_t* line, int length) const {
    int64_t count = 0;
    int next = 0;
    for (int source = -1; source < length; source = next) {
      for (next = source + 1; next < length && !is_source(line[next]); ++next) {
      }
      int first_end = source + 1, second_begin = next;
      if (source >= 0) first_end = std::min(source + how_.size + 1, next);
      if (next < length) {
        second_begin = std::max(next - how_.size, 0);
        if (source >= 0) second_begin = std::clamp(source + how_.size, second_begin, next);
      }
      if (second_begin < first_end) count += is_open(line[second_begin]);
      if (source >= 0)
        count += fill(line, source + 1, std::min(first_end, second_begin), handed_on(line[source]));
      if (next < length) count += fill(line, second_begin, next, handed_on(line[next]));
    }
    return count;
  }

  // One way, from the line's first voxel to its last or back. A voxel of the to set hands on what the last
  // one of the from set did, if there was one.
  int64_t one_way(uint8_t* line, int length, int step) const {
    int64_t count = 0;
    int reach = 0;
    bool any_from = false;
    uint8_t spread = 0;
    uint8_t* at = step > 0 ? line : line + length - 1;
    for (int i = 0; i < length; ++i, at += step) {
      if (is_source(*at)) {
        const bool is_from = sets[*at] & how_.from;
        if (is_from || !any_from) spread = handed_on(*at);
        any_from |= is_from;
        reach = how_.size;
      } else if (reach > 0) {
        --reach;
        if (!is_open(*at)) continue;
        *at = spread;
        ++count;
      }
    }
    return count;
  }

 private:
  int64_t fill(uint8_t* line, int begin, int end, uint8_t spread) const {
    int64_t count = 0;
    for (int i = begin; i < end; ++i) {
      if (!is_open(line[i])) continue;
      line[i] = spread;
      ++count;
    }
    return count;
  }
  bool is_open(uint8_t value) const { return !(sets[value] & how_.blocked); }
  bool is_source(uint8_t value) const { return sets[value] & (how_.from | how_.to); }
  uint8_t handed_on(uint8_t value) const { return change_[value]; }

  const class_growth how_;
  const class_change change_;
};

int64_t grow_lines(const voxels<uint8_t>& classes, const class_growth& how, uint32_t half_axes) {
  const line_growth grow(how);
  int64_t count = 0;
  for (int axis = 2; axis >= 0; --axis) {
    const uint32_t ways = half_axes >> 2 * axis & 3;
    if (!ways) continue;
    count += count_lines(titles[axis], classes, axis, [&](uint8_t* line, int length) {
      return ways == (GROW_UP | GROW_DOWN) ? grow.both_ways(line, length)
                                           : grow.one_way(line, length, ways == GROW_UP ? 1 : -1);
    });
  }
  return count;
}

// ---- Into one class: 64 voxels at a time ----

int64_t grow_as_mask(const voxels<uint8_t>& classes, const class_growth& how, uint32_t half_axes,
                     uint8_t target) {
  const voxel_mask sources(classes, how.from | how.to);
  voxel_mask grown(sources, 2);
  std::optional<voxel_mask> blocked;
  if (sets_number(how.blocked)) blocked.emplace(classes, how.blocked);
  const voxel_mask* const closed = blocked ? &*blocked : nullptr;
  const auto ways = [&](int axis) { return half_axes >> 2 * axis & 3; };
  int64_t count = 0;
  for (const int axis : {2, 1})
    if (ways(axis)) count += grow_mask(titles[axis], &grown, closed, axis, how.size, ways(axis));
  // Along x each slice is on its own and goes back at once, while it is in the cache.
  const class_change change(target);
  const auto finish_slice = [&](int64_t at) {
    const int z = static_cast<int>(at);
    const int64_t reached = ways(0) ? grow_slice(&grown, closed, z, 0, how.size, ways(0)) : 0;
    uint64_t* const bits = grown.row(0, z);
    const uint64_t* const before = sources.row(0, z);
    for (size_t i = 0; i < grown.words * grown.height; ++i) bits[i] &= ~before[i];
    change.apply(classes, grown, z);
    return reached;
  };
  return count + count_slices(titles[0], grown.depth, finish_slice, at_abort::finish);
}

}  // namespace

int64_t grow_classes(const voxels<uint8_t>& classes, const class_growth& how, uint32_t ways) {
  if (sets_number(how.to) > 1) return grow_lines(classes, how, ways);
  const uint32_t* const target =
      std::find_if(std::begin(sets), std::end(sets), [&](uint32_t word) { return word & how.to; });
  return grow_as_mask(classes, how, ways, static_cast<uint8_t>(target - std::begin(sets)));
}
