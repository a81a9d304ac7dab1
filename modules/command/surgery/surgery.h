// Finds and measures structures: regions and what they touch, centres, lengths, projections, tubes.
#pragma once

#include "commands/voxel_call.h"
#include "language/module.h"

ZT_MODULE(command, surgery);

// listings.cpp
command_function mod_command_surgery_find_neighbours, mod_command_surgery_find_dg_neighbours,
    mod_command_surgery_find_dg_adjpatches;
// regions.cpp
command_function mod_command_surgery_find_cog, mod_command_surgery_findg_cog,
    mod_command_surgery_find_moments, mod_command_surgery_find_closest;
// lengths.cpp
command_function mod_command_surgery_curvelen;
// projection.cpp
command_function mod_command_surgery_project_to_field;
// tubes.cpp
command_function mod_command_tagsort_markcg_line;
