// Marks what is connected with a voxel.
#include <algorithm>
#include <bit>
#include <climits>
#include <cstdlib>
#include <optional>

#include "commands/object_references.h"
#include "commands/seed_class.h"
#include "core/tokenise.h"
#include "modules/command/tagsort/marked_greys.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/grey_areas.h"
#include "processing/mask_fill.h"
#include "processing/voxel_areas.h"
#include "processing/voxel_fill.h"

namespace {

constexpr const char* no_classes = "No valid in/output classes.";

struct fill_rules {
  int steps = -1;      // layers around the seed; -1: all that there are
  int tolerance = -1;  // by how much the grey values of neighbours may differ; -1: by any
  bool spares_marked_greys = false;
  bool visible = false;
  bool quiet = false;
};

// The rules of a fill that spreads from voxel to voxel.
class fill_step {
 public:
  fill_step(const voxelfield& volume, const class_change& change, const fill_rules& rules)
      : rules_(rules),
        spared_(volume, curview ? curview->current_renderer : nullptr, marked_greys::below_the_last),
        change_(change) {}

  // Does a rule that does not ask where the fill comes from let it go there?
  bool may_take(uint8_t value, const uint16_t* grey) const {
    return change_.from().has(value) && !(rules_.spares_marked_greys && grey && spared_.cover(value, *grey));
  }

  // Marks a voxel if the fill may go there from another one.
  bool take(const voxel_block& block, size_t from, size_t to) const {
    uint8_t& value = block.classes.data[to];
    const uint16_t* const grey = block.grey.data;
    if (!may_take(value, grey ? grey + to : nullptr)) return false;
    if (rules_.tolerance >= 0 && grey && std::abs(grey[to] - grey[from]) > rules_.tolerance) return false;
    value = change_[value];
    return true;
  }

 private:
  const fill_rules rules_;
  const marked_greys spared_;
  const class_change change_;
};

// Without limits a fill is an area, which is found faster than layer by layer.
int64_t fill_area(const voxel_block& block, const voxel_position& seed, const class_change& change,
                  int tolerance) {
  if (!change.from().has(block.classes(seed.x, seed.y, seed.z))) return 0;
  const voxel_mask members(block.classes, change.from());
  voxel_mask found(block.width, block.height, block.slices);
  if (tolerance >= 0 && block.grey) {
    mark_gradual_area(members, block.grey, tolerance, seed, &found);
  } else {
    voxel_areas areas(members);
    areas.choose_at(seed.x, seed.y, seed.z);
    areas.mark_chosen(&found);
  }
  change.apply(block.classes, found);
  return found.count();
}

// Takes the next layer, as far as the grey values of neighbours differ by little.
bool spread_gradually(const voxels<const uint16_t>& grey, int tolerance, mask_fill* fill) {
  const auto is_near = [&](const voxel_position& to) {
    const int own = grey(to.x, to.y, to.z);
    return std::ranges::any_of(all_neighbours, [&](const voxel_position& step) {
      const voxel_position from = {to.x + step.x, to.y + step.y, to.z + step.z};
      return contains(grey, from) && fill->is_in_layer(from) &&
             std::abs(grey(from.x, from.y, from.z) - own) <= tolerance;
    });
  };
  return fill->reach_next() > 0 && fill->take_reached([&](int word, int y, int z, uint64_t reached) {
    uint64_t taken = 0;
    for (uint64_t left = reached; left; left &= left - 1) {
      if (is_near({word * 64 + std::countr_zero(left), y, z})) taken |= left & -left;
    }
    return taken;
  }) > 0;
}

// 64 voxels are asked at once. Only what the grey values say about the way to each is another matter.
int64_t fill_words(const voxel_block& block, const voxel_position& seed, const class_change& change,
                   const fill_step& step, const fill_rules& rules) {
  voxel_mask members(block.width, block.height, block.slices);
  each_slice("Filling", {block}, 0, [&](const slice_rows& slice, int&) {
    const auto may_take = [&](const voxel_row& at, int x) {
      return step.may_take(at.classes[x], at.grey ? at.grey + x : nullptr);
    };
    for (const voxel_row& row : slice) mark_where(change.from(), row, may_take, members.row(row.y, row.z));
  });
  if (operation_aborted()) return 0;
  mask_fill fill(members);
  fill.start(seed);
  const bool gradual = rules.tolerance >= 0 && block.grey;
  for (int layer = 0; layer != rules.steps && !operation_aborted(); ++layer) {
    if (!(gradual ? spread_gradually(block.grey, rules.tolerance, &fill) : fill.spread() > 0)) break;
    waitbarUpdate(0, 1, 0);
  }
  fill.mark(block.classes, change);
  return fill.count();
}

int64_t fill_layers(voxel_call* call, size_t block, const voxel_position& seed, const fill_step& step,
                    const fill_rules& rules) {
  std::vector<voxel_block> blocks = call->blocks();
  const voxels<uint8_t> classes = blocks[block].classes;
  const size_t start = &classes(seed.x, seed.y, seed.z) - classes.data;
  if (!step.take(blocks[block], start, start)) return 0;
  int64_t count = 1;
  voxel_fill layers(classes.width, classes.height, classes.depth);
  layers.start(seed);
  for (int layer = 0; layer != rules.steps; ++layer) {
    if (rules.visible) {
      call->show_work();
      blocks = call->blocks();
      if (block >= blocks.size()) break;
    }
    waitbarUpdate(0, 1, 0);
    if (!layers.spread([&](size_t from, size_t to) { return step.take(blocks[block], from, to); })) break;
    count += layers.size();
  }
  return count;
}

// Fills from the seed in each block where its class is in the set; returns how many voxels it marked.
int64_t fill(voxel_call* call, const voxel_position& seed, const class_change& change,
             const fill_rules& rules) {
  std::optional<waitbar> progress;
  if (!rules.quiet) progress.emplace("Filling", 10);
  const fill_step step(*call->volume(), change, rules);
  constexpr int few_steps = 10;  // with fewer it does not pay to look at the whole block
  const bool layered = rules.visible || (rules.steps >= 0 && rules.steps < few_steps);
  const bool whole_area = rules.steps < 0 && !rules.spares_marked_greys;
  int64_t count = 0;
  for (size_t i = 0; i < call->blocks().size() && !operation_aborted(); ++i) {
    const voxel_block block = call->blocks()[i];
    count += layered      ? fill_layers(call, i, seed, step, rules)
             : whole_area ? fill_area(block, seed, change, rules.tolerance)
                          : fill_words(block, seed, change, step, rules);
  }
  return count;
}

}  // namespace

int mod_command_tagsort_fillconnected_int(cmdentry* row, cmd_context* context, char* args, int visible) {
  voxel_call call(row, context, args, "([opt] x y z targetset [sourceset] [maxsteps])");
  call.writes("Class");
  fill_rules rules;
  rules.visible = visible;
  while (call.range_options("t", call.end_options)) {
    call.number_from(1);
    rules.tolerance = call.int_in(INT_MIN, INT_MAX, "-t steptol=0..65535");
  }
  const voxel_position seed = call.position();
  const uint32_t to = call.class_set("targetset", SET_OUTPUT);
  const uint32_t from = call.class_set("sourceset", empty_set);
  need_source(&call, seed, from);
  if (call.answered() || parse_getsint(call.cursor(), &rules.steps) != 0 || rules.steps < -1)
    rules.steps = -1;
  const class_change change = call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;
  rules.quiet = rules.steps >= 0 && rules.steps < 10;
  return call.voxels_changed(fill(&call, seed, change, rules));
}

int mod_command_tagsort_markcc_connected(cmdentry* row, cmd_context* context, char* args) {
  return mod_command_tagsort_fillconnected_int(row, context, args, 0);
}

int mod_command_tagsort_markcc_connected_vis(cmdentry* row, cmd_context* context, char* args) {
  return mod_command_tagsort_fillconnected_int(row, context, args, 1);
}

int mod_command_tagsort_markcc_connected_cut(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(x y z targetset steps)");
  call.writes("Class");
  call.range_options("", call.end_options);
  const voxel_position seed = call.position();
  const uint32_t to = call.class_set("targetset", SET_OUTPUT);
  call.number_from(5);
  const int steps = call.int_in(0, INT_MAX, "Steps>=0");
  const uint32_t from = call.scratch_set();
  need_source(&call, seed, from);
  const class_change change = call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;
  return call.voxels_changed(
      fill(&call, seed, change, {.steps = steps, .spares_marked_greys = true, .quiet = true}));
}

int mod_command_tagsort_markcc_kill_face(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(axisset sourceset targetset)");
  call.writes("Class");
  call.range_options("", call.end_options);
  uint32_t half_axis = 0;
  call.read("axis=[xyz][+-]", parse_getaxisset, &half_axis, 1);
  const uint32_t from = call.class_set("fromset");
  const uint32_t to = call.class_set("toset");
  const class_change change = call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;

  // The sign says where the fill goes, so "x+" starts at x = 0.
  const int axis = half_axis < 4 ? 0 : half_axis < 16 ? 1 : 2;
  const bool from_the_end = half_axis & 0b101010;
  const waitbar progress("Filling", 10);
  return call.remark_found(change, [=](const voxel_block&, const voxel_mask& members, voxel_mask* found) {
    voxel_areas areas(members);
    int first[] = {0, 0, 0}, last[] = {members.width - 1, members.height - 1, members.depth - 1};
    (from_the_end ? first : last)[axis] = from_the_end ? last[axis] : 0;
    for (int z = first[2]; z <= last[2]; ++z) {
      for (int y = first[1]; y <= last[1]; ++y) {
        for (int x = first[0]; x <= last[0]; ++x) {
          if (members.has(x, y, z)) areas.choose_at(x, y, z);
        }
      }
    }
    areas.mark_chosen(found);
  });
}

int mod_command_tagsort_markcc_connected2d(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.writes("Class");
  call.synopsis("([opts] axis x y z targetset [sourceset])");
  fill_rules rules;
  while (call.option("t")) rules.tolerance = call.int_in(INT_MIN, INT_MAX, "-t steptol=0..65535");
  call.number_from(1);
  int axis = 0;
  call.read("axis=x/y/z", parse_getaxis, &axis);
  call.number_from(1);
  const ef_vector size = call.answered() ? ef_vector_all(1) : call.volume()->size;
  const voxel_position seed = {call.int_in(0, size[0] - 1, "x=0..width"),
                               call.int_in(0, size[1] - 1, "y=0..width"),
                               call.int_in(0, size[2] - 1, "z=0..width")};
  const uint32_t to = call.class_set("targetset", SET_OUTPUT);
  const uint32_t from = call.class_set("sourceset", empty_set);
  need_source(&call, seed, from);
  const class_change change = call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;

  const voxel_block block = call.blocks().front();
  const fill_step step(*call.volume(), change, rules);
  if (!block.grey || !change.from().has(block.classes(seed.x, seed.y, seed.z))) return call.ok();
  const waitbar progress("Filling", 100);
  // The seed is marked when a neighbour reaches it: alone it stays.
  voxel_fill layers(size[0], size[1], size[2], axis);
  layers.start(seed);
  while (layers.spread([&](size_t at, size_t next) { return step.take(block, at, next); })) {
    waitbarUpdate(0, 1, 0);
  }
  return call.ok();
}
