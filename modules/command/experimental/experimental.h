// Takes tubes and slices apart: forks of vessels, pieces by what they touch.
#pragma once

#include "commands/voxel_call.h"
#include "language/module.h"

ZT_MODULE(command, experimental);

// forks.cpp
command_function mod_command_experimental_filltofork2, mod_command_experimental_filltofork3;
// pieces.cpp
command_function mod_command_experimental_lowcomp;
