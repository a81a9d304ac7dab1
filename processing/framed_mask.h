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
    for (size_t i = 0; i < all_neighbours.size(); ++i)
      steps_[i] = place(all_neighbours[i]) - place({0, 0, 0});
    parallel_slabs(members.depth, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < height_; ++y) frame(members.row(y, z), members.words, &bits_[row(y, z)]);
      }
    });
  }

  // Marks the members that this does not hold any more.
  void mark_missing(const voxel_mask& members, voxel_mask* missing) const {
    parallel_slabs(members.depth, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < height_; ++y) {
          for (size_t i = 0; i < members.words; ++i) {
            uint64_t word;
            std::memcpy(&word, &bits_[row(y, z) + 8 * i], sizeof word);
            const uint64_t next = bits_[row(y, z) + 8 * i + 8];
            missing->row(y, z)[i] = members.row(y, z)[i] & ~(word >> 1 | next << 63);
          }
        }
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
  uint32_t neighbours(const voxel_position& at) const { return neighbours(place(at)); }

  // ---- Voxels by number, for long lists and fills: the way to a neighbour is the same everywhere ----

  size_t place(const voxel_position& at) const { return row(at.y, at.z) * 8 + at.x + 1; }
  size_t next_to(size_t place, int neighbour) const { return place + steps_[neighbour]; }
  voxel_position position(size_t place) const {
    const size_t number = place / 8 / row_bytes_;
    return {static_cast<int>(place - number * row_bytes_ * 8) - 1,
            static_cast<int>(number % (height_ + 2)) - 1, static_cast<int>(number / (height_ + 2)) - 1};
  }

  bool has(size_t place) const { return bits_[place / 8] >> place % 8 & 1; }
  void set(size_t place) { bits_[place / 8] |= static_cast<uint8_t>(1 << place % 8); }
  void clear(size_t place) { bits_[place / 8] &= static_cast<uint8_t>(~(1 << place % 8)); }

  uint32_t neighbours(size_t place) const {
    uint32_t found = 0;
    each_row_around(place, [&](size_t byte, int shift, int z, int y) {
      uint32_t bits;
      std::memcpy(&bits, &bits_[byte], sizeof bits);
      found |= of_row[z][y][bits >> shift & 7];
    });
    return found;
  }
  // Adds a voxel and its neighbours, as far as another mask of the same size holds them.
  void add_around(size_t place, const framed_mask& others) {
    each_row_around(place, [&](size_t byte, int shift, int, int) {
      uint32_t bits, more;
      std::memcpy(&bits, &bits_[byte], sizeof bits);
      std::memcpy(&more, &others.bits_[byte], sizeof more);
      bits |= more & uint32_t{7} << shift;
      std::memcpy(&bits_[byte], &bits, sizeof bits);
    });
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

  // Calls body(byte, shift, z, y) for the nine rows around a voxel: where the first of their three voxels is.
  template <class Body>
  void each_row_around(size_t place, const Body& body) const {
    const size_t first = place - 1 - (height_ + 3) * row_bytes_ * 8;
    for (int z = 0; z < 3; ++z) {
      for (int y = 0; y < 3; ++y) {
        body(first / 8 + (static_cast<size_t>(z) * (height_ + 2) + y) * row_bytes_, first % 8, z, y);
      }
    }
  }

  size_t row(int y, int z) const { return (static_cast<size_t>(z + 1) * (height_ + 2) + y + 1) * row_bytes_; }
  size_t byte(const voxel_position& at) const { return row(at.y, at.z) + (at.x + 1) / 8; }
  static uint8_t bit(const voxel_position& at) { return static_cast<uint8_t>(1 << (at.x + 1) % 8); }

  const int height_;
  const size_t row_bytes_;
  std::array<size_t, 26> steps_;  // from a voxel's place to those of its neighbours; backwards they wrap
  std::vector<uint8_t> bits_;
};
