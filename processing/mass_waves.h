// Directions to the mass around voxels, for all places at once: see processing/surface_normals.h.
#pragma once

#include <cstdint>

#include "core/vectors.h"
#include "processing/voxel_mask.h"

class nearby_mass;

// The sums of a nearby_mass for the voxels of `from`, row by row. The volume is cut into waves along x, and
// these into waves along y and z; there each sum over a cube is one product. So it takes the same time for
// any radius, hardly more for many places than for few, and some 100 MB for a volume of 512 x 512 x 256.
//
// Where no more than rounding errors may be left, nearby_mass itself has the last word. Nothing is complete
// when the abort key ended it.
void sum_by_waves(const char* title, const nearby_mass& near, const voxel_mask& from, const voxel_mask& mask,
                  const int64_t* first_of_row, vector3* sums);
