// Slices across any axis, seen as pictures: u runs along the first of the other two axes, v along the second.
//
//   for (int i = 0; i < slices_across(block, axis); ++i) {
//     const auto slice = slice_across(block, axis, i);
//     for (int v = 0; v < slice.height; ++v) {
//       for (int u = 0; u < slice.width; ++u) ... slice(u, v) ... voxel_in_slice(axis, i, u, v) ...
#pragma once

#include "volume/voxels.h"

template <class T>
struct voxel_slice {
  T* data;
  int width, height;
  size_t u_step, v_step;  // elements

  T& operator()(int u, int v) const { return data[u * u_step + v * v_step]; }
};

template <class T>
int slices_across(const voxels<T>& block, int axis) {
  return axis == 0 ? block.width : axis == 1 ? block.height : block.depth;
}

template <class T>
voxel_slice<T> slice_across(const voxels<T>& block, int axis, int number) {
  const size_t row = block.width, slice = block.slice_size();
  if (axis == 0) return {block.data + number, block.height, block.depth, row, slice};
  if (axis == 1) return {block.data + number * row, block.width, block.depth, 1, slice};
  return {block.data + number * slice, block.width, block.height, 1, row};
}

constexpr voxel_position voxel_in_slice(int axis, int number, int u, int v) {
  return axis == 0   ? voxel_position{number, u, v}
         : axis == 1 ? voxel_position{u, number, v}
                     : voxel_position{u, v, number};
}
