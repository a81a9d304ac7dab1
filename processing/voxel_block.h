// 3-D blocks of a volume's standard fields, and the loop over their slices.
//
//   struct limits {
//     uint16_t lowest = 65535, highest = 0;
//     void operator+=(const limits& other) { ... }
//   };
//   const limits found = each_slice("Limits", blocks, limits(), [](const slice_rows& slice, limits& mine) {
//     for (const voxel_row& row : slice) {
//       for (int x = 0; x < row.width(); ++x) mine.lowest = std::min(mine.lowest, row.grey[x]);
//     }
//   });
#pragma once

#include <algorithm>
#include <vector>

#include "core/waitbar.h"
#include "volume/voxels.h"

struct voxel_row;

// One 3-D block of the standard fields. A field that the volume lacks is empty.
struct voxel_block {
  voxels<uint16_t> grey = {};
  voxels<uint8_t> classes = {}, depth = {};
  ef_vector position = ef_vector_null;    // in the dimensions from the fourth on
  int width = 0, height = 0, slices = 0;  // those of all its fields

  inline voxel_row row(int y, int z) const;
};

// A row of one; null for a field that is empty.
struct voxel_row {
  uint16_t* grey;
  uint8_t* classes;
  uint8_t* depth;
  int y, z;
  const voxel_block* block;

  int width() const { return block->width; }
};

inline voxel_row voxel_block::row(int y, int z) const {
  const size_t at = (static_cast<size_t>(z) * height + y) * width;
  return {grey ? grey.data + at : nullptr,
          classes ? classes.data + at : nullptr,
          depth ? depth.data + at : nullptr,
          y,
          z,
          this};
}

// The block of three fields at a position; those that are null or lack it stay empty.
ZT_API_CLASS voxel_block block_at(const extrafield* grey, const extrafield* classes, const extrafield* depth,
                                  const ef_vector& position);
// The blocks of a volume's own fields in a range of positions, the one at `from` in any case.
ZT_API_CLASS std::vector<voxel_block> blocks_of(voxelfield* volume, const ef_vector& from,
                                                const ef_vector& to);

// Rows of a slice: all of them, or some when there are fewer slices than workers.
struct slice_rows {
  const voxel_block& block;
  int z, first, last;  // rows; the last one is left out

  struct iterator {
    const slice_rows& slice;
    int y;
    voxel_row operator*() const { return slice.block.row(y, slice.z); }
    iterator& operator++() { return ++y, *this; }
    bool operator!=(const iterator& other) const { return y != other.y; }
  };
  iterator begin() const { return {*this, first}; }
  iterator end() const { return {*this, last}; }
};

// Calls body(slice, mine) for all slices of all blocks, on the workers and with a progress bar. Each worker
// has a copy of the state, which starts empty, and of the body; `+=` adds the states up. Who comes to which
// slice differs from run to run. The abort key stops the loop between two slices,
// unless the work would be worth nothing without the rest.
template <class State, class Body>
State each_slice(const char* title, const std::vector<voxel_block>& blocks, const State& empty,
                 const Body& body, at_abort rule = at_abort::stop) {
  State sum = empty;
  if (blocks.empty()) return sum;
  const int slices = blocks[0].slices, height = blocks[0].height;
  const int64_t all = static_cast<int64_t>(blocks.size()) * slices;
  const int workers = std::max(worker_count(), 1);
  const int parts = workers > 1 && all < int64_t{2} * workers ? std::min(workers, height) : 1;  // of a slice
  struct alignas(64) part_sum {
    State state;
  };
  std::vector<part_sum> sums(workers, part_sum{empty});
  const waitbar progress(title, all * parts);
  parallel_bands(all * parts, 1, [&](int64_t first, int64_t last, int worker) {
    for (int64_t i = first; i < last && !(rule == at_abort::stop && operation_aborted()); ++i) {
      const int64_t slice = i / parts, part = i % parts;
      Body mine = body;  // what others may write to would have to be read again for every voxel
      mine(slice_rows{blocks[slice / slices], static_cast<int>(slice % slices),
                      static_cast<int>(part * height / parts), static_cast<int>((part + 1) * height / parts)},
           sums[worker].state);
      waitbarUpdate(worker, 1, 0);
    }
  });
  for (part_sum& each : sums) sum += each.state;
  return sum;
}
