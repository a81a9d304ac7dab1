// Directions towards what lies near a voxel, and the codes that "Norm" holds when it stores normals.
//
//   const nearby_mass near(sigma, radius);
//   near.each_direction(border, y, z, object, [&](int x, const vector3& direction) {
//     grey(x, y, z) = normal_code(direction, shortest);
//   });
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
// cost as much as single ones, and the voxels of a row look around together. May be shared by workers.
class ZT_API_CLASS nearby_mass {
 public:
  nearby_mass(double sigma, int radius);
  vector3 direction_from(const voxel_position& at, const voxel_mask& mask) const;
  // Calls body(x, direction) for the voxels of `from` in a row.
  template <class Body>
  void each_direction(const voxel_mask& from, int y, int z, const voxel_mask& mask, const Body& body) const {
    std::vector<seen_mass> places;
    from.each_in_row(y, z, [&](int x) { places.push_back({x}); });
    look_around(y, z, mask, &places);
    for (const seen_mass& each : places) body(each.x_position, direction(each));
  }

 private:
  struct seen_mass {
    int x_position;
    int64_t x = 0, y = 0, z = 0;
  };
  void look_around(int y, int z, const voxel_mask& mask, std::vector<seen_mass>* places) const;
  vector3 direction(const seen_mass& sum) const {
    return {static_cast<double>(sum.x) * unit_, static_cast<double>(sum.y) * unit_,
            static_cast<double>(sum.z) * unit_};
  }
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
