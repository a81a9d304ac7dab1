// How curved a surface is: the widest angle between the normal of a voxel and those around it.
#pragma once

#include <cstdint>

#include "processing/voxel_mask.h"

// Puts the angle, 0 to 180 degrees, into `spread` for the voxels of a surface, whose normals are codes of
// polartab. It looks at surface voxels up to `reach` away along each axis. Returns how many have got theirs:
// the abort key ends the work.
ZT_API_CLASS int64_t measure_normal_spread(const voxel_mask& surface, const voxels<const uint16_t>& normals,
                                           int reach, const voxels<uint8_t>& spread);
