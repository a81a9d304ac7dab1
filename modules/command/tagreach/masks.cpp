// Depth marks: 0 for voxels to be drawn, 1 for all others. And the distance map that is made of them.
#include "modules/command/tagreach/tagreach.h"
#include "processing/deformation.h"
#include "processing/distance.h"
#include "view/view.h"
#include "view/volumes_in_view.h"

// Marks the voxels for which where(row, x) holds, and counts them.
template <class Where>
static int mark_depths(voxel_call* call, const char* title, Where where) {
  if (call->answered()) return 0;
  const int64_t count = call->each_voxel(title, [=](const voxel_row& at, int x) {
    const bool marked = where(at, x);
    at.depth[x] = !marked;
    return marked;
  });
  call->mark_changed();  // all others have been written, too
  return call->voxels_done(count);
}

int mod_command_tagreach_markdg(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(min max)");
  call.reads("Norm");
  call.writes("Depth");
  call.range_options("", call.end_options);
  const int min = call.int_in(-1, 65535, "min=-1..65535");
  if (!call.answered() && min == -1) {
    call.changes(voxel_distances_set(call.volume(), 1, &call.range()->from, &call.range()->to),
                 call.volume());
    return call.ok("Changed all voxels");
  }
  const uint32_t max = call.uint_in(0, 65535, "to=0..65535");
  return mark_depths(&call, "MarkCC", [greys = limits(min, max)](const voxel_row& at, int x) {
    return greys.include(at.grey[x]);
  });
}

int mod_command_tagreach_markdd(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(min max)");
  call.writes("Depth");
  const uint32_t min = call.uint_in(0, 255, "min=0..255");
  const uint32_t max = call.uint_in(0, 255, "to=0..255");
  return mark_depths(&call, "MarkDD", [depths = limits(min, max)](const voxel_row& at, int x) {
    return depths.include(at.depth[x]);
  });
}

int mod_command_tagreach_markdc(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-dsac] classset)");
  call.reads("Class");
  call.writes("Depth");
  bool deformed = false;
  while (call.range_options("d")) deformed = true;
  const class_selection marked = call.class_set("classset", SET_INPUT);
  if (deformed && deformstack_count() > 0) {
    return mark_depths(&call, "MarkDC", [=](const voxel_row& at, int x) {
      return marked.has(deformed_value(at.block->classes, x, at.y, at.z));
    });
  }
  return mark_depths(&call, "MarkDC", [=](const voxel_row& at, int x) { return marked.has(at.classes[x]); });
}

int mod_command_tagreach_markdc_vis(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Class");
  call.writes("Depth");
  if (!call.answered() && args) return call.usage("no parameters");
  call.current_view();
  renderer* const instance = call.current_renderer();
  if (call.answered()) return 0;
  call.changes(voxel_recalc_hide(curvoxelfield, instance, 0), curvoxelfield);
  return call.ok("Copied depth from visible classes.");
}

int mod_command_tagreach_markd_all(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(to)");
  call.writes("Depth");
  call.range_options("", call.end_options);
  const int value = call.int_in(0, 255, "to=0..255");
  if (call.answered()) return 0;
  call.changes(voxel_distances_set(call.volume(), value, &call.range()->from, &call.range()->to),
               call.volume());
  return call.ok();
}

int mod_command_tagreach_makedist(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Class");
  call.writes("Depth");
  call.synopsis("[1 for recalc_hide]", call.optional);
  call.range_options();
  if (call.answered()) return 0;
  if (call.volume() != curvoxelfield) return call.fail("Selected does not use cur_vf.");
  const char* const mode = call.rest();
  if (mode && *mode != '0' && *mode != '1') return call.usage();
  if (mode && *mode == '1' && curview && curview->current_renderer) {
    voxel_recalc_hide(curvoxelfield, curview->current_renderer, 0);
  }
  call.changes(voxel_distances_make(curvoxelfield, &call.range()->from, &call.range()->to), curvoxelfield);
  return call.ok("Made distance info.");
}
