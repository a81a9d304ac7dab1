// Shapes without dents, in voxels: each row of a block has one run of voxels inside, if any.
//
//   convex_shape lens;                         // flat behind, round in front
//   lens.limit({{0, 0, 1}, 50}, 0, 10);        // planes: 0 to 10 voxels above z = 50
//   lens.round({{0.1, 0, 0}, 20});             // the squares of all these add up to 1 at most
//   lens.round({{0, 0.1, 0}, 30});
//   lens.mark_inside(members, &found);
#pragma once

#include <utility>
#include <vector>

#include "core/vectors.h"
#include "processing/voxel_mask.h"

class ZT_API_CLASS convex_shape {
 public:
  convex_shape() { bands_.reserve(4); }  // there may be millions of small ones

  // Inside is where the value of the plane lies between the limits; both belong to the shape.
  void limit(const flat_plane& along, double from, double to) { bands_.push_back({along, from, to}); }
  void round(const flat_plane& along) { squares_.push_back(along); }

  bool contains(const voxel_position& at) const;
  // The first and the last voxel of a row that lie inside. When none does, the last comes before the first.
  std::pair<int, int> part_of_row(int y, int z, int width) const;

  // Finds those of some voxels that lie inside, or all others of them.
  void mark_inside(const voxel_mask& members, voxel_mask* found) const { mark(members, true, found); }
  void mark_outside(const voxel_mask& members, voxel_mask* found) const { mark(members, false, found); }

 private:
  struct band {
    flat_plane along;
    double from, to;
  };
  void mark(const voxel_mask& members, bool inside, voxel_mask* found) const;

  std::vector<band> bands_;
  std::vector<flat_plane> squares_;
};
