// What lies opposite each other around a voxel.
#pragma once

#include <cstdint>
#include <vector>

#include "processing/voxel_block.h"

// The sums of (a - c) (b - c) over a box, for all voxels c of a row: a and b are the grey values of two
// voxels that lie opposite each other around c. Where only one of them exists neither counts.
//
//   opposite_sums sums(block, {5, 5, 5});   // a copy for each worker
//   sums.look_at(row);
//   sums[x] < 0                             // c lies on a slope
class ZT_API_CLASS opposite_sums {
 public:
  opposite_sums(const voxel_block& block, const voxel_position& reach);
  void look_at(const voxel_row& row);
  int64_t operator[](int x) const { return sums_[x]; }

 private:
  void load(const voxel_row& row, std::vector<double>* values);

  const voxel_position reach_;
  const int width_;
  const size_t margin_;                   // zeros around the rows
  std::vector<double> after_, before_;    // two rows
  std::vector<double> products_, total_;  // of all pairs, and the sums across the row
  std::vector<int64_t> sums_;
};
