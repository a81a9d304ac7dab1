// Finds the strongest sample on a ray without looking into those bricks of the volume that hold nothing
// stronger than what it found already.
//
// A strength may have several channels, each of which counts:
//
//   bool exceeds(const strength& a, const strength& b);       // in any channel
//   strength larger(const strength& a, const strength& b);    // of each channel
//   strength part_of(const strength& a, int part, int whole);
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <utility>
#include <vector>

#include "modules/renderer_common/scene.h"

// The largest strength between two columns of the colour table; strength_of(column) says what each has.
template <class Strength>
class column_maxima {
 public:
  template <class StrengthOf>
  explicit column_maxima(StrengthOf strength_of) {
    for (int i = 0; i < 512; ++i) spans_[0][i] = strength_of(i);
    for (int level = 1; level < levels; ++level) {
      const int half = 1 << (level - 1);
      for (int i = 0; i + 2 * half <= 512; ++i) {
        spans_[level][i] = larger(spans_[level - 1][i], spans_[level - 1][i + half]);
      }
    }
  }
  Strength between(int first, int last) const {
    const int level = std::bit_width(static_cast<unsigned>(last - first + 1) / 2);
    return larger(spans_[level][first], spans_[level][last + 1 - (1 << level)]);
  }

 private:
  static constexpr int levels = 10;
  std::array<std::array<Strength, 512>, levels> spans_;  // of 1, 2, 4 ... columns
};

template <class Strength>
class maximum_search {
 public:
  // `strongest` says what a brick can hold at most.
  explicit maximum_search(brick_table<Strength> strongest) : strongest_(std::move(strongest)) {
    constexpr int count = 8;
    const auto& all = strongest_.values;
    const Strength most = std::accumulate(all.begin(), all.end(), Strength{},
                                          [](const Strength& a, const Strength& b) { return larger(a, b); });
    for (int i = 0; i < count; ++i) {
      const Strength limit = part_of(most, i, count);
      leap_table leaps = {strongest_.size, std::vector<uint8_t>(all.size())};
      std::ranges::transform(all, leaps.values.begin(),
                             [&](const Strength& each) { return !exceeds(each, limit); });
      leap_around_zeros(&leaps);
      levels_.push_back({limit, std::move(leaps)});
    }
  }

  // Calls look(position) for the samples that may exceed `found`, which it keeps up to date.
  template <class Look>
  void walk(const scene& what, const ray& start, const Strength& found, Look&& look) const {
    const brick_exit exit(start.step);
    const weak_parts* level = levels_.data();
    rvox at = start.position;
    for (int left = what.steps_inside(at, start.step); left >= 0;) {
      int steps = exit.steps_from(at);
      const int leap = level->leaps.at(at);
      if (leap > 0 || !exceeds(strongest_.at(at), found)) {
        steps = std::max(steps, leap);
        at = moved(at, start.step, steps);
        left -= steps;
        continue;
      }
      steps = std::min(steps, left + 1);
      left -= steps;
      for (; steps > 0; --steps, at = moved(at, start.step, 1)) look(at);
      while (level != &levels_.back() && !exceeds(level[1].limit, found)) ++level;
    }
  }

 private:
  // Where nothing exceeds a limit.
  struct weak_parts {
    Strength limit;
    leap_table leaps;
  };

  brick_table<Strength> strongest_;
  std::vector<weak_parts> levels_;  // by rising limits, from nothing on
};
