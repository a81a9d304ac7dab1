// Commands that write "Depth": marks for what shall be drawn, distance maps, or values to see.
#pragma once

#include "commands/voxel_call.h"
#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, tagreach);

// masks.cpp
command_function mod_command_tagreach_markdg, mod_command_tagreach_markdc, mod_command_tagreach_markdc_vis,
    mod_command_tagreach_markdd, mod_command_tagreach_markd_all, mod_command_tagreach_makedist;
// values.cpp
command_function mod_command_tagreach_markdc_copy, mod_command_tagreach_markdg_curve,
    mod_command_tagreach_classtodepth, mod_command_tagsort_markdg_grad;
