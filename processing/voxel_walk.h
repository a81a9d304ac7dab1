// Straight lines of voxels.
#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>
#include <cstdlib>

#include "volume/voxels.h"

// Calls body(voxel) for the voxels on the line from a to b, both included. It takes steps of half a voxel to
// a whole one along the longest axis, at most `most_steps` places with the first one. Everything between two
// voxels inside a block lies inside, too.
template <class Body>
void for_each_voxel_between(const voxel_position& a, const voxel_position& b, Body&& body,
                            int64_t most_steps = INT64_MAX) {
  constexpr int64_t one = 65536;
  const int64_t dx = int64_t{b.x} - a.x, dy = int64_t{b.y} - a.y, dz = int64_t{b.z} - a.z;
  const int64_t longest = std::max({std::abs(dx), std::abs(dy), std::abs(dz)});
  int64_t steps = one;  // each of which goes so many 65536ths of the way
  for (int64_t reach = longest; reach != 0 && reach <= one / 2; reach *= 2) steps /= 2;
  if (longest == 0) steps = 0;
  const int64_t scale = steps ? one / steps : 0;
  voxel_position last = {INT_MIN, 0, 0};
  for (int64_t i = 0; i <= std::min(steps, most_steps - 1); ++i) {
    const auto at = [&](int from, int64_t way) {
      return static_cast<int32_t>(from + ((i * scale * way) >> 16));
    };
    const voxel_position voxel = {at(a.x, dx), at(a.y, dy), at(a.z, dz)};
    if (!(voxel == last)) body(voxel);
    last = voxel;
  }
}
