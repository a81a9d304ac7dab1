// A voxel touches no other class when all in the cube around it are equal. So it is enough to compare each
// voxel with its successors along x, y and z, and to join the answers, 64 at a time.
#include "processing/class_borders.h"

#include <algorithm>
#include <vector>

#include "core/parallel.h"

// Bit x: are a[x] and b[x] equal? The bits from `width` on are set.
static void compare(const uint8_t* a, const uint8_t* b, int width, size_t words, uint64_t* equal) {
  for (size_t i = 0; i < words; ++i) {
    const int first = static_cast<int>(i) * 64, count = std::clamp(width - first, 0, 64);
    uint8_t bytes[64];
    if (count == 64) {
      for (int x = 0; x < 64; ++x) bytes[x] = a[first + x] == b[first + x];
    } else {
      for (int x = 0; x < 64; ++x) bytes[x] = x >= count || a[first + x] == b[first + x];
    }
    equal[i] = packed_bits(bytes);
  }
}

namespace {

// The rows of a slice: which voxels are like all eight around them in the slice?
class slice_borders {
 public:
  slice_borders(const voxels<const uint8_t>& classes, size_t words)
      : classes_(classes), words_(words), along_(words * classes.height), across_(words * classes.height) {}

  void find(int z, voxel_mask* even) {
    const int width = classes_.width, height = classes_.height;
    for (int y = 0; y < height; ++y) {
      const uint8_t* const row = classes_.row(y, z).data();
      uint64_t* const along = &along_[y * words_];
      compare(row, row + 1, width - 1, words_, along);
      uint64_t before = 1;  // as if there were an equal voxel before the first
      for (size_t i = 0; i < words_; ++i) {
        const uint64_t next = along[i];
        along[i] = next & (next << 1 | before);
        before = next >> 63;
      }
      if (y + 1 < height) compare(row, row + width, width, words_, &across_[y * words_]);
    }
    for (int y = 0; y < height; ++y) {
      uint64_t* const out = even->row(y, z);
      std::copy_n(&along_[y * words_], words_, out);
      if (y > 0) join(out, y - 1, y - 1);
      if (y + 1 < height) join(out, y + 1, y);
    }
  }

 private:
  void join(uint64_t* out, int row, int seam) const {
    for (size_t i = 0; i < words_; ++i) out[i] &= along_[row * words_ + i] & across_[seam * words_ + i];
  }

  const voxels<const uint8_t> classes_;
  const size_t words_;
  std::vector<uint64_t> along_, across_;
};

}  // namespace

void mark_class_borders(const voxels<const uint8_t>& classes, voxel_mask* borders) {
  const int width = classes.width, height = classes.height, depth = classes.depth;
  const size_t words = borders->words;
  voxel_mask even(width, height, depth);
  parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
    slice_borders slice(classes, words);
    for (int z = static_cast<int>(first); z < last; ++z) slice.find(z, &even);
  });
  parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
    std::vector<uint64_t> equal(words);
    for (int z = static_cast<int>(first); z < last; ++z) {
      for (int y = 0; y < height; ++y) {
        uint64_t* const out = borders->row(y, z);
        std::copy_n(even.row(y, z), words, out);
        for (const int other : {z - 1, z + 1}) {
          if (other < 0 || other >= depth) continue;
          compare(classes.row(y, z).data(), classes.row(y, other).data(), width, words, equal.data());
          for (size_t i = 0; i < words; ++i) out[i] &= equal[i] & even.row(y, other)[i];
        }
        for (size_t i = 0; i < words; ++i) out[i] = ~out[i];
        if (width % 64) out[words - 1] &= (uint64_t{1} << width % 64) - 1;
      }
    }
  });
}
