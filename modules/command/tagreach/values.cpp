// Depths that tell how steep or how curved it is somewhere, or that are classes.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "language/results.h"
#include "modules/command/tagreach/tagreach.h"
#include "processing/deformation.h"
#include "processing/grey_slope.h"
#include "processing/normal_spread.h"
#include "volume/placement.h"

int mod_command_tagsort_markdg_grad(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(mingrad maxgrad mindepth maxdepth)");
  call.writes("Depth");
  call.reads("Norm");
  const double flattest = call.double_in(0, DBL_MAX, "mingrad=0..", 0);
  const double steepest = call.double_in(flattest, DBL_MAX, "maxgrad>=mingrad", flattest + 1000000);
  const int lowest = call.int_in(0, 255, "mindepth=0..255", 0);
  const int highest = call.int_in(lowest, 255, "maxdepth=0..255", 255);
  const double range = steepest - flattest, scale = range > 0 ? (highest - lowest) / range : 0;
  return call.set_depth("MarkDG_Gradient", class_selection::all(), [=](const voxel_row& at, int x) {
    const double gradient = std::clamp(length(grey_slope(at, x)) / 2, flattest, steepest);
    return std::floor(lowest + (gradient - flattest) * scale + 0.5);
  });
}

int mod_command_tagreach_markdg_curve(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(set delta)");
  call.reads("Norm");
  call.reads("Class");
  call.writes("Depth");
  const uint32_t from = call.class_set("set");
  const int reach = call.int_in(1, 10, "min=1..10");
  int64_t count = 0;
  for (const voxel_block& block : call.blocks()) {
    count += measure_normal_spread(voxel_mask(block.classes, from), block.grey, reach, block.depth);
  }
  return call.voxels_done(count);
}

int mod_command_tagreach_markdc_copy(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(from to)");
  call.reads("Class");
  call.writes("Depth");
  const uint32_t from = call.uint_in(0, 255, "from=0..255");
  const uint32_t to = call.uint_in(from, 255, "to=0..255");
  if (call.answered()) return 0;
  return call.voxels_done(
      call.each_voxel("MarkDC_Copy", [depths = limits(from, to)](const voxel_row& at, int x) {
        const bool chosen = depths.include(at.depth[x]);
        if (chosen) at.depth[x] = at.classes[x];
        return chosen;
      }));
}

int mod_command_tagreach_classtodepth(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-dsac])", voxel_call::optional);
  call.reads("Class");
  call.writes("Depth");
  bool deformed = false;
  while (call.range_options("d")) deformed = true;
  deformed = deformed && deformstack_count() > 0;
  call.each_row("ClassToDepth", [=](const voxel_row& at) {
    if (!deformed) {
      std::copy_n(at.classes, at.width(), at.depth);
    } else {
      for (int x = 0; x < at.width(); ++x) at.depth[x] = deformed_value(at.block->classes, x, at.y, at.z);
    }
    return 0;
  });
  if (!call.answered() && !operation_aborted()) rc_set_int(context, 0);
  return call.done("Saved class to depth.");
}
