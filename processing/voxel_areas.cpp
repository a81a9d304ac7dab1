// Voxels of the same or of neighbouring rows and slices touch whenever their x differ by one at most. So rows
// are taken together in bundles of 2 x 2, and a run of x where any of the four has a voxel is the smallest
// part of an area. Workers join the runs of their own slabs; what touches across the seams is joined at the
// end.
#include "processing/voxel_areas.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <climits>
#include <optional>
#include <stdexcept>
#include <vector>

#include "core/parallel.h"

namespace {

constexpr int32_t is_chosen = INT32_MIN;

// 64 neighbouring x of a bundle.
struct bundle_word {
  uint64_t any;     // where one of the rows has a voxel
  uint64_t starts;  // where a run begins
  int64_t before;   // the number of runs that begin before this word
};

// The lowest run of ones, which is taken out of the word.
uint64_t next_run(uint64_t* word) {
  const uint64_t without = *word & (*word + (*word & -*word));
  const uint64_t run = *word ^ without;
  *word = without;
  return run;
}

}  // namespace

class voxel_areas::joined_runs {
 public:
  joined_runs(const voxel_mask& mask, extent reach)
      : mask_(mask),
        slices_(reach == whole_block ? 2 : 1),
        height_((mask.height + 1) / 2),
        depth_((mask.depth + slices_ - 1) / slices_),
        nothing_(mask.words, 0),
        words_(mask.words * height_ * depth_) {
    std::vector<int64_t> runs(depth_ + 1, 0);  // before each layer of bundles
    parallel_slabs(depth_, [&](int64_t first, int64_t last, int) {
      for (int64_t z = first; z < last; ++z) runs[z + 1] = find_runs(static_cast<int>(z));
    });
    for (int z = 0; z < depth_; ++z) runs[z + 1] += runs[z];
    run_count_ = runs[depth_];
    if (run_count_ > INT32_MAX) throw std::length_error("Too many areas.");
    storage_.emplace(run_count_);
    links_ = storage_->data();

    std::atomic<int64_t> joined{0};
    std::vector<int> seams(max_workers, 0);
    parallel_slabs(depth_, [&](int64_t first, int64_t last, int worker) {
      int64_t mine = 0;
      for (int z = static_cast<int>(first); z < last; ++z) {
        measure_runs(z, runs[z]);
        mine += join_lines(z);
        if (z > first) mine += join_slices(z);
      }
      for (int64_t run = runs[first]; run < runs[last]; ++run) {
        if (links_[run] >= 0) links_[run] = root(links_[run]);
      }
      joined += mine;
      seams[worker] = static_cast<int>(first);
    });
    for (const int z : seams) {
      if (z > 0) joined += join_slices(z);
    }
    count_ = run_count_ - joined;
  }

  int64_t count() const { return count_; }

  int64_t choose_up_to(int64_t voxels) {
    const auto most = static_cast<int32_t>(std::min<int64_t>(voxels, INT32_MAX - 1));
    std::atomic<int64_t> found{0};
    parallel_slabs(run_count_, [&](int64_t first, int64_t last, int) {
      int64_t mine = 0;
      for (int64_t run = first; run < last; ++run) {
        if (links_[run] >= 0 || links_[run] < -most) continue;
        links_[run] = is_chosen;
        ++mine;
      }
      found += mine;
    });
    return found;
  }

  void choose_at(int x, int y, int z) { links_[root(run_at(line(y / 2, z / slices_), x))] = is_chosen; }

  void mark_chosen(voxel_mask* out) const {
    parallel_slabs(depth_, [&](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        for (int y = 0; y < height_; ++y) mark_bundle(y, z, out);
      }
    });
  }

 private:
  bundle_word* line(int y, int z) const {
    return words_.data() + (static_cast<size_t>(z) * height_ + y) * mask_.words;
  }
  // A row of a bundle; empty where the mask has none.
  const uint64_t* row(int y, int dy, int z, int dz) const {
    const int at_y = 2 * y + dy, at_z = slices_ * z + dz;
    return dz < slices_ && at_y < mask_.height && at_z < mask_.depth ? mask_.row(at_y, at_z)
                                                                     : nothing_.data();
  }

  int64_t find_runs(int z) const {
    int64_t count = 0;
    for (int y = 0; y < height_; ++y) {
      const uint64_t* const rows[] = {row(y, 0, z, 0), row(y, 1, z, 0), row(y, 0, z, 1), row(y, 1, z, 1)};
      bundle_word* const words = line(y, z);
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

  // Numbers the runs of a layer and makes each an area of its own.
  void measure_runs(int z, int64_t before) {
    for (int y = 0; y < height_; ++y) {
      const uint64_t* const rows[] = {row(y, 0, z, 0), row(y, 1, z, 0), row(y, 0, z, 1), row(y, 1, z, 1)};
      bundle_word* const words = line(y, z);
      for (size_t i = 0; i < mask_.words; ++i) {
        words[i].before = before;
        for (uint64_t left = words[i].any; left;) {
          const uint64_t run = next_run(&left);
          if (run & words[i].starts) links_[before++] = 0;
          for (const uint64_t* const each : rows) links_[before - 1] -= std::popcount(each[i] & run);
        }
      }
    }
  }

  int64_t join_lines(int z) {
    int64_t joined = 0;
    for (int y = 1; y < height_; ++y) {
      joined +=
          join(y - 1, z, row(y - 1, 1, z, 0), row(y - 1, 1, z, 1), y, z, row(y, 0, z, 0), row(y, 0, z, 1));
    }
    return joined;
  }

  // With the layer before.
  int64_t join_slices(int z) {
    if (slices_ == 1) return 0;
    const int b = z - 1;
    int64_t joined = 0;
    for (int y = 0; y < height_; ++y) {
      joined += join(y, b, row(y, 0, b, 1), row(y, 1, b, 1), y, z, row(y, 0, z, 0), row(y, 1, z, 0));
      const uint64_t* const none = nothing_.data();
      if (y > 0) joined += join(y - 1, b, row(y - 1, 1, b, 1), none, y, z, row(y, 0, z, 0), none);
      if (y + 1 < height_) joined += join(y + 1, b, row(y + 1, 0, b, 1), none, y, z, row(y, 1, z, 0), none);
    }
    return joined;
  }

  // Joins the runs of two bundles where rows of theirs touch, of each bundle one or two.
  int64_t join(int ay, int az, const uint64_t* a1, const uint64_t* a2, int by, int bz, const uint64_t* b1,
               const uint64_t* b2) {
    const bundle_word *const a_line = line(ay, az), *const b_line = line(by, bz);
    int64_t joined = 0;
    uint64_t a_previous = 0, b_previous = 0;
    for (size_t i = 0; i < mask_.words; ++i) {
      const uint64_t a = a1[i] | a2[i], b = b1[i] | b2[i];
      const uint64_t a_left = a << 1 | a_previous >> 63, b_left = b << 1 | b_previous >> 63;
      const int x = static_cast<int>(i) * 64;
      // Above each other, but not again while they stay so; then corner to corner, where that is all.
      for (uint64_t at = a & b & ~(a_left & b_left); at; at &= at - 1) {
        const int here = x + std::countr_zero(at);
        joined += unite(run_at(a_line, here), run_at(b_line, here));
      }
      for (uint64_t at = a & ~a_left & b_left & ~b; at; at &= at - 1) {
        const int here = x + std::countr_zero(at);
        joined += unite(run_at(a_line, here), run_at(b_line, here - 1));
      }
      for (uint64_t at = b & ~b_left & a_left & ~a; at; at &= at - 1) {
        const int here = x + std::countr_zero(at);
        joined += unite(run_at(a_line, here - 1), run_at(b_line, here));
      }
      a_previous = a;
      b_previous = b;
    }
    return joined;
  }

  static int32_t run_at(const bundle_word* words, int x) {
    const bundle_word& word = words[x / 64];
    return static_cast<int32_t>(word.before + std::popcount(word.starts & ((uint64_t{2} << x % 64) - 1)) - 1);
  }

  int32_t root(int32_t run) const {
    while (links_[run] >= 0) run = links_[run];
    return run;
  }

  // True when they were two areas.
  bool unite(int32_t a, int32_t b) {
    a = root(a);
    b = root(b);
    if (a == b) return false;
    if (a > b) std::swap(a, b);
    links_[a] = static_cast<int32_t>(std::max<int64_t>(int64_t{links_[a]} + links_[b], -INT32_MAX));
    links_[b] = a;
    return true;
  }

  void mark_bundle(int y, int z, voxel_mask* out) const {
    const bundle_word* const words = line(y, z);
    bool marks = false;  // does the run that goes on belong to a chosen area?
    for (size_t i = 0; i < mask_.words; ++i) {
      int64_t next = words[i].before;
      uint64_t found = 0;
      for (uint64_t left = words[i].any; left;) {
        const uint64_t run = next_run(&left);
        if (run & words[i].starts) marks = links_[root(static_cast<int32_t>(next++))] == is_chosen;
        if (marks) found |= run;
      }
      for (int dz = 0; dz < slices_ && slices_ * z + dz < mask_.depth; ++dz) {
        for (int dy = 0; dy < 2 && 2 * y + dy < mask_.height; ++dy) {
          out->row(2 * y + dy, slices_ * z + dz)[i] = row(y, dy, z, dz)[i] & found;
        }
      }
    }
  }

  const voxel_mask& mask_;
  const int slices_;          // of a bundle
  const int height_, depth_;  // in bundles
  const std::vector<uint64_t> nothing_;
  const scratch<bundle_word> words_;
  int64_t run_count_ = 0, count_ = 0;
  std::optional<scratch<int32_t>> storage_;
  // Of each run: an earlier one of its area; or, for the first, how many voxels the area has, as a negative
  // number.
  int32_t* links_ = nullptr;
};

voxel_areas::voxel_areas(const voxel_mask& mask, extent reach)
    : runs_(std::make_unique<joined_runs>(mask, reach)) {}
voxel_areas::~voxel_areas() = default;
int64_t voxel_areas::count() const { return runs_->count(); }
int64_t voxel_areas::choose_up_to(int64_t voxels) { return runs_->choose_up_to(voxels); }
void voxel_areas::choose_at(int x, int y, int z) { runs_->choose_at(x, y, z); }
void voxel_areas::mark_chosen(voxel_mask* chosen) const { runs_->mark_chosen(chosen); }
