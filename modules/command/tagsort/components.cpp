// Marks connected areas as a whole: by their size, or because they touch the edge of a slice.
#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "commands/object_references.h"
#include "commands/voxel_call.h"
#include "language/results.h"
#include "language/vars.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/voxel_areas.h"

namespace {

struct area_counts {
  int64_t count, small_voxels, big_voxels, small_areas, big_areas;
};

void set_result(cmd_context* context, const area_counts& areas) {
  const auto limited = [](int64_t value) { return static_cast<int>(std::min<int64_t>(value, INT32_MAX)); };
  rc_set_singletype_struct(context, VAR_INT, 5, "count", limited(areas.count), "smallvox",
                           limited(areas.small_voxels), "bigvox", limited(areas.big_voxels), "smallcomp",
                           limited(areas.small_areas), "bigcomp", limited(areas.big_areas));
}

constexpr int no_axis = -1;  // areas go through all slices

// Lets choose(areas, mask) choose among the areas of some voxels; in slices across an axis it sees these as
// the slices of the mask. Leaves the voxels of the chosen areas.
template <class Choose>
void choose_areas(const voxel_mask& members, int axis, voxel_mask* chosen, Choose choose) {
  if (axis == no_axis) {
    voxel_areas areas(members);
    choose(areas, members);
    return areas.mark_chosen(chosen);
  }
  const voxel_mask slices(members, axis);
  voxel_areas areas(slices, voxel_areas::single_slices);
  choose(areas, slices);
  voxel_mask found(slices.width, slices.height, slices.depth);
  areas.mark_chosen(&found);
  chosen->turn_back(found, axis);
}

// Reads (size fromset smallset bigset), marks and answers.
int mark_by_size(voxel_call* call, const char* title, int axis) {
  const int64_t size = call->uint_in(0, 5000000, "size=0..5000000");
  const uint32_t from = call->class_set("fromset=0-255");
  const uint32_t small_set = call->class_set("smallset=0-255");
  const uint32_t big_set = call->class_set("bigset=0-255");
  constexpr const char* none = "No valid classes in one set.";
  const class_change into_big = call->map_classes(from, big_set, none);
  if (!call->answered() && sets_number(small_set) == 0) call->forbid(none);
  if (call->answered()) return 0;
  uint8_t big_to_small[256], small_map[256];
  sets_makemaptrans(big_set, small_set, big_to_small);
  for (int i = 0; i < 256; ++i) small_map[i] = big_to_small[into_big[static_cast<uint8_t>(i)]];

  const voxels<uint8_t> classes = call->blocks().front().classes;
  const waitbar progress(title, classes.depth);
  voxel_mask members(classes, from);
  voxel_mask small(classes.width, classes.height, classes.depth);
  area_counts found = {};
  choose_areas(members, axis, &small, [&](voxel_areas& areas, const voxel_mask&) {
    found.small_areas = areas.choose_up_to(std::max<int64_t>(size, 1));
    found.big_areas = areas.count() - found.small_areas;
  });
  found.count = members.count();
  found.small_voxels = small.count();
  found.big_voxels = found.count - found.small_voxels;
  members.remove(small);
  class_change(from, small_map).apply(classes, small);
  into_big.apply(classes, members);

  set_result(call->context(), found);
  char text[200];
  snprintf(text, sizeof text,
           "%" PRId64 " small areas (%" PRId64 " vox) %" PRId64 " big areas (%" PRId64 " vox) Total %" PRId64
           " vox.",
           found.small_areas, found.small_voxels, found.big_areas, found.big_voxels, found.count);
  return call->ok(text);
}

}  // namespace

int mod_command_tagsort_markcc_size(cmdentry* row, cmd_context* context, char* args) {
  set_result(context, {-1, -1, -1, -1, -1});
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(size fromset smallset bigset)");
  call.writes("Class");
  return mark_by_size(&call, "Denoising.", no_axis);
}

int mod_command_tagsort_markcc_size2d(cmdentry* row, cmd_context* context, char* args) {
  set_result(context, {-1, -1, -1, -1, -1});
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(axis size fromset smallset bigset)");
  call.writes("Class");
  int axis = 0;
  call.read("axis=x|y|z", parse_getaxis, &axis);
  call.number_from(1);
  return mark_by_size(&call, "MarkCC_Size2D", axis);
}

int mod_command_tagsort_markcc_unbounded2d(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(axis fromset toset)");
  call.writes("Class");
  int axis = 0;
  call.read("axis=x/y/z", parse_getaxis, &axis);
  const uint32_t from = call.class_set("fromset=0-255");
  const uint32_t to = call.class_set("toset=0-255");
  const class_change change = call.map_classes(from, to, "No valid classes in one set.");
  const auto touches_an_edge = [](voxel_areas& areas, const voxel_mask& slices) {
    const auto choose = [&](int x, int y, int z) {
      if (slices.has(x, y, z)) areas.choose_at(x, y, z);
    };
    for (int z = 0; z < slices.depth; ++z) {
      for (int x = 0; x < slices.width; ++x) {
        choose(x, 0, z);
        choose(x, slices.height - 1, z);
      }
      for (int y = 0; y < slices.height; ++y) {
        choose(0, y, z);
        choose(slices.width - 1, y, z);
      }
    }
  };
  return call.remark_found(change, [&](const voxel_block& block, const voxel_mask& members, auto* found) {
    const waitbar progress("Unbounded2D", block.slices);
    choose_areas(members, axis, found, touches_an_edge);
  });
}
