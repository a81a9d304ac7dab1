// A volume reduced along one axis by simple statistics, differences or ratios; and one made smaller in space.
#pragma once

#include <span>

#include "core/export.h"
#include "volume/voxelfield.h"

// How much remains along the axis: of the clip box there.
enum class collapse_extent { one, all_but_one, as_given, slabs };

// What a mode asks for, in the order of a command, and which argument of voxel_grey_collapse it is.
struct collapse_argument {
  enum kind { none, position, count, number };  // inside the clip box, up to its extent, any
  const char* name = nullptr;
  kind what = none;
  char argument = 0;  // 'a', 'b', '1' or '2'
};

struct collapse_mode {
  int number;
  const char* word;
  collapse_extent extent;
  collapse_argument arguments[3];
};
ZT_API_CLASS std::span<const collapse_mode> collapse_modes();
ZT_API_CLASS int collapsed_extent(const collapse_mode& mode, const voxelfield& source, int axis, int p2);

// Computes the blocks of `out` from `from` to `to`, which has that extent along the axis and the source's
// other sizes, and gives it the source's placement and metadata. The number of voxels; 0 where there are no
// grey values.
ZT_API int64_t voxel_grey_collapse(voxelfield* out, const ef_vector* from, const ef_vector* to,
                                   voxelfield* source, int axis, int mode, int a, int b, int p1, int p2,
                                   int progress);

// Each voxel becomes the MAX, MIN, AVG, SUM or DYN (modes 1 to 5) of fx x fy x fz voxels; at the far edges of
// those that there are.
ZT_API int64_t voxel_grey_subsample(voxelfield* out, voxelfield* source, int fx, int fy, int fz, int mode);
