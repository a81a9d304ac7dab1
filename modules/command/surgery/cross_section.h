// What surrounds a voxel in a slice through it, as far as its grey values fit.
//
// A row of the section is asked 64 voxels at a time and kept as runs; the area around the voxel is then put
// together from runs that touch.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "processing/voxel_mask.h"

struct grey_window {
  int lowest, highest;
  bool includes(uint16_t grey) const { return grey >= lowest && grey <= highest; }
};

// Slices of grey values whose rows lie in memory one after the other, or some steps apart, and the voxels of
// them that may be part of a section.
class section_source {
 public:
  const uint16_t *grey, *end;  // of all slices
  size_t row_step, slice_step;
  int width, height;  // of a slice
  const voxel_mask* candidates;
  bool slices_are_rows;  // of the mask: its y counts the slices, its z the rows

  const uint16_t* row(int v, int slice) const { return grey + v * row_step + slice * slice_step; }
  const uint64_t* marks(int v, int slice) const {
    return slices_are_rows ? candidates->row(slice, v) : candidates->row(v, slice);
  }

  // Which of up to 64 voxels from x on may be part and fit.
  uint64_t fitting(int x, int count, int v, int slice, const grey_window& window) const {
    const uint64_t* const marked = marks(v, slice);
    uint64_t fits = marked[x / 64] >> x % 64;
    if (x % 64 + count > 64) fits |= marked[x / 64 + 1] << (64 - x % 64);
    if (count < 64) fits &= (uint64_t{1} << count) - 1;
    return fits ? fits & bright(row(v, slice) + x, count, window) : 0;
  }
  // Do all voxels from `first` to `last` fit?
  bool all_fit(int first, int last, int v, int slice, const grey_window& window) const {
    for (int x = first; x <= last; x += 64) {
      const int count = std::min(last - x + 1, 64);
      if (std::popcount(fitting(x, count, v, slice, window)) < count) return false;
    }
    return true;
  }

 private:
  uint64_t bright(const uint16_t* from, int count, const grey_window& window) const {
    if (end - from < 64) {
      uint64_t fits = 0;
      for (int i = 0; i < count; ++i) fits |= uint64_t{window.includes(from[i])} << i;
      return fits;
    }
    return count <= 16 ? bright_of<16>(from, window) : bright_of<64>(from, window);  // too many do no harm
  }
  template <int Count>
  static uint64_t bright_of(const uint16_t* from, const grey_window& window) {
    const auto lowest = static_cast<uint16_t>(window.lowest),
               extent = static_cast<uint16_t>(window.highest - window.lowest);
    uint8_t fits[Count];
    for (int i = 0; i < Count; ++i) fits[i] = static_cast<uint16_t>(from[i] - lowest) <= extent;
    return packed_bits(fits);
  }
};

class cross_section {
 public:
  struct run {
    int v, first, last;  // relative to the centre
  };

  // The section of all that touches the voxel (u, v) and what touches that. False when it reaches farther
  // than the radius, or when more cells fit, anywhere in the square around it, than would fill the circle.
  bool find(const section_source& source, int u, int v, int slice, const grey_window& window, int reach,
            int squared_radius, int most_cells) {
    runs_.clear();
    rows_.assign(2 * static_cast<size_t>(reach) + 2, 0);
    int cells = 0;
    for (int dv = -reach; dv <= reach; ++dv) {
      rows_[dv + reach] = runs_.size();
      if (v + dv < 0 || v + dv >= source.height) continue;
      const int first = std::max(u - reach, 0), last = std::min(u + reach, source.width - 1);
      cells += add_runs(source, v + dv, slice, first, last, window, u, dv);
      if (cells > most_cells) return false;
    }
    rows_.back() = runs_.size();
    return connect(reach, squared_radius);
  }

  int64_t cells() const { return cells_; }
  double mean_u() const { return static_cast<double>(twice_sum_u_) / 2 / static_cast<double>(cells_); }
  double mean_v() const { return static_cast<double>(sum_v_) / static_cast<double>(cells_); }
  const std::vector<run>& area() const { return area_; }

 private:
  // Returns how many voxels from `first` to `last` fit.
  int add_runs(const section_source& source, int v, int slice, int first, int last, const grey_window& window,
               int centre, int dv) {
    int count = 0;
    for (int x = first; x <= last; x += 64) {
      uint64_t fits = source.fitting(x, std::min(last - x + 1, 64), v, slice, window);
      count += std::popcount(fits);
      while (fits) {
        const int begin = std::countr_zero(fits), length = std::countr_one(fits >> begin);
        const int from = x + begin - centre, to = from + length - 1;
        if (begin == 0 && !runs_.empty() && runs_.back().v == dv && runs_.back().last == from - 1) {
          runs_.back().last = to;
        } else {
          runs_.push_back({dv, from, to});
        }
        if (begin + length == 64) break;
        fits &= ~uint64_t{0} << (begin + length);
      }
    }
    return count;
  }

  bool connect(int reach, int squared_radius) {
    area_.clear();
    cells_ = twice_sum_u_ = sum_v_ = 0;
    const auto take = [&](run* each) {
      const int farthest = std::max(std::abs(each->first), std::abs(each->last));
      if (farthest * farthest + each->v * each->v > squared_radius) return false;
      const int64_t length = each->last - each->first + 1;
      cells_ += length;
      twice_sum_u_ += length * (each->first + each->last);
      sum_v_ += length * each->v;
      area_.push_back(*each);
      each->last = each->first - 3;  // touches nothing any more
      return true;
    };
    const auto row = [&](int v) { return std::pair(rows_[v + reach], rows_[v + reach + 1]); };
    for (size_t i = row(0).first; i < row(0).second; ++i) {
      if (runs_[i].first <= 0 && runs_[i].last >= 0 && !take(&runs_[i])) return false;
    }
    for (size_t taken = 0; taken < area_.size(); ++taken) {
      const run from = area_[taken];
      for (const int v : {from.v - 1, from.v + 1}) {
        if (std::abs(v) > reach) continue;
        for (size_t i = row(v).first; i < row(v).second; ++i) {
          run& to = runs_[i];
          const bool touches = to.last >= to.first && to.first <= from.last + 1 && to.last >= from.first - 1;
          if (touches && !take(&to)) return false;
        }
      }
    }
    return cells_ > 0;
  }

  std::vector<run> runs_, area_;
  std::vector<size_t> rows_;  // where the runs of each row begin
  int64_t cells_ = 0, twice_sum_u_ = 0, sum_v_ = 0;
};
