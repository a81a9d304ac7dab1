// Runs of voxels along x, joined to areas: what voxel_areas and grey_areas have in common.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <climits>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <vector>

#include "core/big_memory.h"
#include "core/parallel.h"

// 64 neighbouring x of a row, or of several that are taken together.
struct run_word {
  uint64_t any;     // where there are voxels
  uint64_t starts;  // where a run begins
  int64_t before;   // the number of runs that begin before this word
};

// The number of the run that x lies in.
inline int32_t run_at(const run_word* row, int x) {
  const run_word& word = row[x / 64];
  return static_cast<int32_t>(word.before + std::popcount(word.starts & ((uint64_t{2} << x % 64) - 1)) - 1);
}

class run_links {
 public:
  // Layers hold the runs. They number them from 0 on, layer by layer:
  //   int64_t find_runs(int z)                  sets `any` and `starts`, returns the number of runs
  //   void number_runs(int z, int64_t before)   sets `before` and introduces each run with begin()
  //   int64_t join_within(int z), join_before(int z)   join runs of the layer, and with the layer before;
  //                                                    return how often unite() was true
  // The workers do this for slabs of their own, and what touches across the seams is joined at the end.
  template <class Layers>
  void join(int depth, Layers& layers) {
    std::vector<int64_t> runs(depth + 1, 0);  // before each layer
    parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
      for (int64_t z = first; z < last; ++z) runs[z + 1] = layers.find_runs(static_cast<int>(z));
    });
    for (int z = 0; z < depth; ++z) runs[z + 1] += runs[z];
    if (runs[depth] > INT32_MAX) throw std::length_error("Too many areas.");
    runs_ = runs[depth];
    storage_.emplace(runs_);
    links_ = storage_->data();

    std::atomic<int64_t> joined{0};
    std::vector<int> seams(max_workers, 0);
    parallel_slabs(depth, [&](int64_t first, int64_t last, int worker) {
      int64_t mine = 0;
      for (int z = static_cast<int>(first); z < last; ++z) {
        layers.number_runs(z, runs[z]);
        mine += layers.join_within(z);
        if (z > first) mine += layers.join_before(z);
      }
      for (int64_t run = runs[first]; run < runs[last]; ++run) {
        if (links_[run] >= 0) links_[run] = root(links_[run]);
      }
      joined += mine;
      seams[worker] = static_cast<int>(first);
    });
    for (const int z : seams) {
      if (z > 0) joined += layers.join_before(z);
    }
    areas_ = runs_ - joined;
  }

  int64_t areas() const { return areas_; }
  void begin(int64_t run, int voxels) { links_[run] = -voxels; }  // at least one
  void extend(int64_t run, int voxels) { links_[run] -= voxels; }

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

  // Areas can be chosen once all are joined.
  void choose(int32_t run) { links_[root(run)] = chosen; }
  bool is_chosen(int32_t run) const { return links_[root(run)] == chosen; }
  int64_t choose_up_to(int64_t voxels) {
    const auto most = static_cast<int32_t>(std::min<int64_t>(voxels, INT32_MAX - 1));
    std::atomic<int64_t> found{0};
    parallel_slabs(runs_, [&](int64_t first, int64_t last, int) {
      int64_t mine = 0;
      for (int64_t run = first; run < last; ++run) {
        if (links_[run] >= 0 || links_[run] < -most) continue;
        links_[run] = chosen;
        ++mine;
      }
      found += mine;
    });
    return found;
  }

 private:
  static constexpr int32_t chosen = INT32_MIN;

  int32_t root(int32_t run) const {
    while (links_[run] >= 0) run = links_[run];
    return run;
  }

  int64_t runs_ = 0, areas_ = 0;
  std::optional<scratch<int32_t>> storage_;
  // Of each run: an earlier one of its area; or, for the first, how many voxels the area has, as a negative
  // number.
  int32_t* links_ = nullptr;
};
