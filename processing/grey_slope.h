// How the grey values rise at a voxel.
#pragma once

#include "core/vectors.h"
#include "processing/voxel_block.h"

// The differences between the neighbours on both sides along x, y and z: twice the gradient inside the block.
// Where a neighbour does not exist the voxel itself stands in for it.
inline vector3 grey_slope(const voxel_row& row, int x) {
  const voxel_block& block = *row.block;
  const uint16_t* const at = row.grey + x;
  const auto along = [=](int position, int size, size_t step) -> double {
    return at[position + 1 < size ? step : 0] - *(position > 0 ? at - step : at);
  };
  return {along(x, block.width, 1), along(row.y, block.height, block.width),
          along(row.z, block.slices, static_cast<size_t>(block.width) * block.height)};
}
