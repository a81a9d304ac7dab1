// Masks that grow along an axis, or all around.
#pragma once

#include "processing/voxel_mask.h"

enum growth_ways : uint32_t { GROW_UP = 1, GROW_DOWN = 2 };  // towards increasing positions, and back

// Adds all voxels that are at most `size` steps away from one of the mask, whatever lies between, but for
// blocked ones (null: there are none). Shows its progress under the title.
//
// Returns how many it added. For growth both ways a voxel counts twice when it is `size` steps above one
// voxel of the mask, its nearest below, and at most as many below another: both reach it.
ZT_API_CLASS int64_t grow_mask(const char* title, voxel_mask* mask, const voxel_mask* blocked, int axis,
                               int size, uint32_t ways);

// The same for one slice, along x or y.
ZT_API_CLASS int64_t grow_slice(voxel_mask* mask, const voxel_mask* blocked, int z, int axis, int size,
                                uint32_t ways);

// Adds all voxels whose distance to one of the mask, in voxels, has at most this square. False when the abort
// key ended it; then the mask is useless.
ZT_API_CLASS bool grow_mask_around(const char* title, voxel_mask* mask, int squared_distance);
