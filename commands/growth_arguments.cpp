#include "commands/growth_arguments.h"

#include "commands/object_references.h"

bool read_growth(voxel_call* call, class_growth* how) {
  call->synopsis("size [fromset] [toset] [onlyto]");
  if (!call->rest()) call->usage();
  how->size = static_cast<int>(call->uint_in(1, 1000, "size=1..1000"));
  how->from = call->class_set("fromset", SET_INPUT);
  how->to = call->class_set("toset", SET_OUTPUT);
  if (call->answered()) return false;
  how->blocked = call->scratch_set();
  if (parse_getset(call->cursor(), how->blocked) == 0) sets_invert(how->blocked);
  sets_or(how->blocked, SET_PROTECTED, how->blocked);
  if (sets_number(how->from) == 0 || sets_number(how->to) == 0) call->forbid("No valid input classes.");
  return !call->answered();
}

uint32_t read_half_axes(voxel_call* call) {
  call->synopsis("(axismask size [fromset] [toset] [onlyto])");
  uint32_t half_axes = 0;
  call->read("mask=axisset", parse_getaxisset, &half_axes, 0);
  return half_axes;
}
