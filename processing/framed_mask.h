// A mask with an empty frame around it, which tells at once which neighbours of a voxel it holds.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <vector>

#include "core/parallel.h"
#include "processing/neighbours.h"
#include "processing/voxel_mask.h"

class framed_mask {
 public:
  explicit framed_mask(const voxel_mask& members)
      : height_(members.height),
        row_bytes_(members.words * 8 + 8),
        bits_(row_bytes_ * (members.height + 2) * (members.depth + 2)) {
    parallel_slabs(members.depth, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < height_; ++y) frame(members.row(y, z), members.words, &bits_[row(y, z)]);
      }
    });
  }

  bool has(const voxel_position& at) const { return bits_[byte(at)] & bit(at); }
  void set(const voxel_position& at) { bits_[byte(at)] |= bit(at); }
  void clear(const voxel_position& at) { bits_[byte(at)] &= static_cast<uint8_t>(~bit(at)); }
  // While other workers do so, too.
  void clear_shared(const voxel_position& at) {
    std::atomic_ref(bits_[byte(at)]).fetch_and(static_cast<uint8_t>(~bit(at)), std::memory_order_relaxed);
  }

  // Bit i: does the mask hold the neighbour all_neighbours[i]?
  uint32_t neighbours(const voxel_position& at) const {
    uint32_t found = 0;
    for (int z = 0; z < 3; ++z) {
      for (int y = 0; y < 3; ++y) {
        uint32_t bits;
        std::memcpy(&bits, &bits_[row(at.y + y - 1, at.z + z - 1) + at.x / 8], sizeof bits);
        found |= of_row[z][y][bits >> at.x % 8 & 7];
      }
    }
    return found;
  }

 private:
  // Which neighbours three voxels of a row are, by its z and y.
  static constexpr auto of_row = [] {
    std::array<std::array<std::array<uint32_t, 8>, 3>, 3> table{};
    for (size_t i = 0; i < all_neighbours.size(); ++i) {
      const voxel_position& step = all_neighbours[i];
      for (int bits = 0; bits < 8; ++bits) {
        if (bits >> (step.x + 1) & 1) table[step.z + 1][step.y + 1][bits] |= uint32_t{1} << i;
      }
    }
    return table;
  }();

  static void frame(const uint64_t* members, size_t words, uint8_t* row) {
    uint64_t before = 0;
    for (size_t i = 0; i <= words; ++i) {
      const uint64_t word = i < words ? members[i] : 0, moved = word << 1 | before;
      std::memcpy(row + 8 * i, &moved, sizeof moved);
      before = word >> 63;
    }
  }

  size_t row(int y, int z) const { return (static_cast<size_t>(z + 1) * (height_ + 2) + y + 1) * row_bytes_; }
  size_t byte(const voxel_position& at) const { return row(at.y, at.z) + (at.x + 1) / 8; }
  static uint8_t bit(const voxel_position& at) { return static_cast<uint8_t>(1 << (at.x + 1) % 8); }

  const int height_;
  const size_t row_bytes_;
  std::vector<uint8_t> bits_;
};
