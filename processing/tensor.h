// Diffusion tensors: a series of pictures with different diffusion weights becomes a map of what they tell.
#pragma once

#include <string>

#include "core/export.h"
#include "volume/voxelfield.h"

enum tensor_map : int {
  TENSOR_ADC = 0x1000,  // mean diffusivity in millionths
  // These are shares of 65535.
  TENSOR_FA = 0x1001,        // fractional anisotropy
  TENSOR_MAXEV_FA = 0x1002,  // "Norm": the main direction as a code, "Class": the anisotropy, of 255
  TENSOR_CL = 0x1010,        // how linear, planar or spherical the tensor is
  TENSOR_CP = 0x1011,
  TENSOR_CS = 0x1012,
};

// Fits a tensor to each voxel's series along the axis, as far as the source's clip box reaches, and computes
// the blocks of `out` from `from` to `to`, which has the extent 1 along the axis. The weights come from the
// metadata "Image/DTI_BTensor" of each position: b_xx\b_xy\b_xz\b_yy\b_yz\b_zz.
//
// The number of voxels; 0 when there are too few pictures, which is logged.
ZT_API int64_t voxel_grey_collapse_dti(voxelfield* out, const ef_vector* from, const ef_vector* to,
                                       voxelfield* source, int axis, int map);
// Why such a series cannot be used; empty when it can.
ZT_API_CLASS std::string tensor_problem(const voxelfield& source, int axis);
