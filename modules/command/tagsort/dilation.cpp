// Classes that grow along the axes.
#include "commands/growth_arguments.h"
#include "language/results.h"
#include "modules/command/tagsort/tagsort.h"

static int dilate(voxel_call* call, uint32_t half_axes) {
  rc_set_int(call->context(), -1);
  call->writes("Class");
  class_growth how;
  if (!read_growth(call, &how)) return 0;
  return call->voxels_changed(grow_classes(call->blocks().front().classes, how, half_axes));
}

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
  return dilate(&call, read_half_axes(&call));
}
