// Filters along the lines of one axis: ranks of a window, and steeper edges.
#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>

#include "commands/object_references.h"
#include "modules/command/tagtone/tagtone.h"
#include "processing/line_ranks.h"

namespace {

// Which classes a window takes values from, and which voxels are written.
struct class_choice {
  bool enters[256], changes[256];
  bool all_enter = true, all_change = true;

  class_choice(uint32_t from, uint32_t to) {
    for (int i = 0; i < 256; ++i) {
      all_enter &= enters[i] = sets[i] & from;
      all_change &= changes[i] = sets[i] & to;
    }
  }
};

class rank_kernel {
 public:
  rank_kernel(const line_ranks& ranks, const class_choice& choice) : ranks_(ranks), choice_(choice) {}

  int64_t operator()(const line_bundle<uint16_t>& grey, const line_bundle<const uint8_t>& classes) {
    const bool select_sources = classes && !choice_.all_enter;
    if (select_sources) {
      enters_.resize(bundle_offset(grey.length));
      for (int n = 0; n < grey.length; ++n) {
        for (int i = 0; i < bundled_lines; ++i) {
          enters_[bundle_offset(n) + i] = choice_.enters[classes.in(n)[i]];
        }
      }
    }
    ranks_.filter(grey, select_sources ? enters_.data() : nullptr);
    const bool select_targets = classes && !choice_.all_change;
    int64_t count = 0;
    for (int n = 0; n < grey.length; ++n) {
      uint16_t* const out = grey.out(n);
      if (!select_sources && !select_targets) {
        std::copy_n(ranks_.values(n), bundled_lines, out);
        count += grey.lines;
        continue;
      }
      for (int i = 0; i < grey.lines; ++i) {
        if (select_sources && ranks_.found(n)[i] == 0) continue;
        if (select_targets && !choice_.changes[classes.in(n)[i]]) continue;
        out[i] = ranks_.values(n)[i];
        ++count;
      }
    }
    return count;
  }

 private:
  line_ranks ranks_;
  const class_choice choice_;
  std::vector<uint8_t> enters_;
};

int64_t filter_whole(const char* title, const std::vector<voxel_block>& blocks, int axis,
                     const window_extremes& window) {
  int64_t count = 0;
  for (const voxel_block& block : blocks)
    if (!operation_aborted()) count += filter_extremes(title, block.grey, axis, window);
  return count;
}

// Reads [fromset] [toset], filters and answers.
int filter_ranks(voxel_call* call, const char* title, int axis, const line_ranks& ranks) {
  const uint32_t from = call->class_set_or_all("fromset"), to = call->class_set_or_all("toset");
  call->drop_protected(to, "No valid output classes.");
  call->need_greys(call->volume());
  if (call->answered()) return 0;
  const std::vector<voxel_block> blocks = call->blocks();
  if (blocks.empty()) return call->voxels_changed(0);
  const class_choice choice(from, to);
  if (ranks.extremes() && choice.all_enter && choice.all_change)
    return call->voxels_done(filter_whole(title, blocks, axis, *ranks.extremes()));
  return call->voxels_done(count_bundles(title, rank_kernel(ranks, choice),
                                         block_lines<uint16_t>(blocks, &voxel_block::grey, axis),
                                         block_lines<const uint8_t>(blocks, &voxel_block::classes, axis)));
}

int read_axis(voxel_call* call, const char* what) {
  int axis = 0;
  call->read(what, parse_getaxis, &axis);
  if (axis < 0 || axis > 2) call->invalid(what);
  return axis;
}

int filter_window(voxel_call* call, const char* title, const char* axes, rank_rule rule) {
  call->range_options();
  call->writes("Norm");
  const int axis = read_axis(call, axes);
  const auto size = static_cast<int>(call->uint_in(1, 100, "size=1..100"));
  return filter_ranks(call, title, axis, line_ranks(rule, size));
}

// ---- Steeper edges ----

struct extremes {
  uint16_t lowest[bundled_lines], highest[bundled_lines];

  extremes() {
    std::ranges::fill(lowest, 65535);
    std::ranges::fill(highest, 0);
  }
  void add(const uint16_t* values) { add(values, values); }
  void add(const extremes& others) { add(others.lowest, others.highest); }

 private:
  void add(const uint16_t* low, const uint16_t* high) {
    for (int i = 0; i < bundled_lines; ++i) {
      lowest[i] = std::min(lowest[i], low[i]);
      highest[i] = std::max(highest[i], high[i]);
    }
  }
};

// Those of the last values, as many as it reaches. They come in groups of that size: the end of the last full
// group and what has come of the next one are the window.
class recent_extremes {
 public:
  explicit recent_extremes(int reach) : coming_(reach), ends_(reach + 1) {}

  extremes get() const {
    extremes all = newest_;
    all.add(ends_[count_]);
    return all;
  }
  void add(const uint16_t* values) {
    std::copy_n(values, bundled_lines, coming_[count_++].data());
    newest_.add(values);
    if (count_ < coming_.size()) return;
    for (size_t i = count_; i-- > 0;) {
      ends_[i] = ends_[i + 1];
      ends_[i].add(coming_[i].data());
    }
    count_ = 0;
    newest_ = {};
  }

 private:
  std::vector<std::array<uint16_t, bundled_lines>> coming_;
  std::vector<extremes> ends_;  // of the last full group, from each of its values on
  extremes newest_;
  size_t count_ = 0;
};

// A voxel that sees values below `low` on one side and above `high` on the other becomes one of the two
// extremes, the nearer one. On the left it sees what became of the voxels there.
struct steepen_kernel {
  int reach;
  uint32_t low, high;
  std::vector<extremes> all_right = {};

  int64_t operator()(const line_bundle<uint16_t>& grey) {
    const bool rising = low < high;
    int64_t count = 0;
    all_right.resize(grey.length);
    recent_extremes behind(reach), before(reach);
    for (int n = grey.length; n-- > 0;) {
      all_right[n] = behind.get();
      behind.add(grey.in(n));
    }
    for (int n = 0; n < grey.length; ++n) {
      extremes left = before.get(), &right = all_right[n];
      left.add(grey.in(n));
      right.add(grey.in(n));
      for (int i = 0; i < grey.lines; ++i) {
        const int value = grey.in(n)[i];
        const int top = rising ? right.highest[i] : left.highest[i];
        const int bottom = rising ? left.lowest[i] : right.lowest[i];
        const bool edge = rising ? left.lowest[i] < low && right.highest[i] > high
                                 : left.highest[i] > low && right.lowest[i] < high;
        if (!edge) continue;
        grey.out(n)[i] = static_cast<uint16_t>(top - value < value - bottom ? top : bottom);
        ++count;
      }
      before.add(grey.out(n));
    }
    return count;
  }
};

}  // namespace

int mod_command_tagtone_filtsep_steepen(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.synopsis("(axisset dist left right)");
  constexpr uint32_t single_half_axis = 1;
  uint32_t direction = 0;
  call.read("axisset", parse_getaxisset, &direction, single_half_axis);
  if (!call.answered() && (!std::has_single_bit(direction) || direction > 32)) {
    return call.fail("Direction not allowed.");
  }
  const auto reach = static_cast<int>(call.uint_in(1, 30, "dist=1..30"));
  uint32_t low = call.uint_in(0, 65535, "left=0..65535");
  uint32_t high = call.uint_in(0, 65535, "right=0..65535");
  call.need_greys(call.volume());
  if (call.answered()) return 0;
  const int half_axis = std::countr_zero(direction), axis = half_axis / 2;
  if (half_axis % 2) std::swap(low, high);
  const char* const titles[] = {"Steepen X", "Steepen Y", "Steepen Z"};
  return call.voxels_done(count_bundles(titles[axis], steepen_kernel{reach, low, high},
                                        block_lines<uint16_t>(call.blocks(), &voxel_block::grey, axis)));
}

// Of the two commands that share it, the row of the one for the highest value has a minimum.
int mod_command_tagtone_filtsep_minmax(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(axis size [fromset] [toset])");
  const bool highest = row->minimum > 0;
  return filter_window(&call, highest ? "FiltSepMax" : "FiltSepMin", "axis=0..2",
                       highest ? rank_rule::HIGHEST : rank_rule::LOWEST);
}

int mod_command_tagtone_filtsep_median(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(axis size [fromset] [toset])");
  return filter_window(&call, "Median", "axis=x/y/z", rank_rule::MIDDLE);
}

// The weight falls with the distance itself, not with its square.
int mod_command_tagtone_filtsep_gaussrank(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(axis sigma size rank [fromset] [toset])");
  call.range_options();
  call.writes("Norm");
  const int axis = read_axis(&call, "axis=0..2");
  const double sigma = call.double_in(DBL_MIN, 100, "sigma=0..100.0");
  const auto size = static_cast<int>(call.uint_in(1, 100, "size=1..100"));
  const double rank = call.double_in(DBL_MIN, 100, "rank=0..100.0");
  // Only the highest value completes the weight, even if its own is lost in the sum.
  if (rank >= 1) return filter_ranks(&call, "GaussRank", axis, line_ranks(rank_rule::HIGHEST, size));
  std::vector<float> weights;
  for (int i = -size; i <= size; ++i) {
    weights.push_back(static_cast<float>(std::exp(-std::abs(i) / (2 * sigma * sigma))));
  }
  return filter_ranks(&call, "GaussRank", axis, line_ranks(rank_rule::SHARE, size, weights, rank));
}
