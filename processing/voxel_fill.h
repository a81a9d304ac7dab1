// Fills that spread from voxel to voxel, layer by layer.
//
//   voxel_fill fill(width, height, depth);
//   fill.start(seed);
//   while (fill.spread([&](size_t from, size_t to) {    // indices in the block
//     if (classes[to] != old) return false;             // may the fill go there?
//     classes[to] = now;                                // then see to it that it does so once
//     return true;
//   })) {
//   }
//
// Neighbours are asked in the order of processing/neighbours.h. The abort key ends the fill.
#pragma once

#include <algorithm>
#include <vector>

#include "core/waitbar.h"
#include "processing/neighbours.h"
#include "volume/voxels.h"

class voxel_fill {
 public:
  // To all 26 neighbours, or to the 8 in the same slice across an axis.
  explicit voxel_fill(int width, int height, int depth, int slices_across = -1)
      : width_(width), height_(height), depth_(depth) {
    const auto add = [&](const voxel_position& by) {
      steps_.push_back({by.x, by.y, by.z, (ptrdiff_t{by.z} * height + by.y) * width + by.x});
    };
    if (slices_across < 0) {
      std::ranges::for_each(all_neighbours, add);
    } else {
      std::ranges::for_each(neighbours_in_slice(slices_across), add);
    }
  }

  void start(const voxel_position& at) { layer_.push_back(at); }
  int64_t size() const { return static_cast<int64_t>(layer_.size()); }  // of the last layer

  // Asks take(from, to) for all neighbours of the last layer's voxels; those that it takes are the next
  // layer. False when there are none.
  template <class Take>
  bool spread(const Take& take) {
    next_.clear();
    for (const voxel_position& at : layer_) {
      if (operation_aborted()) break;
      const size_t from = (static_cast<size_t>(at.z) * height_ + at.y) * width_ + at.x;
      const bool inside = is_inside(at.x, width_) && is_inside(at.y, height_) && is_inside(at.z, depth_);
      for (const step& s : steps_) {
        const voxel_position to = {at.x + s.x, at.y + s.y, at.z + s.z};
        const bool exists =
            inside || (is_within(to.x, width_) && is_within(to.y, height_) && is_within(to.z, depth_));
        if (exists && take(from, from + s.offset)) next_.push_back(to);
      }
    }
    layer_.swap(next_);
    return !layer_.empty();
  }

 private:
  struct step {
    int x, y, z;
    ptrdiff_t offset;
  };

  static bool is_within(int at, int size) { return at >= 0 && at < size; }
  static bool is_inside(int at, int size) { return at > 0 && at < size - 1; }

  const int width_, height_, depth_;
  std::vector<step> steps_;
  std::vector<voxel_position> layer_, next_;
};
