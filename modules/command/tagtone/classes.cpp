// Grey values from what the other fields say.
#include <cstdlib>

#include "modules/command/tagtone/tagtone.h"

int mod_command_tagtone_markgc(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.reads("Class");
  call.synopsis("([-sac] class tgtgrey)", call.optional);
  call.range_options();
  const uint32_t from = args ? call.class_set("inputset") : call.class_set("inputset", SET_INPUT);
  const uint32_t target = call.uint_in(0, 65535, "targetgrey=0..65535", 65535);
  call.drop_protected(from);
  return call.set_grey("MarkCC", from, [=](const voxel_row&, int) { return target; });
}

int mod_command_tagtone_markgc_mix(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(class targetgrey [mix])");
  call.writes("Norm");
  call.reads("Class");
  const uint32_t from = call.class_set("inputset");
  const uint32_t target = call.uint_in(0, 65535, "targetgrey=0..65535");
  const double mix = call.double_in(0, 1, "mix=0..1", 0.5);
  call.drop_protected(from);
  call.need_greys(call.volume());
  return call.set_grey("MarkGC_Mix", from, [=](const voxel_row& at, int x) {
    return static_cast<int>(mix * target + (1 - mix) * at.grey[x]);
  });
}

// A number in decimal, octal or hexadecimal form; -1 when none follows.
static long number(char** cursor) {
  if (!*cursor) return -1;
  char* end = nullptr;
  const long value = strtol(*cursor, &end, 0);
  if (end == *cursor) return -1;
  *cursor = end;
  return value;
}

int mod_command_tagtone_markbitgd(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(mask newval depth)");
  call.writes("Norm");
  call.reads("Depth");
  if (call.answered()) return 0;
  const long mask = number(call.cursor()), bits = number(call.cursor()), depth = number(call.cursor());
  if (mask < 0 || mask > 65535 || bits < 0 || bits > 65535 || depth < 0 || depth > 255) return call.illegal();
  return call.voxels_done(call.each_voxel("MarkBitGD", [=](const voxel_row& at, int x) {
    if (at.depth[x] != depth) return false;
    at.grey[x] = static_cast<uint16_t>((at.grey[x] & ~mask) | (bits & mask));
    return true;
  }));
}
