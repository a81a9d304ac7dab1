#include "modules/renderer_common/boundaries.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "core/big_memory.h"
#include "core/waitbar.h"
#include "processing/distance.h"
#include "volume/reshape.h"

namespace {

constexpr int word_bits = 64;

// Which voxels of a block are opaque, and which of them have a neighbour that is not, or the other way round.
class opacity_map {
 public:
  explicit opacity_map(const voxel_block& block)
      : block_(block), words_((block.depth.width + word_bits - 1) / word_bits), bits_(words_ * rows()) {}

  void fill(const opacity_test& test) {
    parallel_slabs(static_cast<int64_t>(rows()), [&](int64_t first, int64_t end, int) {
      std::fill(bits_.data() + first * words_, bits_.data() + end * words_, 0);
      for (int64_t row = first; row < end; ++row)
        test(block_, row * block_.depth.width, &bits_[row * words_]);
    });
  }

  bool empty() const {
    return std::all_of(bits_.data(), bits_.data() + words_ * rows(), [](uint64_t word) { return word == 0; });
  }

  void set_depth(uint8_t value) const {
    parallel_slabs(block_.depth.depth, [&](int64_t first, int64_t end, int) {
      for (int64_t z = first; z < end; ++z) std::ranges::fill(block_.depth.slice(static_cast<int>(z)), value);
    });
  }

  // Depth 0 for what is opaque.
  void mark_opaque() const {
    parallel_slabs(static_cast<int64_t>(rows()), [&](int64_t first, int64_t end, int) {
      for (int64_t row = first; row < end; ++row) {
        const uint64_t* const bits = &bits_[row * words_];
        uint8_t* const depth = block_.depth.data + row * block_.depth.width;
        for (int x = 0; x < block_.depth.width; ++x) {
          if (bits[x / word_bits] >> x % word_bits & 1) depth[x] = 0;
        }
      }
    });
  }

  // Depth 0 on both sides of each boundary.
  void mark_boundaries() const {
    const auto& depth = block_.depth;
    parallel_slabs(depth.depth, [&](int64_t first, int64_t end, int worker) {
      std::vector<uint64_t> some(words_ + 2), all(words_ + 2);
      for (int z = static_cast<int>(first); z < end; ++z) {
        for (int y = 0; y < depth.height; ++y) {
          gather(y, z, some.data() + 1, all.data() + 1);
          mark(depth.row(y, z), some.data() + 1, all.data() + 1);
        }
        waitbarUpdate(worker, 1, 0);
      }
    });
  }

 private:
  size_t rows() const { return static_cast<size_t>(block_.depth.height) * block_.depth.depth; }

  // Is some, are all of the nine voxels at each x of the rows around opaque?
  void gather(int y, int z, uint64_t* some, uint64_t* all) const {
    std::fill_n(some, words_, 0);
    std::fill_n(all, words_, ~uint64_t{0});
    for (int k = std::max(z - 1, 0); k <= std::min(z + 1, block_.depth.depth - 1); ++k) {
      for (int j = std::max(y - 1, 0); j <= std::min(y + 1, block_.depth.height - 1); ++j) {
        const uint64_t* const row = &bits_[(static_cast<size_t>(k) * block_.depth.height + j) * words_];
        for (size_t i = 0; i < words_; ++i) {
          some[i] |= row[i];
          all[i] &= row[i];
        }
      }
    }
    // Beyond the volume nothing is opaque, so that what it cuts off has a boundary there.
    const bool at_face = y == 0 || z == 0 || y == block_.depth.height - 1 || z == block_.depth.depth - 1;
    if (at_face) std::fill_n(all, words_, 0);
    some[-1] = some[words_] = 0;
    all[-1] = all[words_] = 0;
  }

  static void mark(std::span<uint8_t> depth, const uint64_t* some, const uint64_t* all) {
    for (size_t i = 0; i * word_bits < depth.size(); ++i) {
      const auto left = [i](const uint64_t* row) { return row[i] << 1 | row[i - 1] >> (word_bits - 1); };
      const auto right = [i](const uint64_t* row) { return row[i] >> 1 | row[i + 1] << (word_bits - 1); };
      uint64_t mixed = (some[i] | left(some) | right(some)) & ~(all[i] & left(all) & right(all));
      for (; mixed; mixed &= mixed - 1) {
        const size_t x = i * word_bits + std::countr_zero(mixed);
        if (x < depth.size()) depth[x] = 0;
      }
    }
  }

  const voxel_block& block_;
  const size_t words_;  // of a row
  const scratch<uint64_t> bits_;
};

// Calls mark(map) for the blocks of a range. What is opaque may be a matter of the depths, so the map is
// complete before they change.
template <class Mark>
void mark_blocks(const voxel_range& range, const char* title, const opacity_test& test, earlier_marks earlier,
                 Mark&& mark) {
  range.for_each_block([&](const ef_vector& position) {
    voxel_block block = {volume_block<uint16_t>(range.volume, "Norm", position),
                         volume_block<uint8_t>(range.volume, "Class", position),
                         volume_block<uint8_t>(range.volume, "Depth", position), position};
    if (!block.depth) return;
    block.width = block.depth.width;
    block.height = block.depth.height;
    block.slices = block.depth.depth;
    const waitbar progress(title, block.slices);
    opacity_map map(block);
    map.fill(test);
    // Rays that leap over a whole volume would hide it from renderers to which it is opaque.
    if (earlier == RENEW_MARKS) map.set_depth(map.empty() ? 0 : 1);
    mark(map);
  });
  extrafield_changed(volume_getfield_checksize_volume("Depth", range.volume, EF_U8));
}

}  // namespace

void mark_boundaries(const voxel_range& range, const opacity_test& test, earlier_marks earlier) {
  mark_blocks(range, "MakeDist", test, earlier, [](const opacity_map& map) { map.mark_boundaries(); });
}

void mark_opaque(const voxel_range& range, const opacity_test& test, earlier_marks earlier) {
  mark_blocks(range, "MARKDC_FS", test, earlier, [](const opacity_map& map) { map.mark_opaque(); });
}

int make_surface_distances(cmdentry* row, cmd_context* context, char* args, opacity_rule rule) {
  if (curvoxelfield) voxel_allocate_depth(curvoxelfield);
  command_call call(row, context, args, "accel");
  const bool accelerate = call.uint_in(0, 1, "accel=0/1") != 0;
  voxelfield* const volume = call.current_volume();
  renderer* const instance = call.current_renderer();
  if (call.answered()) return 0;
  if (!accelerate) voxel_distances_set(volume, 0, nullptr, nullptr);
  if (accelerate) {
    mark_boundaries(voxel_range(), rule(instance, *volume), RENEW_MARKS);
    voxel_distances_make(volume, nullptr, nullptr);
    voxel_distances_decrement(volume, nullptr, nullptr);
  }
  volume->changed |= VOLUME_CHANGED;
  return call.ok();
}
