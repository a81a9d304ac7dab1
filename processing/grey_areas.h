// Areas whose grey values change gradually.
#pragma once

#include "processing/voxel_mask.h"

// From a voxel of a mask over all that steps between neighbours lead to, corner neighbours included, as long
// as both are in the mask and their grey values differ by at most the tolerance.
ZT_API_CLASS void mark_gradual_area(const voxel_mask& members, const voxels<const uint16_t>& grey,
                                    int tolerance, const voxel_position& seed, voxel_mask* found);
