// Directions towards what lies near a voxel, and the codes that "Norm" holds when it stores normals.
//
//   const nearby_mass object(sigma, radius);
//   grey(x, y, z) = normal_code(object.direction_from({x, y, z}, mask), shortest);
#pragma once

#include <cstdint>
#include <vector>

#include "core/vectors.h"
#include "processing/voxel_block.h"
#include "processing/voxel_mask.h"

// Sums up the ways from a voxel to those of a mask in the cube around it. Each counts exp(-d^2 / 2 sigma^2) /
// d for the distance d.
//
// The sums are made of whole numbers, so that what should cancel out does, in whatever order. Runs of voxels
// cost as much as single ones. May be shared by workers.
class ZT_API_CLASS nearby_mass {
 public:
  nearby_mass(double sigma, int radius);
  vector3 direction_from(const voxel_position& at, const voxel_mask& mask) const;

 private:
  struct sums {
    int64_t weight = 0, way = 0;  // along x
  };
  // Up to each place of a row that lies so far away along y and z.
  const sums* row(int dy, int dz) const;

  int radius_;
  double unit_ = 0;  // what 1 stands for in the sums
  std::vector<sums> rows_;
};

constexpr int direction_codes = 65160;  // from here on a code is no direction

// The code of a direction, or, if it is shorter than `shortest`, a code between 65441 and 65491 that falls
// with its length.
ZT_API_CLASS uint16_t normal_code(const vector3& direction, double shortest = 0);

// Makes the surface of class 2 in class 0: voxels of class 0 that touch the object get the target class, the
// depth 0 and a normal that points into the object, all others class 1. Returns how many have normals.
ZT_API_CLASS int64_t voxel_create_normals(const voxel_block& block, uint8_t target, double sigma, int radius,
                                          double shortest);
