// 3-D medians: each grey value gives way to the median of the cube around it, cut off at the block's borders.
//
// Voxels with the grey value 65535 hold no data and keep it; to their neighbours they count like any other.
// All return the number of voxels filtered. The abort key stops them between two slices.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "volume/voxels.h"

// A cube of 2 x reach + 1 voxels a side. Without a sigma all of them count alike, of two values in the middle
// the larger one is the median. With one they count by their distance, in whole tenths.
struct median_cube {
  int reach;
  double sigma = 0;
};

// Voxels see the new values of those before them, in the order of storage.
ZT_API int64_t median_in_place(const voxels<uint16_t>& grey, const median_cube& cube, const char* title);
// Into the back buffer.
ZT_API int64_t median_into_back(const voxels<const uint16_t>& grey, const voxels<uint8_t>& low,
                                const voxels<uint8_t>& high, const median_cube& cube, const char* title);
