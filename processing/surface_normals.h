// Directions towards what lies near a voxel, and the codes that "Norm" holds when it stores normals.
//
//   const nearby_mass near(sigma, radius);
//   const mass_directions towards(title, near, border, object);
//   towards.each(y, z, [&](int x, const vector3& direction) {
//     grey(x, y, z) = normal_code(direction, shortest);
//   });
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "core/big_memory.h"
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

  // From some voxels of a row to those of a mask.
  std::vector<vector3> directions_from(const std::vector<int>& places, int y, int z,
                                       const voxel_mask& mask) const;

  int radius() const { return radius_; }  // beyond it nothing counts
  // What a voxel so far away counts, as a part of the heaviest: a multiple of the unit. None of the numbers
  // is negative.
  static constexpr double unit = 0x1p-40;
  double weight(int x, int y, int z) const;
  double heaviest() const { return heaviest_; }

 private:
  struct sums {
    int64_t weight = 0, way = 0;  // along x
  };
  // Up to each place of a row that lies so far away along y and z.
  const sums* row(int dy, int dz) const;

  int radius_;
  double heaviest_;
  std::vector<sums> rows_;
};

// The directions from all voxels of one mask to those of another. Neither may change meanwhile.
//
//   const mass_directions towards(title, near, border, object);
//   towards.each(y, z, [&](int x, const vector3& direction) { ... });  // for the border's voxels in a row
//
// They are found row by row, or all at once where that is less work. The abort key may end that early, so ask
// for it before each().
class ZT_API_CLASS mass_directions {
 public:
  mass_directions(const char* title, const nearby_mass& near, const voxel_mask& from, const voxel_mask& mask);

  template <class Body>
  void each(int y, int z, const Body& body) const {
    std::vector<int> places;
    from_.each_in_row(y, z, [&](int x) { places.push_back(x); });
    if (places.empty()) return;
    std::vector<vector3> found;
    if (!sums_) found = near_.directions_from(places, y, z, mask_);
    const vector3* const sums =
        sums_ ? sums_->data() + first_of_row_[static_cast<size_t>(z) * from_.height + y] : found.data();
    for (size_t i = 0; i < places.size(); ++i) body(places[i], sums[i]);
  }

 private:
  const nearby_mass& near_;
  const voxel_mask &from_, &mask_;
  std::optional<scratch<vector3>> sums_;  // of all voxels, if they were found at once
  std::vector<int64_t> first_of_row_;
};

constexpr int direction_codes = 65160;  // from here on a code is no direction

// The code of a direction, or, if it is shorter than `shortest`, a code between 65441 and 65491 that falls
// with its length.
ZT_API_CLASS uint16_t normal_code(const vector3& direction, double shortest = 0);

// Makes the surface of class 2 in class 0: voxels of class 0 that touch the object get the target class, the
// depth 0 and a normal that points into the object, all others class 1. Returns how many have normals.
ZT_API_CLASS int64_t voxel_create_normals(const voxel_block& block, uint8_t target, double sigma, int radius,
                                          double shortest);
