// Sets of voxels with one bit each, so that a word of the machine works on 64 of them.
//
// Rows are whole words. Bit i % 64 of word i / 64 is the i-th voxel of its row; the bits behind the last
// voxel are 0.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

#include "core/big_memory.h"
#include "core/export.h"
#include "volume/voxels.h"

// Classes, as they are in a set of volume/sets.h when this is made. Whatever becomes of the set later, this
// stays.
class ZT_API_CLASS class_selection {
 public:
  class_selection(uint32_t set);  // NOLINT: wherever one is wanted, the set will do
  static class_selection all();
  static class_selection only(uint8_t value);
  bool has(uint8_t value) const { return tables_[value / 128][value & 15] >> (value >> 4 & 7) & 1; }
  // Sets the bits of a row where the class is selected, and clears the others.
  void mark(const uint8_t* classes, int width, uint64_t* row) const;

 private:
  uint8_t tables_[2][16] =
      {};  // bit h & 7 of entry l stands for class 16 h + l, in the first table for h < 8
};

class ZT_API_CLASS voxel_mask {
 public:
  voxel_mask(int mask_width, int mask_height, int mask_depth);  // not cleared
  voxel_mask(const voxels<const uint8_t>& classes, const class_selection& selected);
  // The same voxels with other axes: the slices are those of `source` across the axis. Their rows run along
  // x; of slices across x, along y.
  voxel_mask(const voxel_mask& source, int axis);
  // Takes over the voxels of a mask that was made of one like this across the axis.
  void turn_back(const voxel_mask& turned, int axis);

  uint64_t* row(int y, int z) const { return bits_.data() + (static_cast<size_t>(z) * height + y) * words; }
  bool has(int x, int y, int z) const { return row(y, z)[x / 64] >> x % 64 & 1; }

  int64_t count() const;
  // Calls body(position) for the voxels of the mask, by z, y and x.
  template <class Body>
  void each(const Body& body) const;
  template <class Body>
  void each_in_row(int y, int z, const Body& body) const;  // body(x)
  // The first and the last voxel of a row, if it has any: x is -1 otherwise.
  std::pair<int, int> ends_of_row(int y, int z) const;
  void clear();
  void add(const voxel_position& at) { row(at.y, at.z)[at.x / 64] |= uint64_t{1} << at.x % 64; }
  void remove(const voxel_position& at) { row(at.y, at.z)[at.x / 64] &= ~(uint64_t{1} << at.x % 64); }
  void remove(const voxel_mask& others);
  void keep(const voxel_mask& others);  // only what is in both

  const int width, height, depth;
  const size_t words;  // of a row

 private:
  scratch<uint64_t> bits_;
};

template <class Body>
void voxel_mask::each_in_row(int y, int z, const Body& body) const {
  for (size_t i = 0; i < words; ++i) {
    for (uint64_t left = row(y, z)[i]; left; left &= left - 1) {
      body(static_cast<int>(i) * 64 + std::countr_zero(left));
    }
  }
}

inline std::pair<int, int> voxel_mask::ends_of_row(int y, int z) const {
  const uint64_t* const bits = row(y, z);
  size_t first = 0, last = words;
  while (first < words && !bits[first]) ++first;
  if (first == words) return {-1, -1};
  while (!bits[last - 1]) --last;
  return {static_cast<int>(first) * 64 + std::countr_zero(bits[first]),
          static_cast<int>(last) * 64 - 1 - std::countl_zero(bits[last - 1])};
}

template <class Body>
void voxel_mask::each(const Body& body) const {
  for (int z = 0; z < depth; ++z) {
    for (int y = 0; y < height; ++y) {
      each_in_row(y, z, [&](int x) { body(voxel_position{x, y, z}); });
    }
  }
}

// Word i of a row in which the voxels from `first` to `last` are set.
inline uint64_t row_word(int i, int first, int last) {
  if (last < first || last < i * 64 || first >= i * 64 + 64) return 0;
  const uint64_t from = first > i * 64 ? ~uint64_t{0} << first % 64 : ~uint64_t{0};
  return last < i * 64 + 63 ? from & ~uint64_t{0} >> (63 - last % 64) : from;
}

// A bit for each byte, which is 0 or 1, of up to 64.
template <size_t Size>
uint64_t packed_bits(const uint8_t (&bytes)[Size]) {
  uint64_t bits = 0;
  for (size_t i = 0; i < Size; i += 8) {
    uint64_t eight;
    std::memcpy(&eight, &bytes[i], sizeof eight);
    bits |= (eight * 0x0102040810204080) >> 56 << i;
  }
  return bits;
}

ZT_API_CLASS int64_t count_marked(const uint64_t* row, size_t words);

// Where marked voxels go: each class that is selected has a target. What the command makes of its class
// arguments, for instance; see voxel_call::class_map().
class ZT_API_CLASS class_change {
 public:
  // The classes of one set, in order, go to those of another, in order; when these run out, to the last one.
  class_change(uint32_t from, uint32_t to);
  class_change(uint32_t from, const uint8_t (&map)[256]);
  explicit class_change(uint8_t target);  // all go there

  const class_selection& from() const { return from_; }
  uint8_t operator[](uint8_t value) const { return map_[value]; }  // itself, if it is not selected

  // Changes the marked voxels, whose classes are selected ones.
  void apply(uint8_t* classes, int width, const uint64_t* row) const;
  void apply(const voxels<uint8_t>& classes, const voxel_mask& marked) const;
  void apply(const voxels<uint8_t>& classes, const voxel_mask& marked, int z) const;  // one slice

 private:
  void set_map(const uint8_t (&map)[256]);

  class_selection from_;
  uint8_t map_[256];
  bool all_stay_ = true;
  int only_target_ = -1;  // -1 when there are several
};
