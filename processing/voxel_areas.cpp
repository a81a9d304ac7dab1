// Voxels of the same or of neighbouring rows and slices touch whenever their x differ by one at most. So rows
// are taken together in bundles of 2 x 2, and a run of x where any of the four has a voxel is the smallest
// part of an area.
#include "processing/voxel_areas.h"

#include <array>
#include <vector>

#include "processing/run_links.h"

// The lowest run of ones, which is taken out of the word.
static uint64_t next_run(uint64_t* word) {
  const uint64_t without = *word & (*word + (*word & -*word));
  const uint64_t run = *word ^ without;
  *word = without;
  return run;
}

class voxel_areas::bundles {
 public:
  bundles(const voxel_mask& mask, extent reach)
      : mask_(mask),
        slices_(reach == whole_block ? 2 : 1),
        height_((mask.height + 1) / 2),
        depth_((mask.depth + slices_ - 1) / slices_),
        nothing_(mask.words, 0),
        words_(mask.words * height_ * depth_) {
    links.join(depth_, *this);
  }

  int32_t run_of(int x, int y, int z) const { return run_at(line(y / 2, z / slices_), x); }

  void mark_chosen(voxel_mask* out) const {
    parallel_slabs(depth_, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < height_; ++y) mark_bundle(y, z, out);
      }
    });
  }

  // What run_links asks of its layers.
  int64_t find_runs(int z) const {
    int64_t count = 0;
    for (int y = 0; y < height_; ++y) {
      const auto rows = rows_of(y, z);
      run_word* const words = line(y, z);
      uint64_t previous = 0;
      for (size_t i = 0; i < mask_.words; ++i) {
        const uint64_t any = rows[0][i] | rows[1][i] | rows[2][i] | rows[3][i];
        const uint64_t starts = any & ~(any << 1 | previous >> 63);
        words[i] = {any, starts, 0};
        count += std::popcount(starts);
        previous = any;
      }
    }
    return count;
  }

  void number_runs(int z, int64_t before) {
    for (int y = 0; y < height_; ++y) {
      const auto rows = rows_of(y, z);
      run_word* const words = line(y, z);
      for (size_t i = 0; i < mask_.words; ++i) {
        words[i].before = before;
        for (uint64_t left = words[i].any; left;) {
          const uint64_t run = next_run(&left);
          int voxels = 0;
          for (const uint64_t* const row : rows) voxels += std::popcount(row[i] & run);
          if (run & words[i].starts) {
            links.begin(before++, voxels);
          } else {
            links.extend(before - 1, voxels);
          }
        }
      }
    }
  }

  int64_t join_within(int z) {
    int64_t joined = 0;
    for (int y = 1; y < height_; ++y) {
      const auto above = rows_of(y - 1, z), here = rows_of(y, z);
      joined += join({line(y - 1, z), above[1], above[3]}, {line(y, z), here[0], here[2]});
    }
    return joined;
  }

  int64_t join_before(int z) {
    if (slices_ == 1) return 0;
    const uint64_t* const none = nothing_.data();
    int64_t joined = 0;
    for (int y = 0; y < height_; ++y) {
      const auto here = rows_of(y, z), before = rows_of(y, z - 1);
      joined += join({line(y, z - 1), before[2], before[3]}, {line(y, z), here[0], here[1]});
      if (y > 0)
        joined += join({line(y - 1, z - 1), rows_of(y - 1, z - 1)[3], none}, {line(y, z), here[0], none});
      if (y + 1 < height_) {
        joined += join({line(y + 1, z - 1), rows_of(y + 1, z - 1)[2], none}, {line(y, z), here[1], none});
      }
    }
    return joined;
  }

  run_links links;

 private:
  struct side {  // of a bundle: one or two of its rows
    const run_word* words;
    const uint64_t *first, *second;
  };

  run_word* line(int y, int z) const {
    return words_.data() + (static_cast<size_t>(z) * height_ + y) * mask_.words;
  }

  // Two of the first slice, two of the second. Those that the mask lacks are empty.
  std::array<const uint64_t*, 4> rows_of(int y, int z) const {
    std::array<const uint64_t*, 4> rows;
    for (int i = 0; i < 4; ++i) {
      const int at_y = 2 * y + i % 2, at_z = slices_ * z + i / 2;
      const bool exists = i / 2 < slices_ && at_y < mask_.height && at_z < mask_.depth;
      rows[i] = exists ? mask_.row(at_y, at_z) : nothing_.data();
    }
    return rows;
  }

  // Joins the runs of two bundles where the sides touch.
  int64_t join(const side& a_side, const side& b_side) {
    int64_t joined = 0;
    uint64_t a_previous = 0, b_previous = 0;
    for (size_t i = 0; i < mask_.words; ++i) {
      const uint64_t a = a_side.first[i] | a_side.second[i], b = b_side.first[i] | b_side.second[i];
      const uint64_t a_left = a << 1 | a_previous >> 63, b_left = b << 1 | b_previous >> 63;
      const auto join_at = [&](uint64_t places, int a_step, int b_step) {
        for (; places; places &= places - 1) {
          const int x = static_cast<int>(i) * 64 + std::countr_zero(places);
          joined += links.unite(run_at(a_side.words, x - a_step), run_at(b_side.words, x - b_step));
        }
      };
      // Above each other, but not again while they stay so; then corner to corner, where that is all.
      join_at(a & b & ~(a_left & b_left), 0, 0);
      join_at(a & ~a_left & b_left & ~b, 0, 1);
      join_at(b & ~b_left & a_left & ~a, 1, 0);
      a_previous = a;
      b_previous = b;
    }
    return joined;
  }

  void mark_bundle(int y, int z, voxel_mask* out) const {
    const auto rows = rows_of(y, z);
    const run_word* const words = line(y, z);
    bool marks = false;  // does the run that goes on belong to a chosen area?
    for (size_t i = 0; i < mask_.words; ++i) {
      int64_t next = words[i].before;
      uint64_t found = 0;
      for (uint64_t left = words[i].any; left;) {
        const uint64_t run = next_run(&left);
        if (run & words[i].starts) marks = links.is_chosen(static_cast<int32_t>(next++));
        if (marks) found |= run;
      }
      for (int n = 0; n < 4; ++n) {
        if (rows[n] != nothing_.data()) out->row(2 * y + n % 2, slices_ * z + n / 2)[i] = rows[n][i] & found;
      }
    }
  }

  const voxel_mask& mask_;
  const int slices_;          // of a bundle
  const int height_, depth_;  // in bundles
  const std::vector<uint64_t> nothing_;
  const scratch<run_word> words_;
};

voxel_areas::voxel_areas(const voxel_mask& mask, extent reach)
    : bundles_(std::make_unique<bundles>(mask, reach)) {}
voxel_areas::~voxel_areas() = default;
int64_t voxel_areas::count() const { return bundles_->links.areas(); }
int64_t voxel_areas::choose_up_to(int64_t voxels) { return bundles_->links.choose_up_to(voxels); }
void voxel_areas::choose_at(int x, int y, int z) { bundles_->links.choose(bundles_->run_of(x, y, z)); }
void voxel_areas::mark_chosen(voxel_mask* chosen) const { bundles_->mark_chosen(chosen); }
