// Filters that see a block as lines along one axis.
#pragma once

#include <algorithm>
#include <vector>

#include "core/waitbar.h"
#include "volume/voxels.h"

// Calls kernel(line, length) for each line, an array that it may change, and adds up what it returns. The
// workers share the slices along z; for lines along z those along y.
template <class T, class Kernel>
int64_t count_lines(const char* title, const voxels<T>& block, int axis, const Kernel& kernel) {
  if (axis == 0) {
    const auto slice = [&](int64_t z) {
      int64_t sum = 0;
      for (int y = 0; y < block.height; ++y)
        sum += kernel(block.row(y, static_cast<int>(z)).data(), block.width);
      return sum;
    };
    return count_slices(title, block.depth, slice, at_abort::finish);
  }
  const bool along_y = axis == 1;
  const int length = along_y ? block.height : block.depth;
  const size_t step = along_y ? block.width : block.slice_size();        // along a line
  const size_t next_slice = along_y ? block.slice_size() : block.width;  // to the lines of the next slice
  const auto slice = [&](int64_t i) {
    constexpr int together = 64;  // lines that lie side by side share cache lines
    std::vector<T> lines(static_cast<size_t>(together) * length);
    int64_t sum = 0;
    for (int x = 0; x < block.width; x += together) {
      T* const corner = block.data + i * next_slice + x;
      const int count = std::min(together, block.width - x);
      for (int n = 0; n < length; ++n) {
        for (int line = 0; line < count; ++line) lines[line * length + n] = corner[n * step + line];
      }
      for (int line = 0; line < count; ++line) sum += kernel(&lines[line * length], length);
      for (int n = 0; n < length; ++n) {
        for (int line = 0; line < count; ++line) corner[n * step + line] = lines[line * length + n];
      }
    }
    return sum;
  };
  return count_slices(title, along_y ? block.depth : block.height, slice, at_abort::finish);
}
