// Sets of voxels with one bit each, so that a word of the machine works on 64 of them.
//
// Rows are whole words. Bit i % 64 of word i / 64 is the i-th voxel of its row; the bits behind the last
// voxel are 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "core/big_memory.h"
#include "core/export.h"
#include "volume/voxels.h"

class ZT_API_CLASS voxel_mask {
 public:
  voxel_mask(int mask_width, int mask_height, int mask_depth);  // not cleared
  // The voxels whose classes are in a set of volume/sets.h.
  voxel_mask(const voxels<const uint8_t>& classes, uint32_t set);
  // The same voxels with other axes: the slices are those of `source` across the axis. Their rows run along
  // x; of slices across x, along y.
  voxel_mask(const voxel_mask& source, int axis);
  // Takes over the voxels of a mask that was made of one like this across the axis.
  void turn_back(const voxel_mask& turned, int axis);

  uint64_t* row(int y, int z) const { return bits_.data() + (static_cast<size_t>(z) * height + y) * words; }
  bool has(int x, int y, int z) const { return row(y, z)[x / 64] >> x % 64 & 1; }

  int64_t count() const;
  void remove(const voxel_mask& others);

  const int width, height, depth;
  const size_t words;  // of a row

 private:
  scratch<uint64_t> bits_;
};

// A bit for each byte, which is 0 or 1.
inline uint64_t packed_bits(const uint8_t (&bytes)[64]) {
  uint64_t bits = 0;
  for (int i = 0; i < 64; i += 8) {
    uint64_t eight;
    std::memcpy(&eight, &bytes[i], sizeof eight);
    bits |= (eight * 0x0102040810204080) >> 56 << i;
  }
  return bits;
}

ZT_API_CLASS int64_t count_marked(const uint64_t* row, size_t words);

// Finds the voxels whose classes are in a set of volume/sets.h.
class ZT_API_CLASS class_selection {
 public:
  explicit class_selection(uint32_t set);
  void mark(const uint8_t* classes, int width, uint64_t* row) const;

 private:
  uint8_t tables_[2][16] =
      {};  // bit h & 7 of entry l stands for class 16 h + l, in the first table for h < 8
};

// Gives marked voxels the class that a map has for theirs.
class ZT_API_CLASS class_change {
 public:
  // For voxels whose classes are in the set. The map is copied.
  class_change(uint32_t from, const uint8_t* map);
  explicit class_change(uint8_t target) : all_stay_(false), only_target_(target) {}
  void apply(uint8_t* classes, int width, const uint64_t* row) const;
  void apply(const voxels<uint8_t>& classes, const voxel_mask& marked) const;

 private:
  uint8_t map_[256];
  bool all_stay_ = true;
  int only_target_ = -1;  // -1 when there are several
};
