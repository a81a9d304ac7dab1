// Finds the strongest sample on a ray without looking into those bricks of the volume that hold nothing
// stronger than what it found already.
//
// A strength may have several channels, each of which counts:
//
//   bool exceeds(const strength& a, const strength& b);       // in any channel
//   strength larger(const strength& a, const strength& b);    // of each channel
//   strength part_of(const strength& a, int part, int whole);
//   strength just_below(const strength& a);                   // of each channel that is not 0
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <utility>
#include <vector>

#include "modules/renderer_common/camera.h"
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

constexpr int samples_together = 16;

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

  // The last sample on the way that exceeds all before it; rvox_novox where none exceeds 0. The better the
  // guess where it lies, the less there is to do.
  //
  // strength_at(position) says what a sample has; exceeding(position, count, found) sets a bit for each of
  // the next samples that exceeds `found`, and may set more.
  template <class StrengthAt, class Exceeding>
  rvox find(const scene& what, const ray& start, const rvox& guess, StrengthAt&& strength_at,
            Exceeding&& exceeding) const {
    int left = what.steps_inside(start.position, start.step);
    Strength found = strongest_around(start, guess, left, strength_at);
    const brick_exit exit(start.step);
    const leap_table* weak = weak_parts(found);
    rvox at = start.position, place = rvox_novox;
    while (left >= 0) {
      const int leap = weak->at(at);
      int steps = samples_together;
      if (leap > 0 || !exceeds(strongest_.at(at), found)) {
        steps = std::max(leap, exit.steps_from(at));
      } else {
        steps = std::min(steps, left + 1);
        for (uint32_t some = exceeding(at, steps, found); some != 0; some &= some - 1) {
          const rvox next = moved(at, start.step, std::countr_zero(some));
          const Strength own = strength_at(next);
          if (!exceeds(own, found)) continue;
          found = own;
          place = next;
          weak = weak_parts(found);
          steps = std::countr_zero(some) + 1;  // the others were compared with what it had before
          break;
        }
      }
      at = moved(at, start.step, steps);
      left -= steps;
    }
    return place;
  }

 private:
  // Where nothing exceeds a limit.
  struct limited_parts {
    Strength limit;
    leap_table leaps;
  };
  // Where nothing exceeds `found`, as far as the limits tell.
  const leap_table* weak_parts(const Strength& found) const {
    auto level = levels_.end() - 1;
    while (level != levels_.begin() && exceeds(level->limit, found)) --level;
    return &level->leaps;
  }

  // Just less than some samples have, so that one of them still exceeds it. What doesn't can't matter:
  // neither the samples before it, nor their order.
  template <class StrengthAt>
  static Strength strongest_around(const ray& start, const rvox& guess, int steps, StrengthAt&& strength_at) {
    constexpr int samples = 4;
    if (guess == rvox_novox || steps < samples) return {};
    const auto way = [](int32_t from, int32_t to, double direction) {
      return (static_cast<double>(to) - from) / 65536 * direction;
    };
    const double distance = way(start.position.x, guess.x, start.direction.x) +
                            way(start.position.y, guess.y, start.direction.y) +
                            way(start.position.z, guess.z, start.direction.z);
    const int first = std::clamp(static_cast<int>(distance) - samples / 2, 0, steps - samples);
    Strength most = {};
    for (int i = 0; i < samples; ++i) {
      most = larger(most, strength_at(moved(start.position, start.step, first + i)));
    }
    return just_below(most);
  }

  brick_table<Strength> strongest_;
  std::vector<limited_parts> levels_;  // by rising limits, from nothing on
};
