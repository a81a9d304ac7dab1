// Distance maps: how far a ray may leap at each voxel.
//
// "Depth" 0 marks a voxel that must be sampled; d promises that none lies closer than d steps along any axis.
// The map is built from the marks, block by block; a value of 255 means that far or further.
#pragma once

#include "core/export.h"
#include "volume/voxelfield.h"

struct renderer;

// `from` and `to` choose 3-D blocks by their positions in dimensions 3 and up; null means all. They return
// the field that changed, or null when the volume has none.
ZT_API extrafield* voxel_distances_make(voxelfield* volume, const ef_vector* from, const ef_vector* to);
ZT_API extrafield* voxel_distances_set(voxelfield* volume, int value, const ef_vector* from,
                                       const ef_vector* to);
ZT_API extrafield* voxel_norm_set(voxelfield* volume, int value, const ef_vector* from, const ef_vector* to);
ZT_API extrafield* voxel_distances_decrement(voxelfield* volume, const ef_vector* from, const ef_vector* to);
ZT_API extrafield* voxel_distances_normalize(voxelfield* volume, int value, const ef_vector* from,
                                             const ef_vector* to);

// The map of one block in place: every 0 is a seed.
ZT_API void make_distance_map(uint8_t* depth, int width, int height, int slices);
