// How loops see voxels: a pointer and sizes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <type_traits>

#include "volume/elements.h"
#include "volume/field_access.h"
#include "volume/voxelfield.h"

struct voxel_position {
  int32_t x, y, z;

  bool operator==(const voxel_position&) const = default;
};

// One x-y-z block of a field. False when there is none.
template <class T>
struct voxels {
  T* data = nullptr;
  int width = 0, height = 0, depth = 0;

  explicit operator bool() const { return data; }
  operator voxels<const T>() const requires(!std::is_const_v<T>) { return {data, width, height, depth}; }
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

template <class T>
bool contains(const voxels<T>& block, const voxel_position& p) {
  return p.x >= 0 && p.x < block.width && p.y >= 0 && p.y < block.height && p.z >= 0 && p.z < block.depth;
}

// The first block of a field that fits a volume.
template <class T>
voxels<T> first_block(const extrafield& field) {
  return {field.plane<T>(), field.size[0], field.size[1], field.size[2]};
}

// The block of a volume's field at the position's higher dimensions: volume_block<uint8_t>(volume, "Class").
template <class T>
voxels<T> volume_block(voxelfield* volume, const char* name, const ef_vector& position = ef_vector_null) {
  void* const data = volume_getfield_dataptr_checksize_volume_at(name, volume, element_type_of<T>, &position);
  if (!data) return {};
  return {static_cast<T*>(data), volume->size[0], volume->size[1], volume->size[2]};
}

// What a command works on: one volume, and 3-D blocks of it by the positions of its higher dimensions.
//
//   voxel_range range;                       // all of the current volume
//   while (const char option = call.option("sac")) range.choose(option);
//   call.need(range);                        // 504
//   range.for_each_block([&](const ef_vector& position) { ... volume_block<uint8_t>(range.volume, ...
struct voxel_range {
  ef_vector from, to;
  voxelfield* volume = nullptr;

  voxel_range() { voxelfield_range_setup(3, &from, &to, &volume); }

  // -s: the selected point, -c: the clip box, -a: all. False for any other option.
  bool choose(char option) {
    const int mode = option == 's' ? 1 : option == 'c' ? 2 : option == 'a' ? 3 : 0;
    if (mode) voxelfield_range_setup(mode, &from, &to, &volume);
    return mode;
  }

  int64_t blocks() const {
    int64_t count = 1;
    for (int i = 3; i < 8; ++i) count *= std::max(to[i] - from[i], 1);
    return count;
  }

  // The block at `from` is always among them.
  template <class Body>
  void for_each_block(Body&& body) const {
    ef_vector position = from;
    do body(const_cast<const ef_vector&>(position));
    while (ef_vector_next(&position, 3, from, to));
  }
};

// Calls body(position, plane) for every 3-D block of the volume; position holds the indices of dimensions 3
// to 7.
template <class Body>
void for_each_block(const voxelfield& volume, Body&& body) {
  ef_vector position;
  size_t plane = 0;
  do body(const_cast<const ef_vector&>(position), plane++);
  while (ef_vector_next(&position, 3, ef_vector_null, volume.size));
}
