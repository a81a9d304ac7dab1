// The 4-byte records in which 3D32 files keep voxels: "Depth", "Class", "Norm" with its low byte first.
#pragma once

#include <cstddef>
#include <cstdint>

struct voxel_pointers {
  uint8_t* depth;
  uint8_t* classes;
  uint16_t* norm;
};

void split_records(const uint32_t* records, size_t count, const voxel_pointers& voxels);
void join_records(const voxel_pointers& voxels, size_t count, uint32_t* records);
