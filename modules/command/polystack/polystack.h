// Commands on whole volumes: making, choosing and ending them, their sizes, and how several become one.
#pragma once

#include "language/command.h"
#include "language/module.h"

struct voxelfield;

ZT_MODULE(command, polystack);

// volumes.cpp
command_function vol_add, vol_del, vol_set, vol_cut, vol_pad, vol_resample, vol_swap,
    vol_unmosaic;
void show_all_voxels(voxelfield* volume);  // new volumes hide theirs
// groups.cpp
command_function vol_join, vol_group;
// series.cpp
command_function vol_collapse, vol_subsample, vol_dti, vol_glm;
