// A coarse look at a volume, so that rays need not read the voxels of its empty parts: a byte says how many
// steps a ray may take from anywhere in a brick of 8 x 8 x 8 voxels without missing anything.
//
// What is derived from the voxels is kept until their fields change.
#pragma once

#include <cstdint>
#include <vector>

#include "core/parallel.h"
#include "view/render_buffer.h"

constexpr int brick_bits = 3;
constexpr int brick_edge = 1 << brick_bits;

// One block of a field, and the stamp of its last change.
template <class T>
struct stamped_block {
  const T* data = nullptr;
  uint32_t version = 0;

  bool operator==(const stamped_block&) const = default;
};

struct block_size {
  int width, height, depth;

  bool operator==(const block_size&) const = default;
  block_size in_bricks() const {
    const auto count = [](int voxels) { return (voxels + brick_edge - 1) >> brick_bits; };
    return {count(width), count(height), count(depth)};
  }
  size_t count() const { return static_cast<size_t>(width) * height * depth; }
};

// Of the voxels in a brick and around it: what lies between voxels has all its sources there.
struct brick_range {
  uint16_t norm_min, norm_max;
  uint8_t class_min, class_max;
};

struct brick_ranges {
  block_size size;  // in bricks
  std::vector<brick_range> all;
};
const brick_ranges& ranges_of(const stamped_block<uint16_t>& norm, const stamped_block<uint8_t>& classes,
                              const block_size& size);

// A value for each brick, found by the position of a ray.
template <class T>
struct brick_table {
  block_size size = {};
  std::vector<T> values;

  explicit operator bool() const { return !values.empty(); }
  const T& at(const rvox& p) const {
    constexpr int bits = 16 + brick_bits;
    return values[(static_cast<size_t>(p.z >> bits) * size.height + (p.y >> bits)) * size.width +
                  (p.x >> bits)];
  }
};
template <class Value>
auto study_bricks(const brick_ranges& ranges, Value&& value) {
  brick_table<decltype(value(ranges.all[0]))> result = {ranges.size, {}};
  result.values.resize(ranges.all.size());
  parallel_slabs(static_cast<int64_t>(ranges.all.size()), [&](int64_t first, int64_t end, int) {
    for (int64_t i = first; i < end; ++i) result.values[i] = value(ranges.all[i]);
  });
  return result;
}

// Around the bricks for which shows(range) is true: how many steps a ray may take without looking.
using leap_table = brick_table<uint8_t>;
void leap_around_zeros(leap_table* table);
template <class Shows>
leap_table leaps_around(const brick_ranges& ranges, Shows&& shows) {
  leap_table result = study_bricks(ranges, [&](const brick_range& part) -> uint8_t { return !shows(part); });
  leap_around_zeros(&result);
  return result;
}

// A "Depth" field in a form that stays in the caches while many rays leap.
struct depth_leaps {
  static constexpr int block_bits = 2, block_edge = 1 << block_bits;

  bool any = false;  // a field of zeros says nothing
  // Of blocks of 4 x 4 x 4 voxels. Empty when a distance passes over a 0, and when offsets in bytes would not
  // fit 32 bits: rays then have to go by each voxel's own.
  block_size size = {};
  std::vector<uint8_t> least;   // the smallest distance
  std::vector<uint64_t> zeros;  // a bit for each voxel that says 0, along x first

  explicit operator bool() const { return !least.empty(); }
};
const depth_leaps& leaps_by_depth(const stamped_block<uint8_t>& depth, const block_size& size);
