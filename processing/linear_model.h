// A linear model of each voxel's series, such as the answer to a stimulus: least squares against the columns
// of a design.
#pragma once

#include "core/export.h"
#include "volume/voxelfield.h"

enum linear_map : int {
  LINEAR_T = 1,            // t value of a coefficient
  LINEAR_COEFFICIENT = 2,  //
  LINEAR_ERROR = 4,        // its standard error
  LINEAR_RESIDUAL = 8,     // root of the sum of squares that the model leaves
};

// Computes the blocks of `out` from `from` to `to`, which has the extent 1 along the axis. One dimension of
// the design is as long as the source's clip box there; another one, which is shorter, tells its columns. The
// numbers are in the source's unit. Grey values stand for hundredths, and end where 16 bits do; but when those
// of the source have a scale, all maps except t get one that holds their largest number.
//
// The number of voxels, 0 without "Norm", -1 when the design does not fit or has no such column.
ZT_API int64_t voxel_grey_collapse_glm(voxelfield* out, const ef_vector* from, const ef_vector* to,
                                       voxelfield* source, int axis, const extrafield* design, int column,
                                       int map);
