// The classes of commands that work from the borders between them.
#pragma once

#include "commands/voxel_call.h"

struct border_sets {
  uint32_t from, to;
};
// Reads ([from [to]]): the input set stands in for the first, all classes for the second.
border_sets read_border_sets(voxel_call* call);
// Takes the first out of the second; 403 when one of them is empty.
void need_border_sets(voxel_call* call, const border_sets& classes);
