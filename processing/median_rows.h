// Medians of the neighbourhoods of voxels, a row at a time. Inside the median filters only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace median_rows {

enum rule {
  MIDDLE,    // the value in the middle; of two the larger one
  WEIGHTED,  // the value at which half of the weight is reached, drawn towards the one before it
};

// Neighbours outside the row do not count. They are faster when they are sorted by weight.
struct neighbour {
  const uint16_t* row;
  int dx;  // the voxel at x sees row[x + dx]
  uint16_t weight;
};
void select(std::span<const neighbour> neighbours, rule how, int width, uint16_t* medians);

// The same for single voxels.
class single_voxels {
 public:
  single_voxels(std::span<const neighbour> neighbours, rule how, int width);
  uint16_t select(int x);

 private:
  const std::span<const neighbour> neighbours_;
  const rule how_;
  const int width_;
  std::vector<int32_t> values_, weights_;  // what the latest voxel saw
};

// The 27 neighbours of voxels inside a block, the fast way.
class cubes {
 public:
  static constexpr int shortest = 64;          // rows of fewer voxels do not fill a vector
  using nine_rows = const uint16_t* const[9];  // those around, the voxels' own in the middle

  explicit cubes(int width);
  void medians(const nine_rows& rows, uint16_t* medians);
  // What is known of a median before that of the voxel to the left is: it is the left one's, brought between
  // these two. For the first voxel it is the lowest.
  void bounds(const nine_rows& rows, uint16_t* lowest, uint16_t* highest);

 private:
  static constexpr size_t vector = 32;  // voxels
  uint16_t* rank(int i);

  const int width_;
  const size_t stride_;
  std::vector<uint16_t> ranks_;
};

// Splits values into the two bytes of the back buffer; it gets 65535 where that is the grey value. Returns
// the number of all others.
size_t write_back(const uint16_t* medians, std::span<const uint16_t> grey, uint8_t* low, uint8_t* high);

}  // namespace median_rows
