// How loops see voxels: a pointer and sizes.
#pragma once

#include <cstddef>
#include <span>

#include "volume/voxelfield.h"

// One x-y-z block of a field. False when there is none.
template <class T>
struct voxels {
  T* data = nullptr;
  int width = 0, height = 0, depth = 0;

  explicit operator bool() const { return data; }
  size_t slice_size() const { return static_cast<size_t>(width) * height; }
  size_t size() const { return slice_size() * depth; }
  std::span<T> slice(int z) const { return {data + z * slice_size(), slice_size()}; }
  std::span<T> row(int y, int z) const {
    return {data + z * slice_size() + static_cast<size_t>(y) * width, static_cast<size_t>(width)};
  }
  T& operator()(int x, int y, int z) const {
    return data[z * slice_size() + static_cast<size_t>(y) * width + x];
  }
};

// Calls body(position, plane) for every 3-D block of the volume; position holds the indices of dimensions 3
// to 7.
template <class Body>
void for_each_block(const voxelfield& volume, Body&& body) {
  ef_vector position;
  size_t plane = 0;
  for (;;) {
    body(const_cast<const ef_vector&>(position), plane++);
    int d = 3;
    while (d < 8 && ++position[d] >= volume.size[d]) position[d++] = 0;
    if (d == 8) return;
  }
}
