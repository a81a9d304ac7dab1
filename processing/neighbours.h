// The neighbours of a voxel, in the one order in which everything visits them: what is found first, and ties,
// depend on it.
#pragma once

#include <array>

#include "volume/voxels.h"

// The six across faces first, then the others by x, y and z.
constexpr std::array<voxel_position, 26> all_neighbours = [] {
  std::array<voxel_position, 26> table{{{-1, 0, 0}, {0, -1, 0}, {0, 0, -1}, {0, 0, 1}, {0, 1, 0}, {1, 0, 0}}};
  size_t count = 6;
  for (int x = -1; x <= 1; ++x) {
    for (int y = -1; y <= 1; ++y) {
      for (int z = -1; z <= 1; ++z) {
        if (x * x + y * y + z * z > 1) table[count++] = {x, y, z};
      }
    }
  }
  return table;
}();

// The eight in the slice across an axis, by x, y and z.
constexpr std::array<voxel_position, 8> neighbours_in_slice(int axis) {
  std::array<voxel_position, 8> table{};
  size_t count = 0;
  for (int u = -1; u <= 1; ++u) {
    for (int v = -1; v <= 1; ++v) {
      if (u == 0 && v == 0) continue;
      table[count++] = axis == 0   ? voxel_position{0, u, v}
                       : axis == 1 ? voxel_position{u, 0, v}
                                   : voxel_position{u, v, 0};
    }
  }
  return table;
}

// Calls body(position, number in the table) for the neighbours that lie inside a block.
template <class T, size_t Size, class Body>
void each_neighbour(const voxels<T>& block, const std::array<voxel_position, Size>& table,
                    const voxel_position& at, Body&& body) {
  const auto inner = [](int i, int size) { return i > 0 && i < size - 1; };
  const bool all_exist = inner(at.x, block.width) && inner(at.y, block.height) && inner(at.z, block.depth);
  for (size_t i = 0; i < Size; ++i) {
    const voxel_position next = {at.x + table[i].x, at.y + table[i].y, at.z + table[i].z};
    if (all_exist || contains(block, next)) body(next, i);
  }
}
