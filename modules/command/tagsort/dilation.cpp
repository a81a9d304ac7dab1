// Grows classes along the axes, one after the other, so that a voxel becomes a box.
//
// A voxel grows when its class is in the from or in the to set. Those that it reaches take the class that the
// map has for its own, or its own when that is one of the to set, and grow along the axes that follow. What
// is blocked stays, but is no wall.
#include <algorithm>
#include <optional>

#include "commands/object_references.h"
#include "commands/voxel_call.h"
#include "language/results.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/mask_growth.h"
#include "processing/voxel_lines.h"

namespace {

// Two bits for each axis, x first: see growth_ways.
enum half_axes : uint32_t { all_half_axes = 0b111111, towards_increasing = 0b010101 };

struct growth {
  uint32_t from, to, blocked;
  int size;
};

constexpr const char* titles[] = {"Dilate X", "Dilate Y", "Dilate Z"};

// ---- Into several classes: line by line ----

// `spread` is the class that a source hands on.
class line_growth {
 public:
  explicit line_growth(const growth& how) : how_(how), change_(how.from, how.to) {}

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

  const growth how_;
  const class_change change_;
};

int64_t grow_lines(const voxels<uint8_t>& classes, const growth& how, uint32_t half_axes) {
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

int64_t grow_as_mask(const voxels<uint8_t>& classes, const growth& how, uint32_t half_axes, uint8_t target) {
  const voxel_mask sources(classes, how.from | how.to);
  voxel_mask grown(sources, 2);
  std::optional<voxel_mask> blocked;
  if (sets_number(how.blocked)) blocked.emplace(classes, how.blocked);
  int64_t count = 0;
  for (int axis = 2; axis >= 0; --axis) {
    const uint32_t ways = half_axes >> 2 * axis & 3;
    if (ways) count += grow_mask(titles[axis], &grown, blocked ? &*blocked : nullptr, axis, how.size, ways);
  }
  grown.remove(sources);
  class_change(target).apply(classes, grown);
  return count;
}

// Reads (size [fromset [toset [onlyto]]]), dilates and answers.
int dilate(voxel_call* call, uint32_t half_axes) {
  rc_set_int(call->context(), -1);
  call->writes("Class");
  call->synopsis("size [fromset] [toset] [onlyto]");
  if (!call->rest()) call->usage();
  growth how;
  how.size = static_cast<int>(call->uint_in(1, 1000, "size=1..1000"));
  how.from = call->class_set("fromset", SET_INPUT);
  how.to = call->class_set("toset", SET_OUTPUT);
  if (call->answered()) return 0;
  how.blocked = call->scratch_set();
  if (parse_getset(call->cursor(), how.blocked) == 0) sets_invert(how.blocked);
  sets_or(how.blocked, SET_PROTECTED, how.blocked);
  if (sets_number(how.from) == 0 || sets_number(how.to) == 0) return call->forbid("No valid input classes.");

  const voxels<uint8_t> classes = call->blocks().front().classes;
  if (sets_number(how.to) > 1) return call->voxels_changed(grow_lines(classes, how, half_axes));
  const auto target =
      std::find_if(std::begin(sets), std::end(sets), [&](uint32_t word) { return word & how.to; });
  return call->voxels_changed(
      grow_as_mask(classes, how, half_axes, static_cast<uint8_t>(target - std::begin(sets))));
}

}  // namespace

int mod_command_tagsort_markcc_dilate(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  return dilate(&call, all_half_axes);
}

int mod_command_tagsort_markcc_halfdilate(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  return dilate(&call, towards_increasing);
}

int mod_command_tagsort_markcc_halfdilate1d(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(axismask size [fromset] [toset] [onlyto])");
  uint32_t half_axes = 0;
  call.read("mask=axisset", parse_getaxisset, &half_axes, 0);
  return dilate(&call, half_axes);
}
