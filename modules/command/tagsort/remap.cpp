// Marks by a voxel's own class, depth or grey value.
#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <vector>

#include "commands/voxel_call.h"
#include "language/results.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/grey_buffer.h"

int mod_command_tagsort_markcc(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Class");
  call.synopsis("([-sac] from to)", call.optional);
  call.range_options();
  const class_change change = call.class_map("No valid input/output classes.");
  return call.remark("MarkCC", change, [](const voxel_row&, int) { return true; });
}

// Changes what the renderers make of the classes, not the voxels.
int mod_command_tagsort_markc_map(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(fromset toset)", voxel_call::optional);
  voxelfield* const volume = call.current_volume();
  if (call.answered()) return 0;
  const uint32_t from = call.scratch_set(), to = call.scratch_set();
  if (!args) {
    sets_all(from);
  } else if (parse_getset(call.cursor(), from) != 0) {
    return call.usage();
  }
  if (parse_getset(call.cursor(), to) != 0) sets_copy(from, to);
  if (sets_number(from) == 0 || sets_number(to) == 0) return call.forbid("No valid input/output classes.");
  const class_change change(from, to);
  for (int i = 0; i < 256; ++i) {
    const auto value = static_cast<uint8_t>(i);
    if (change.from().has(value)) volume->classmap[i] = change[value];
  }
  call.changes(volume_getfield_checksize_defpath("Class", EF_U8), volume);
  rc_set_int(context, 0);
  return call.ok();
}

static limits read_limits(voxel_call* call) {
  const uint32_t from = call->uint_in(0, 65535, "min=0..65535");
  const uint32_t to = call->uint_in(0, 65535, "to=0..65535");
  return {from, to};
}

int mod_command_tagsort_markcd(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(min max [fromset [toset]])");
  call.writes("Class");
  call.reads("Depth");
  const limits depths = read_limits(&call);
  const class_change change = call.class_map("No valid input classes.");
  return call.remark("MarkCD", change,
                     [=](const voxel_row& at, int x) { return depths.include(at.depth[x]); });
}

int mod_command_tagsort_markcg(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(min max [fromset [toset]])");
  call.writes("Class");
  call.reads("Norm");
  call.range_options();
  const limits greys = read_limits(&call);
  const class_change change = call.class_map("No valid input classes.");
  return call.remark("MarkCG", change, [=](const voxel_row& at, int x) { return greys.include(at.grey[x]); });
}

int mod_command_tagsort_greytoclass(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.reads("Norm");
  call.writes("Class");
  call.synopsis("(from to tgtfrom tgtto)");
  const int from = static_cast<int>(call.uint_in(0, 65535, "from=0..65535"));
  const int to = static_cast<int>(call.uint_in(0, 65535, "to=0..65535"));
  const int class_from = static_cast<int>(call.uint_in(0, 255, "tgtfrom=0..255"));
  const int class_to = static_cast<int>(call.uint_in(0, 255, "tgtto=0..255"));
  if (call.answered()) return 0;
  if (from > to) return call.illegal();

  std::vector<uint8_t> classes(to - from + 1, static_cast<uint8_t>((class_from + class_to) / 2));
  for (int i = 0; i <= to - from && from < to; ++i) {
    classes[i] = static_cast<uint8_t>(i * (class_to - class_from) / (to - from) + class_from);
  }
  const uint8_t* const table = classes.data();
  const int64_t count = call.each_voxel("GreyToClass", [=](const voxel_row& at, int x) {
    const int grey = at.grey[x];
    if (grey < from || grey > to) return false;
    at.classes[x] = table[grey - from];
    return true;
  });
  if (count == 0) call.unchanged();
  char text[128];
  snprintf(text, sizeof text, "Mapped %" PRId64 " voxels from %d-%d to class %d-%d.", count, from, to,
           class_from, class_to);
  return call.ok(text);
}

int mod_command_tagsort_all(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args);
  call.field<uint8_t>("Class");
  call.synopsis("(to)");
  const uint32_t to = call.uint_in(0, 255, "to=0..255");
  if (call.answered()) return 0;
  voxel_set_classes(curvoxelfield, static_cast<int>(to));
  return call.ok();
}
