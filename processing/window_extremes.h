// The lowest or highest value of a window that slides along a line, for many lines side by side.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "core/export.h"
#include "volume/voxels.h"

class ZT_API_CLASS window_extremes {
 public:
  // The window reaches `size` elements to both sides and ends with the line.
  window_extremes(int size, bool highest) : size_(size), highest_(highest) {}

  // Of lines whose elements lie side by side: element n of line i is first[n * step + i].
  void filter_across(uint16_t* first, size_t step, int length, int lines);
  // Of a line in one piece.
  void filter_along(uint16_t* line, int length);

 private:
  const int size_;
  const bool highest_;
  std::vector<uint16_t> scratch_;
};

// All lines of a block, by the workers. Returns how many voxels it filtered: all, unless the abort key ended
// it.
ZT_API_CLASS int64_t filter_extremes(const char* title, const voxels<uint16_t>& block, int axis,
                                     const window_extremes& window);
