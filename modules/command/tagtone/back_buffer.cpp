// The back buffer: a second grey value of each voxel, in "Depth" and "Class".
#include "language/results.h"
#include "modules/command/tagtone/tagtone.h"
#include "processing/grey_buffer.h"

int mod_command_tagtone_copy_greytoback(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("([-d])", call.optional);
  call.reads("Class");
  call.reads("Depth");
  call.reads("Norm");
  seen how = seen::as_is;
  while (call.option("d")) how = seen::deformed;
  if (call.answered()) return 0;
  voxel_copy_grey_to_back(curvoxelfield, how);
  call.changes(nullptr, curvoxelfield);
  return call.ok("Saved grey in backing store.");
}

// The commands that bring the back buffer to the grey values reply their count, but leave the result at -1.
// The transfers mark the fields themselves.
template <class Transfer>
static int to_grey(voxel_call* call, Transfer&& transfer) {
  if (call->answered()) return 0;
  call->changes(nullptr, call->volume());
  call->voxels_changed(transfer());
  rc_set_int(call->context(), -1);
  return 0;
}

static void read_range(voxel_call* call) {
  call->reads("Class");
  call->reads("Depth");
  call->reads("Norm");
  call->range_options();
}

int mod_command_tagtone_copy_backtogrey(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-sac])", voxel_call::optional);
  read_range(&call);
  return to_grey(
      &call, [&] { return voxel_copy_back_to_grey(call.volume(), &call.range()->from, &call.range()->to); });
}

int mod_command_tagtone_xchg_greyandback(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-sac])", voxel_call::optional);
  read_range(&call);
  return to_grey(
      &call, [&] { return voxel_xchg_grey_and_back(call.volume(), &call.range()->from, &call.range()->to); });
}

int mod_command_tagtone_mix_backtogrey(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-sac] amount)", voxel_call::optional);
  read_range(&call);
  const double amount = call.double_in(0, 1, "mix=0.0-1.0");
  call.need_greys(call.volume());
  return to_grey(&call, [&] {
    return voxel_mix_back_to_grey(call.volume(), &call.range()->from, &call.range()->to, amount);
  });
}

int mod_command_tagtone_erase_back(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  extrafield* const low = call.standard_field("Class", EF_U8);
  extrafield* const high = call.standard_field("Depth", EF_U8);
  if (call.answered()) return 0;
  if (args) return call.usage("no parameters");
  call.changes(low, curvoxelfield);
  call.changes(high, curvoxelfield);
  extrafield_setbytes(low, 0);
  extrafield_setbytes(high, 1);  // no voxel to be drawn there
  return call.ok("Erased backing store.");
}
