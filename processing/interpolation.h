// Grey values between the centres of voxels.
#pragma once

#include <algorithm>

#include "core/vectors.h"
#include "volume/voxels.h"

// Voxel i reaches from i to i + 1 along each axis. Towards the faces of the block the values stay as they are
// in its outer voxels; beyond them the result is -1.
inline double interpolated_grey(const voxels<uint16_t>& grey, const vector3& point) {
  struct between {
    int low, high;
    double part;
  };
  const auto inside = [](double at, int size) { return at >= 0 && at < size; };
  if (!inside(point.x, grey.width) || !inside(point.y, grey.height) || !inside(point.z, grey.depth))
    return -1;
  const auto split = [](double at, int size) -> between {
    const double from_centre = std::max(at - 0.5, 0.0);
    const int low = static_cast<int>(from_centre);
    return {low, std::min(low + 1, size - 1), from_centre - low};
  };
  const between x = split(point.x, grey.width), y = split(point.y, grey.height),
                z = split(point.z, grey.depth);
  const auto mixed = [](double part, double low, double high) { return (1 - part) * low + part * high; };
  const auto along_x = [&](int in_y, int in_z) {
    const uint16_t* const row = &grey(0, in_y, in_z);
    return mixed(x.part, row[x.low], row[x.high]);
  };
  const auto along_y = [&](int in_z) { return mixed(y.part, along_x(y.low, in_z), along_x(y.high, in_z)); };
  return mixed(z.part, along_y(z.low), along_y(z.high));
}
