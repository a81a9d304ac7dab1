// Which patches lie near each voxel of a set: those that touch it, those that touch a neighbour of it in the
// set, and so on for some steps. The voxel itself is none of what lies near it.
//
//   nearby_patches near(block, members, patched, steps);
//   if (near.look_around(rows)) near.each_in_row(y, z, [&](int x, const std::vector<uint32_t>& labels) { ...
//   });
//
// Each patch grows by itself, a row of 128 voxels at a time. What it reaches is kept as runs of voxels, so
// that even many steps need little memory.
#pragma once

#include <algorithm>
#include <vector>

#include "processing/voxel_block.h"
#include "processing/voxel_mask.h"

// A patch is what has the same grey value and the same depth.
inline uint32_t patch_of(const voxel_block& block, const voxel_position& at) {
  return uint32_t{block.depth(at.x, at.y, at.z)} << 16 | block.grey(at.x, at.y, at.z);
}

// Rows of a block: some slices, and the same part of each.
struct row_range {
  int first_slice, end_slice, first_row, end_row;

  int rows() const { return end_row - first_row; }
  int count() const { return (end_slice - first_slice) * rows(); }
};

class nearby_patches {
 public:
  nearby_patches(const voxel_block& block, const voxel_mask& members, const voxel_mask& patched, int steps)
      : block_(block), members_(members), patched_(patched), steps_(steps), across_(128 - 2 * steps) {}

  bool is_member(int x, int y, int z) const { return members_.has(x, y, z); }

  // Finds what lies near the members in these rows. False if that is too much for the memory: then take
  // fewer rows.
  bool look_around(const row_range& rows);

  // Calls body(first, end, labels) for the parts of a row whose members have the same patches near them, if
  // any. The labels ascend.
  template <class Body>
  void each_part(int y, int z, const Body& body) const;

 private:
  struct run {  // of a row in a tile
    uint32_t label;
    uint8_t first, last;
  };
  class tile;

  const voxel_block& block_;
  const voxel_mask &members_, &patched_;
  const int steps_, across_;  // voxels of a tile's rows that are not beyond its edges
  row_range rows_ = {};
  std::vector<std::vector<run>> found_;  // by tile across and row
};

template <class Body>
void nearby_patches::each_part(int y, int z, const Body& body) const {
  const size_t row = static_cast<size_t>(z - rows_.first_slice) * rows_.rows() + y - rows_.first_row;
  std::vector<uint32_t> labels;
  for (int start = 0; start < members_.width; start += across_) {
    std::vector<run> runs = found_[start / across_ * static_cast<size_t>(rows_.count()) + row];
    std::ranges::stable_sort(runs, {}, &run::first);
    std::vector<run> here;  // what reaches x, by label
    auto next = runs.begin();
    for (int x = 0, end; x < across_; x = end) {
      std::erase_if(here, [x](const run& r) { return r.last < x; });
      for (; next != runs.end() && next->first == x; ++next) {
        here.insert(std::ranges::upper_bound(here, next->label, {}, &run::label), *next);
      }
      end = next != runs.end() ? next->first : across_;
      for (const run& r : here) end = std::min(end, r.last + 1);
      if (here.empty()) continue;
      labels.clear();
      for (const run& r : here) labels.push_back(r.label);
      body(start + x, std::min(start + end, members_.width), labels);
    }
  }
}
