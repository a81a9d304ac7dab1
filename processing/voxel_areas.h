// The connected areas of a mask: voxels that touch, even at a corner only, lie in the same one.
//
//   voxel_areas areas(mask);
//   areas.choose_up_to(100);     // the small ones
//   areas.mark_chosen(&small);
#pragma once

#include <cstdint>
#include <memory>

#include "processing/voxel_mask.h"

class ZT_API_CLASS voxel_areas {
 public:
  enum extent { whole_block, single_slices };  // do slices touch each other?
  // The mask stays as it is for as long as its areas are used.
  explicit voxel_areas(const voxel_mask& mask, extent reach = whole_block);
  ~voxel_areas();

  int64_t count() const;
  // Chooses the areas of at most so many voxels, and returns how many these are.
  int64_t choose_up_to(int64_t voxels);
  // Chooses the area of a voxel of the mask.
  void choose_at(int x, int y, int z);
  // The voxels of all areas that were chosen.
  void mark_chosen(voxel_mask* chosen) const;

 private:
  class bundles;
  const std::unique_ptr<bundles> bundles_;
};
