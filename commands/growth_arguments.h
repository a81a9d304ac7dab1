// The arguments of commands that let classes grow: "size [fromset] [toset] [onlyto]".
#pragma once

#include "commands/voxel_call.h"
#include "processing/class_growth.h"

// False when the call was answered, because something is missing.
ZT_API_CLASS bool read_growth(voxel_call* call, class_growth* how);
// The half axes before them, as "x" or "+x-y".
ZT_API_CLASS uint32_t read_half_axes(voxel_call* call);
