// 3-D medians, in place or into the back buffer.
#include <algorithm>
#include <cfloat>

#include "language/results.h"
#include "modules/command/tagtone/tagtone.h"
#include "processing/grey_buffer.h"
#include "processing/median.h"

static median_cube read_size(voxel_call* call) {
  return {static_cast<int>(call->uint_in(1, 100, "size=1..100"))};
}

static median_cube read_gauss(voxel_call* call) {
  constexpr int widest = 10;
  const double sigma = call->double_in(DBL_MIN, DBL_MAX, "sigma>0.0");
  const auto twice = static_cast<uint32_t>(std::clamp(2 * sigma, 1.0, widest + 1.0));
  const uint32_t width = call->uint_in(1, widest, "width=1..10", twice);
  if (width > widest) call->invalid("width=1..10");
  return {static_cast<int>(width), sigma};
}

static int filter_in_place(voxel_call* call, median_cube (*read)(voxel_call*), const char* title) {
  call->writes("Norm");
  const median_cube cube = read(call);
  call->need_greys(call->volume());
  const std::vector<voxel_block> blocks = call->blocks();
  if (blocks.empty()) return 0;
  const int64_t count = median_in_place(blocks[0].grey, cube, title);
  return call->voxels_done(count);
}

static int filter_into_back(voxel_call* call, median_cube (*read)(voxel_call*), const char* title) {
  call->reads("Norm");
  call->writes("Class");
  call->writes("Depth");
  const median_cube cube = read(call);
  call->need_greys(call->volume());
  const std::vector<voxel_block> blocks = call->blocks();
  if (blocks.empty()) return 0;
  const voxel_block& block = blocks[0];
  voxel_fill_back_behind_first_block(call->volume());
  const int64_t count = median_into_back(block.grey, block.classes, block.depth, cube, title);
  return call->voxels_done(count);
}

int mod_command_tagtone_filt_median(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(size)");
  return filter_in_place(&call, read_size, "MarkG_Median");
}

int mod_command_tagtone_filt_gaussmedian(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(sigma [width])");
  return filter_in_place(&call, read_gauss, "MarkG_Filt_GaussMedian");
}

int mod_command_tagtone_filtb_median(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(size)");
  return filter_into_back(&call, read_size, "MarkG_FiltB_Median");
}

int mod_command_tagtone_filtb_gaussmedian(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(sigma [width])");
  if (!call.answered()) rc_set_int(context, -1);
  return filter_into_back(&call, read_gauss, "MarkG_FiltB_GaussMedian");
}
