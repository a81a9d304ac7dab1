// Filters that take one value of a window along a line: the lowest, the highest, or the one at which a share
// of the weight is reached. They work on bundles of processing/voxel_lines.h.
#pragma once

#include <cstdint>
#include <vector>

#include "core/export.h"
#include "processing/voxel_lines.h"
#include "processing/window_extremes.h"

enum class rank_rule {
  LOWEST,
  HIGHEST,
  MIDDLE,  // of two the higher one
  SHARE,   // counted from the lowest one; beyond the whole weight the highest one
};

class ZT_API_CLASS line_ranks {
 public:
  // The window reaches `size` voxels to both sides and ends with the line. Weights only for SHARE, those of
  // the offsets -size to size.
  line_ranks(rank_rule rule, int size, std::vector<float> weights = {}, double share = 0);

  // The values of whole lines, element by element, each with 32 side by side. `enters` says which of them may
  // be taken, 1 or 0; null: all. found() tells how many of those a window had.
  void filter(const line_bundle<uint16_t>& lines, const uint8_t* enters);
  const uint16_t* values(int n) const { return &values_[bundle_offset(n)]; }
  const uint16_t* found(int n) const { return &found_[bundle_offset(n)]; }
  // What does the same to lines of which all values enter; null when only this does.
  const window_extremes* extremes() const {
    return rule_ == rank_rule::LOWEST || rule_ == rank_rule::HIGHEST ? &extremes_ : nullptr;
  }

 private:
  void count_window(const uint8_t* enters, int length);

  const rank_rule rule_;
  const int size_;
  const std::vector<float> weights_;
  const double share_;
  window_extremes extremes_;
  std::vector<uint16_t> entering_, values_, found_;
  std::vector<float> reals_;
};
