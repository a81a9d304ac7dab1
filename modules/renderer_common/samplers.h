// Values between voxel centres.
#pragma once

#include <algorithm>
#include <functional>

#include "modules/renderer_common/scene.h"

// (a * (65536 - fraction) + b * fraction) / 65536, rounded down.
inline int32_t between(int32_t a, int32_t b, int32_t fraction) {
  return a + static_cast<int32_t>(int64_t{b - a} * fraction >> 16);
}

// A byte as a channel of a colour.
inline uint16_t twice(uint32_t byte) { return static_cast<uint16_t>(byte << 8 | byte); }

// Of a field at a position, or of what read() makes of its elements; outside the volume the nearest voxels go
// on.
template <class T, class Read = std::identity>
uint32_t interpolated(const scene& what, const T* field, const rvox& at, Read&& read = {}) {
  constexpr int32_t half = 0x8000;
  ptrdiff_t next_x = 1, next_y = what.row, next_z = what.slice;
  rvox place = {at.x - half, at.y - half, at.z - half};
  if (!what.has_neighbours(place)) [[unlikely]] {
    const auto clamped = [](int32_t* coordinate, int size, ptrdiff_t* next) {
      *coordinate = std::max(*coordinate, 0);
      if (*coordinate >> 16 < size - 1) return;
      *coordinate = (size - 1) << 16;
      *next = 0;
    };
    clamped(&place.x, what.size[0], &next_x);
    clamped(&place.y, what.size[1], &next_y);
    clamped(&place.z, what.size[2], &next_z);
  }
  const T* const corner = field + what.element(place);
  const auto along_x = [&](const T* from) {
    return between(read(from[0]), read(from[next_x]), place.x & 0xffff);
  };
  const auto along_y = [&](const T* from) {
    return between(along_x(from), along_x(from + next_y), place.y & 0xffff);
  };
  return between(along_y(corner), along_y(corner + next_z), place.z & 0xffff);
}
