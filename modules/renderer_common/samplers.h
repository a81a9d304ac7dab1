// Values between voxel centres.
#pragma once

#include <algorithm>

#include "modules/renderer_common/scene.h"

inline uint32_t between(uint32_t a, uint32_t b, uint32_t fraction) {
  return (a * (65536 - fraction) + b * fraction) >> 16;
}

// Of a field at a position; outside the volume the nearest voxels go on.
template <class T>
uint32_t interpolated(const scene& what, const T* field, const rvox& at) {
  const int32_t places[] = {at.x, at.y, at.z};
  const ptrdiff_t steps[] = {1, what.row, what.slice};
  ptrdiff_t next[3];
  uint32_t fraction[3];
  for (int i = 0; i < 3; ++i) {
    const int32_t place = std::max(places[i] - 0x8000, 0);
    const int index = std::min(place >> 16, what.size[i] - 1);
    fraction[i] = place & 0xffff;
    next[i] = index + 1 < what.size[i] ? steps[i] : 0;
    field += index * steps[i];
  }
  const auto along_x = [&](const T* from) { return between(from[0], from[next[0]], fraction[0]); };
  const auto along_y = [&](const T* from) {
    return between(along_x(from), along_x(from + next[1]), fraction[1]);
  };
  return between(along_y(field), along_y(field + next[2]), fraction[2]);
}
