#include "processing/window_extremes.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <random>

#include "core/big_memory.h"

static std::vector<uint16_t> plain(const voxels<uint16_t>& block, int axis, int size, bool highest) {
  const int lengths[] = {block.width, block.height, block.depth};
  const size_t steps[] = {1, static_cast<size_t>(block.width), block.slice_size()};
  std::vector<uint16_t> result(block.size());
  for (size_t i = 0; i < result.size(); ++i) {
    const int at = static_cast<int>(i / steps[axis] % lengths[axis]);
    uint16_t best = block.data[i];
    for (int k = std::max(at - size, 0); k <= std::min(at + size, lengths[axis] - 1); ++k) {
      const uint16_t value = block.data[i + k * steps[axis] - at * steps[axis]];
      best = highest ? std::max(best, value) : std::min(best, value);
    }
    result[i] = best;
  }
  return result;
}

TEST_CASE("windows find their extremes along each axis") {
  const int shapes[][3] = {
      {1, 1, 1}, {70, 9, 5}, {33, 1, 40}, {544, 260, 2}, {64, 16, 150}};  // some beyond a cache
  std::minstd_rand random(1);
  for (const auto& shape : shapes) {
    const int width = shape[0], height = shape[1], depth = shape[2];
    const scratch<uint16_t> data(static_cast<size_t>(width) * height * depth);
    const voxels<uint16_t> block = {data.data(), width, height, depth};
    for (int axis = 0; axis < 3; ++axis) {
      for (const int size : {1, 5, 100}) {
        for (const bool highest : {false, true}) {
          CAPTURE(width);
          CAPTURE(axis);
          CAPTURE(size);
          std::generate_n(block.data, block.size(), [&] { return static_cast<uint16_t>(random()); });
          const std::vector<uint16_t> wanted = plain(block, axis, size, highest);
          CHECK(filter_extremes("Test", block, axis, window_extremes(size, highest)) ==
                static_cast<int64_t>(block.size()));
          CHECK(std::equal(wanted.begin(), wanted.end(), block.data));
        }
      }
    }
  }
}
