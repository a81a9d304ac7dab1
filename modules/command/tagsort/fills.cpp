// Marks what is connected with a voxel.
#include <climits>
#include <cstdlib>
#include <optional>

#include "commands/object_references.h"
#include "commands/voxel_call.h"
#include "core/tokenise.h"
#include "modules/command/tagsort/marked_greys.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/grey_areas.h"
#include "processing/voxel_areas.h"
#include "processing/voxel_fill.h"
#include "volume/volume_object.h"

namespace {

constexpr const char* no_classes = "No valid in/output classes.";

struct fill_rules {
  int steps = -1;      // layers around the seed; -1: all that there are
  int tolerance = -1;  // by how much the grey values of neighbours may differ; -1: by any
  bool spares_marked_greys = false;
  bool visible = false;
  bool quiet = false;
};

// Marks the voxels of the set that find(members, &found) finds; returns how many.
template <class Find>
int64_t take_found(const voxels<uint8_t>& classes, uint32_t from, const Find& find) {
  const voxel_mask members(classes, from);
  voxel_mask found(classes.width, classes.height, classes.depth);
  find(members, &found);
  class_change(from, setmap).apply(classes, found);
  return found.count();
}

// The rules of a fill that spreads from voxel to voxel.
class fill_step {
 public:
  fill_step(const voxelfield& volume, uint32_t from, const fill_rules& rules)
      : rules_(rules), spared_(volume) {
    for (int i = 0; i < 256; ++i) {
      takes_[i] = sets[i] & from;
      map_[i] = setmap[i];
    }
  }

  // Marks a voxel if the fill may go there from another one.
  bool take(const voxel_block& block, size_t from, size_t to) const {
    uint8_t& value = block.classes.data[to];
    if (!takes_[value]) return false;
    if (block.grey) {
      const int grey = block.grey.data[to], before = block.grey.data[from];
      if (rules_.tolerance >= 0 && std::abs(grey - before) > rules_.tolerance) return false;
      if (rules_.spares_marked_greys && spared_.cover(value, grey)) return false;
    }
    value = map_[value];
    return true;
  }

 private:
  const fill_rules rules_;
  const marked_greys spared_;
  // Frames that are drawn in between run other commands, too, which use the sets.
  bool takes_[256];
  uint8_t map_[256];
};

// Without limits a fill is an area, which is found faster than layer by layer.
int64_t fill_area(const voxel_block& block, const voxel_position& seed, uint32_t from, int tolerance) {
  if (!(sets[block.classes(seed.x, seed.y, seed.z)] & from)) return 0;
  return take_found(block.classes, from, [&](const voxel_mask& members, voxel_mask* found) {
    if (tolerance >= 0 && block.grey) return mark_gradual_area(members, block.grey, tolerance, seed, found);
    voxel_areas areas(members);
    areas.choose_at(seed.x, seed.y, seed.z);
    areas.mark_chosen(found);
  });
}

int64_t fill_layers(voxel_call* call, size_t block, const voxel_position& seed, const fill_step& step,
                    const fill_rules& rules, bool* gone) {
  const auto identity = [call] {
    const auto* const object = call->volume()->object;
    return object ? object->uid : MRguid_t{};
  };
  const MRguid_t id = identity();
  std::vector<voxel_block> blocks = call->blocks();
  const voxels<uint8_t> classes = blocks[block].classes;
  const size_t start = &classes(seed.x, seed.y, seed.z) - classes.data;
  if (!step.take(blocks[block], start, start)) return 0;
  int64_t count = 1;
  voxel_fill layers(classes.width, classes.height, classes.depth);
  layers.start(seed);
  for (int layer = 0; layer != rules.steps; ++layer) {
    if (rules.visible) {
      if (!call->show_work() || identity() != id) {
        *gone = true;
        break;
      }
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
int64_t fill(voxel_call* call, const voxel_position& seed, uint32_t from, const fill_rules& rules) {
  std::optional<waitbar> progress;
  if (!rules.quiet) progress.emplace("Filling", 10);
  forget_abort();
  const fill_step step(*call->volume(), from, rules);
  const bool whole_area = rules.steps < 0 && !rules.spares_marked_greys && !rules.visible;
  int64_t count = 0;
  bool gone = false;
  for (size_t i = 0; !gone && i < call->blocks().size() && !operation_aborted(); ++i) {
    count += whole_area ? fill_area(call->blocks()[i], seed, from, rules.tolerance)
                        : fill_layers(call, i, seed, step, rules, &gone);
  }
  return count;
}

// The set, or the class of the seed when it is empty.
void need_source(voxel_call* call, const voxel_position& seed, uint32_t from) {
  if (call->answered() || sets_number(from) > 0) return;
  const std::vector<voxel_block> blocks = call->blocks();
  if (!blocks.empty()) sets[blocks.front().classes(seed.x, seed.y, seed.z)] |= from;
}

constexpr uint32_t empty_set = 0;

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
  call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;
  rules.quiet = rules.steps >= 0 && rules.steps < 10;
  return call.voxels_changed(fill(&call, seed, from, rules));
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
  const uint32_t from = to << 1;
  sets_zero(from);
  need_source(&call, seed, from);
  call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;
  return call.voxels_changed(
      fill(&call, seed, from, {.steps = steps, .spares_marked_greys = true, .quiet = true}));
}

int mod_command_tagsort_markcc_kill_face(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(axisset sourceset targetset)");
  call.writes("Class");
  call.range_options("", call.end_options);
  uint32_t half_axis = 0;
  call.read("axis=[xyz][+-]", parse_getaxisset, &half_axis, 1);
  const uint32_t from = call.class_set("fromset");
  const uint32_t to = call.class_set("toset");
  call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;

  // The sign says where the fill goes, so "x+" starts at x = 0.
  const int axis = half_axis < 4 ? 0 : half_axis < 16 ? 1 : 2;
  const bool from_the_end = half_axis & 0b101010;
  const waitbar progress("Filling", 10);
  forget_abort();
  int64_t count = 0;
  for (const voxel_block& block : call.blocks()) {
    if (operation_aborted()) break;
    count += take_found(block.classes, from, [&](const voxel_mask& members, voxel_mask* found) {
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
  return call.voxels_changed(count);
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
  call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;

  const voxel_block block = call.blocks().front();
  const fill_step step(*call.volume(), from, rules);
  if (!block.grey || !(sets[block.classes(seed.x, seed.y, seed.z)] & from)) return call.ok();
  const waitbar progress("Filling", 100);
  forget_abort();
  // The seed is marked when a neighbour reaches it: alone it stays.
  voxel_fill layers(size[0], size[1], size[2], axis);
  layers.start(seed);
  while (layers.spread([&](size_t at, size_t next) { return step.take(block, at, next); })) {
    waitbarUpdate(0, 1, 0);
  }
  return call.ok();
}
