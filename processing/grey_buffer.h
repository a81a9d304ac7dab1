// The back buffer: a second grey value of each voxel, its high byte in "Depth", its low byte in "Class". And
// the boxes around voxels that are marked in these fields.
//
// `from` and `to` choose 3-D blocks by their positions in dimensions 3 and up; the block at `from` is always
// among them. All return 0 when a field is missing.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "volume/voxelfield.h"

// These return the number of voxels whose grey value is another one now, and mark the fields that changed.
ZT_API int64_t voxel_copy_back_to_grey(voxelfield* volume, const ef_vector* from, const ef_vector* to);
ZT_API int64_t voxel_xchg_grey_and_back(voxelfield* volume, const ef_vector* from, const ef_vector* to);
// The grey value becomes factor x back value + (1 - factor) x grey value, cut to a whole number.
ZT_API int64_t voxel_mix_back_to_grey(voxelfield* volume, const ef_vector* from, const ef_vector* to,
                                      double factor);
// Of all blocks, as the others work on all of them; `deformed` as seen through the deformation stack.
enum class seen { as_is, deformed };
ZT_API_CLASS void voxel_copy_grey_to_back(voxelfield* volume, seen how = seen::as_is);
// Before a filter fills the back buffer of the first block: so the others keep their values when it is taken.
ZT_API void voxel_fill_back_behind_first_block(voxelfield* volume);

ZT_API void voxel_set_classes(voxelfield* volume, int value);  // of the first block

// Counts the voxels whose class is in one of the sets, at all times of a series, and shrinks the box that
// the caller gives, both corners included, to them; -1 without classes. When there are none, the corners come
// back exchanged.
ZT_API int64_t voxel_find_classcube(voxelfield* volume, uint32_t mask, int lo[3], int hi[3],
                                    int show_progress);
// The box around all voxels with dmin <= "Depth" <= dmax; 99999999 and 0 when there are none.
ZT_API void voxel_find_inner_cube_d(voxelfield* volume, int* xmin, int* xmax, int* ymin, int* ymax, int* zmin,
                                    int* zmax, int dmin, int dmax);
