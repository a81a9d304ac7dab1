// Growth by a ball. Its rows along x differ only in their length: for each length the whole mask is widened
// once and taken over at all places where the ball has such a row.
#include <cmath>
#include <vector>

#include "core/waitbar.h"
#include "processing/mask_growth.h"

namespace {

struct offset {
  int y, z;
};

// The rows of the ball that reach just so far from its centre.
std::vector<offset> rows_of_ball(int squared_distance, int reach) {
  const int radius = static_cast<int>(std::sqrt(squared_distance));
  std::vector<offset> rows;
  for (int z = -radius; z <= radius; ++z) {
    for (int y = -radius; y <= radius; ++y) {
      const int left = squared_distance - y * y - z * z;
      if (left >= reach * reach && left < (reach + 1) * (reach + 1)) rows.push_back({y, z});
    }
  }
  return rows;
}

// By one voxel to both sides.
void widen_row(uint64_t* row, size_t words, int width) {
  uint64_t before = 0;
  for (size_t i = 0; i < words; ++i) {
    const uint64_t here = row[i], next = i + 1 < words ? row[i + 1] : 0;
    row[i] = here | here << 1 | here >> 1 | before >> 63 | next << 63;
    before = here;
  }
  row[words - 1] &= row_word(static_cast<int>(words) - 1, 0, width - 1);
}

}  // namespace

bool grow_mask_around(const char* title, voxel_mask* mask, int squared_distance) {
  const int radius = static_cast<int>(std::sqrt(squared_distance));
  const int height = mask->height, depth = mask->depth;
  const waitbar progress(title, radius + 1);
  voxel_mask wide(*mask, 2);
  for (int reach = 0; reach <= radius; ++reach) {
    if (reach > 0) {
      parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
        for (int z = static_cast<int>(first); z < last; ++z) {
          for (int y = 0; y < height; ++y) widen_row(wide.row(y, z), wide.words, wide.width);
        }
      });
    }
    const std::vector<offset> rows = rows_of_ball(squared_distance, reach);
    parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (const offset& by : rows) {
          if (z + by.z < 0 || z + by.z >= depth || std::abs(by.y) >= height) continue;
          uint64_t* const to = mask->row(std::max(-by.y, 0), z);
          const uint64_t* const from = wide.row(std::max(by.y, 0), z + by.z);
          const size_t words = wide.words * (height - std::abs(by.y));
          for (size_t i = 0; i < words; ++i) to[i] |= from[i];
        }
      }
    });
    waitbarUpdate(0, 1, 0);
    if (operation_aborted()) return false;
  }
  return true;
}
