#include "commands/voxel_call.h"

#include <algorithm>
#include <cmath>

#include "core/tokenise.h"
#include "gui/event_loop.h"
#include "language/results.h"
#include "volume/volume_list.h"

static int type_of(const char* name) { return *name == 'N' ? EF_U16 : EF_U8; }

voxel_call::voxel_call(const cmdentry* row, cmd_context* context, char* args, results result)
    : command_call(row, context, args) {
  forget_abort();
  if (result == counts) rc_set_int(context, -1);
}

voxel_call::voxel_call(const cmdentry* row, cmd_context* context, char* args, const char* text,
                       arguments need)
    : voxel_call(row, context, args) {
  synopsis(text, need);
}

void voxel_call::reads(const char* name) {
  standard_field(name, type_of(name));
  needs_.push_back({name, false});
}

void voxel_call::writes(const char* name) {
  standard_field(name, type_of(name));
  needs_.push_back({name, true});
}

char voxel_call::range_options(const char* own, other_letters others) {
  if (!range_) range_.emplace();
  const std::string letters = std::string("sca") + own;
  char letter = 0;
  while ((letter = option(letters.c_str(), others)) && range_->choose(letter)) {
  }
  if (!letter) need(*range_);
  return letter;
}

void voxel_call::take_selected_point() {
  if (answered()) return;
  range_.emplace();
  range_->to = range_->from;
  range_->choose('s');
  need(*range_);
}

voxel_position voxel_call::position() {
  voxel_position voxel = {};
  number_from(1);
  read("Cant't get intvector.", parse_getintvector, &voxel.x, &voxel.y, &voxel.z);
  if (answered()) return {};
  const ef_vector& size = volume()->size;
  const auto within = [](int value, int end) { return value >= 0 && value < end; };
  if (!within(voxel.x, size[0]) || !within(voxel.y, size[1]) || !within(voxel.z, size[2])) {
    invalid("Coords out of range.");
  }
  number_from(4);
  return voxel;
}

vector3 voxel_call::vector(const char* what) {
  vector3 numbers = {};
  read(what, parse_getvector, &numbers.x);
  if (!std::isfinite(numbers.x + numbers.y + numbers.z)) invalid(what);
  return numbers;
}

class_change voxel_call::class_map(const char* none) {
  const uint32_t from = class_set("fromset", SET_INPUT);
  const uint32_t to = class_set("toset", SET_OUTPUT);
  return map_classes(from, to, none);
}

class_change voxel_call::map_classes(uint32_t from, uint32_t to, const char* none, overlaps rule) {
  drop_protected(from, none);
  if (sets_number(to) == 0) {
    forbid(none);
  } else if (rule == disjoint && !sets_are_disjoint(from, to)) {
    forbid("Input and output sets are not disjoint.");
  }
  return {from, to};
}

// The current view's own fields come before the volume's, but for the blocks of a range.
extrafield* voxel_call::field_at_work(const char* name) const {
  return range_ ? volume_getfield_checksize_volume(name, range_->volume, type_of(name))
                : volume_getfield_checksize_defpath(name, type_of(name));
}

std::vector<voxel_block> voxel_call::blocks() {
  std::vector<voxel_block> all;
  if (answered() || !volume()) return all;
  unchanged();
  std::vector<const extrafield*> needed;
  for (const auto& [name, written] : needs_) {
    needed.push_back(field_at_work(name));
    if (written && needed.back()) changes(field_at_work(name), volume());
  }
  const extrafield *const grey = field_at_work("Norm"), *const classes = field_at_work("Class"),
                          *const depth = field_at_work("Depth");
  const auto add = [&](const ef_vector& position) {
    const auto here = [&](const extrafield* field) { return extrafield_block(field, position) != nullptr; };
    if (!std::all_of(needed.begin(), needed.end(), here)) return;
    all.push_back(block_at(grey, classes, depth, position));
  };
  if (range_) {
    range_->for_each_block(add);
  } else {
    add(ef_vector_null);
  }
  return all;
}

view* voxel_call::let_others_run(view* (*draw)()) {
  const uint64_t number = volume() ? volume()->number : 0;
  const ef_vector size = volume() ? volume()->size : ef_vector_null;
  mark_changed();
  view* const drawn = draw();
  voxelfield* const found = get_voxelfield_with(number);
  gone_ = !found || found->size != size || (!range_ && found != curvoxelfield);
  if (range_) range_->volume = found;
  if (gone_) fail("The volume has ended, or others have cut it.");
  return drawn;
}

bool voxel_call::show_work() {
  if (!volume()) return false;
  let_others_run([] {
    draw_work_in_progress();
    return curview;
  });
  return !gone_;
}

view* voxel_call::draw_view() { return let_others_run(draw_current_view); }
