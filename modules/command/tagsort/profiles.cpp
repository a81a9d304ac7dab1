// Marks by how the grey values run around a voxel.
#include <cfloat>
#include <cmath>
#include <numbers>
#include <vector>

#include "commands/voxel_call.h"
#include "core/tokenise.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/grey_slope.h"
#include "processing/mask_growth.h"
#include "processing/opposite_sums.h"

static constexpr const char* no_classes = "No valid input/output classes.";

int mod_command_tagsort_markcg_nearby(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Norm");
  call.writes("Class");
  call.synopsis("(fromgrey togrey mindist fromset toset [greyset])");
  const uint32_t min = call.uint_in(0, 65535, "mingrey=[0..65535]");
  call.number_from(1);
  const uint32_t max = call.uint_in(0, 65535, "maxgrey=[0..65535]");
  const double distance = call.double_in(0, 20, "mindist=0..20");
  const class_change change = call.class_map("No valid input classes.");
  const uint32_t sources = call.scratch_set();
  if (!call.optional_read(parse_getset, sources)) {
    sets_zero(sources);
    for (int i = 0; i < 32; ++i) sets[i] |= sources;
  }
  if (call.answered()) return 0;

  const char* const title = "MarkCG_Nearby";
  const class_selection near(sources);
  call.change_found(change, [&](const voxel_block& block, const voxel_mask& members, voxel_mask* found) {
    each_slice(title, {block}, 0, [=, greys = limits(min, max)](const slice_rows& slice, int&) {
      const auto has_grey = [=](const voxel_row& at, int x) { return greys.include(at.grey[x]); };
      for (const voxel_row& at : slice) mark_where(near, at, has_grey, found->row(at.y, at.z));
    });
    if (!operation_aborted() && grow_mask_around(title, found, static_cast<int>(distance * distance))) {
      found->keep(members);
    } else {
      found->clear();
    }
  });
  char text[100];
  snprintf(text, sizeof text, "Mindist if %u-%u within %.2f.", min, max, distance);
  return call.done(text);
}

// Marks where a rule holds that looks at whole rows: rule.look_at(row), then rule.holds(x).
template <class Make>
static int remark_by_rows(voxel_call* call, const char* title, const class_change& change, const Make& make) {
  return call->remark_found(
      change, [&](const voxel_block& block, const voxel_mask& members, voxel_mask* found) {
        const auto rule = make(block);
        struct worker_rule {
          decltype(make(block)) mine;
          void operator+=(const worker_rule&) {}
        };
        each_slice(title, {block}, worker_rule{rule}, [&](const slice_rows& slice, worker_rule& worker) {
          for (const voxel_row& at : slice) {
            if (members.ends_of_row(at.y, at.z).first < 0) continue;
            if (abort_wanted()) return;
            worker.mine.look_at(at);
            uint64_t* const marks = found->row(at.y, at.z);
            members.each_in_row(at.y, at.z, [&](int x) {
              marks[x / 64] |= static_cast<uint64_t>(worker.mine.holds(x)) << x % 64;
            });
          }
        });
        if (operation_aborted()) found->clear();
      });
}

int mod_command_tagsort_cg_ramp(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(from to sx sy sz [level])");
  call.reads("Norm");
  call.writes("Class");
  const uint32_t from = call.class_set("from=set"), to = call.class_set("to=set");
  const class_change change = call.map_classes(from, to, "No valid input classes.");
  voxel_position reach = {};
  reach.x = call.int_in(0, 100, "sx=0..100");
  reach.y = call.int_in(0, 100, "sy=0..100");
  reach.z = call.int_in(0, 100, "sz=0..100");
  int level = 0;
  call.optional_read(parse_getsint, &level);
  if (call.answered()) return 0;
  struct on_slope {
    opposite_sums sums;
    int level;
    void look_at(const voxel_row& at) { sums.look_at(at); }
    bool holds(int x) const { return sums[x] < level; }
  };
  return remark_by_rows(&call, "MarkCG_Ramp", change, [&](const voxel_block& block) {
    return on_slope{opposite_sums(block, reach), level};
  });
}

int mod_command_tagsort_markcg_grad(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(from to mingrad maxgrad vector mindev maxdev)");
  call.writes("Class");
  call.reads("Norm");
  const uint32_t from = call.class_set("from"), to = call.class_set("to");
  const class_change change = call.map_classes(from, to, no_classes);
  double lowest = 0, nearest = 0, farthest = 180;
  if (call.optional_read(parse_getdouble, &lowest) && !(lowest >= 0)) call.invalid("mingrad=0..");
  double highest = lowest + 1000000;
  if (call.optional_read(parse_getdouble, &highest) && !(highest >= lowest)) {
    call.invalid("maxgrad>=mingrad");
  }
  vector3 direction = {};
  const bool directed = call.optional_read(parse_getvector, &direction.x);
  if (directed && !std::isfinite(length(direction))) call.invalid("vector");
  if (call.optional_read(parse_getdouble, &nearest) && !(nearest >= 0 && nearest <= 180)) {
    call.invalid("mindev=0..180");
  }
  if (call.optional_read(parse_getdouble, &farthest) && !(farthest >= nearest && farthest <= 180)) {
    call.invalid("maxdev=0..180");
  }
  if (call.answered()) return 0;

  const auto unit = [](const vector3& v, double size) { return size > 0 ? 1 / size * v : vector3{1, 0, 0}; };
  const vector3 ahead = unit(direction, length(direction));
  const auto cosine = [](double degrees) { return std::cos(degrees * std::numbers::pi / 180); };
  // What is parallel may seem to deviate by a rounding error.
  constexpr double rounding = 1e-12;
  const double least = cosine(farthest) - rounding, most = cosine(nearest) + rounding;
  return call.remark("MarkCG_Gradient", change, [=](const voxel_row& at, int x) {
    const vector3 slope = grey_slope(at, x);
    const double size = length(slope);
    if (size / 2 < lowest || size / 2 > highest) return false;
    if (!directed) return true;
    const double along = dot(ahead, unit(slope, size));
    return along >= least && along <= most;
  });
}

namespace {

// Do the grey values rise on both sides of a voxel along an axis, by more than a number and without falling
// below it first? All voxels of a row are followed at once, 16 bits each: all of them set for yes.
class valley_rows {
 public:
  // Turned over, they shall fall. Sides end after `steps` voxels, or with the block.
  valley_rows(const voxel_block& block, int steps, int rise, bool turned_over)
      : steps_(steps),
        rise_(rise),
        flip_(turned_over ? 65535 : 0),
        here_(block.width),
        limits_(here_),
        open_(here_),
        rises_(here_),
        found_(here_) {}
  bool holds(int x) const { return found_[x] != 0; }

  void look_at(const voxel_row& row) {
    const voxel_block& block = *row.block;
    const int width = row.width();
    for (int x = 0; x < width; ++x) {
      here_[x] = row.grey[x] ^ flip_;
      limits_[x] = static_cast<uint16_t>(std::min(here_[x] + rise_, 65535));
    }
    std::ranges::fill(found_, uint16_t{0});
    const auto in_row = [&](int step) { return row.grey + step; };
    const auto across = [&](int step) { return block.row(row.y + step, row.z).grey; };
    const auto through = [&](int step) { return block.row(row.y, row.z + step).grey; };
    look_along(steps_, steps_, true, in_row);
    look_along(row.y, block.height - 1 - row.y, false, across);
    look_along(row.z, block.slices - 1 - row.z, false, through);
  }

 private:
  // line(step) is the row so many steps away; `shifted` when it is this one, of which a part lies outside.
  template <class Line>
  void look_along(int before, int after, bool shifted, const Line& line) {
    follow(std::min(before, steps_), -1, shifted, line);
    both_.assign(rises_.begin(), rises_.end());
    follow(std::min(after, steps_), 1, shifted, line);
    for (size_t x = 0; x < found_.size(); ++x) found_[x] |= both_[x] & rises_[x];
  }

  static void take_step(const uint16_t* __restrict there, const uint16_t* __restrict here,
                        const uint16_t* __restrict limit, uint16_t flip, int first, int last,
                        uint16_t* __restrict open, uint16_t* __restrict rises) {
    for (int x = first; x < last; ++x) {
      const uint16_t grey = there[x] ^ flip;
      const uint16_t above = grey > limit[x] ? 65535 : 0, below = grey < here[x] ? 65535 : 0;
      rises[x] |= open[x] & above;
      open[x] &= static_cast<uint16_t>(~(above | below));
    }
  }

  template <class Line>
  void follow(int steps, int way, bool shifted, const Line& line) {
    const int width = static_cast<int>(here_.size());
    std::ranges::fill(open_, uint16_t{65535});
    std::ranges::fill(rises_, uint16_t{0});
    for (int step = 1; step <= std::min(steps, shifted ? width - 1 : steps); ++step) {
      const int first = shifted && way < 0 ? step : 0, last = shifted && way > 0 ? width - step : width;
      take_step(line(way * step), here_.data(), limits_.data(), flip_, first, last, open_.data(),
                rises_.data());
      if (step % 8 == 0 && std::ranges::count(open_, 0) == width) return;
    }
  }

  const int steps_, rise_;
  const uint16_t flip_;
  std::vector<uint16_t> here_, limits_, open_, rises_, both_, found_;
};

}  // namespace

int mod_command_tagsort_markcg_ridge(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(from to width deltag)");
  call.writes("Class");
  call.reads("Norm");
  const uint32_t from = call.class_set("from"), to = call.class_set("to");
  const class_change change = call.map_classes(from, to, no_classes);
  const int width = call.int_in(1, 100, "width=1..100");
  const double depth = call.double_in(-DBL_MAX, DBL_MAX, "deltag");
  if (call.answered()) return 0;
  const int rise = static_cast<int>(std::min(std::abs(depth), 65535.0));
  return remark_by_rows(&call, "MarkCG_Ridge", change, [=](const voxel_block& block) {
    return valley_rows(block, width - 1, rise, depth < 0);
  });
}
