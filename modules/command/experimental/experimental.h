// Takes tubes and slices apart: forks of vessels, pieces by what they touch.
#pragma once

#include "commands/voxel_call.h"
#include "language/module.h"

ZT_MODULE(command, experimental);

// The classes of the branches that FINDFORK3 left behind, by the class that they had.
ZT_API uint8_t cuts[256];

ZT_API int mod_command_experimental_filltofork2(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_experimental_filltofork3(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_experimental_lowcomp(cmdentry* row, cmd_context* context, char* args);
