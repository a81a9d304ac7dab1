// In which direction values rise around a place: how surfaces look that clouds are made of.
#pragma once

#include <algorithm>
#include <array>
#include <cstring>

#include "modules/renderer_common/samplers.h"

struct slope {
  float x = 0, y = 0, z = 0;
};

// How much values count that lie so many voxels beside a place. The wide look is for masks.
template <bool Wide>
constexpr std::array<float, Wide ? 3 : 2> slope_weights;
template <>
constexpr std::array<float, 2> slope_weights<false> = {2, 1};
template <>
constexpr std::array<float, 3> slope_weights<true> = {8, 6, 3};

// What each voxel of a row near a place adds to the sum of the values around it, and to the change there:
// where the place lies at a voxel, and how much more at the next one.
template <bool Wide>
struct slope_shares {
  static constexpr int reach = Wide ? 2 : 1;
  alignas(32) float sum[8] = {}, more_sum[8] = {}, change[8] = {}, more_change[8] = {};

  constexpr slope_shares() {
    for (int i = -reach; i <= reach; ++i) {
      const float weight = slope_weights<Wide>[i < 0 ? -i : i], steep = static_cast<float>(i) * weight;
      sum[i + reach] += weight;
      more_sum[i + reach] -= weight;
      more_sum[i + reach + 1] += weight;
      change[i + reach] += steep;
      more_change[i + reach] -= steep;
      more_change[i + reach + 1] += steep;
    }
  }
};
template <bool Wide>
constexpr slope_shares<Wide> slope_shares_of;

// The same for a place between two voxels.
template <bool Wide>
struct slope_axis {
  static constexpr int reach = slope_shares<Wide>::reach, voxels = 2 * reach + 2, lanes = Wide ? 8 : 4;
  int first;
  float sum[lanes], change[lanes];

  explicit slope_axis(int32_t place) : first(((place - 0x8000) >> 16) - reach) {
    constexpr const slope_shares<Wide>& shares = slope_shares_of<Wide>;
    const float share = static_cast<float>((place - 0x8000) & 0xffff) * (1.0F / 65536);
    for (int i = 0; i < lanes; ++i) {
      sum[i] = shares.sum[i] + shares.more_sum[i] * share;
      change[i] = shares.change[i] + shares.more_change[i] * share;
    }
  }
};

// The voxels of a row side by side.
template <bool Wide, class T>
struct slope_row {
  typedef T type __attribute__((vector_size(sizeof(T) * slope_axis<Wide>::lanes)));
};

// Between neighbours on both sides. Those beside them count, too: the steps of hard edges would show as
// rings.
template <bool Wide, class T>
[[gnu::always_inline]] inline slope slope_between_voxels(const scene& what, const T* field, const rvox& at) {
  using axis = slope_axis<Wide>;
  using row_floats = typename slope_row<Wide, float>::type;
  using row_numbers = typename slope_row<Wide, int32_t>::type;
  using row_values = typename slope_row<Wide, T>::type;
  const axis x(at.x), y(at.y), z(at.z);
  const auto inside = [&what](int voxel, int direction) {
    return std::clamp(voxel, 0, what.size[direction] - 1);
  };
  const bool whole = x.first >= 0 && x.first + axis::lanes <= what.size[0];
  // Voxels count by how much they differ from one of them. Else rounding would give equal ones a slope.
  const int32_t one =
      field[inside(x.first, 0) + inside(y.first, 1) * what.row + inside(z.first, 2) * what.slice];
  row_floats sums = {}, changes_y = {}, changes_z = {};
#pragma GCC unroll 4
  for (int j = 0; j < axis::voxels; ++j) {
    const T* const column = field + inside(y.first + j, 1) * what.row;
    row_floats sum = {}, change = {};
#pragma GCC unroll 4
    for (int k = 0; k < axis::voxels; ++k) {
      const T* const row = column + inside(z.first + k, 2) * what.slice;
      row_values values;
      if (whole) {
        memcpy(&values, row + x.first, sizeof values);
      } else {
        for (int i = 0; i < axis::lanes; ++i) values[i] = row[inside(x.first + i, 0)];
      }
      // By way of whole numbers, for which processors have instructions.
      const row_floats each =
          __builtin_convertvector(__builtin_convertvector(values, row_numbers) - one, row_floats);
      sum += each * z.sum[k];
      change += each * z.change[k];
    }
    sums += sum * y.sum[j];
    changes_y += sum * y.change[j];
    changes_z += change * y.sum[j];
  }
  slope result;
  for (int i = 0; i < axis::voxels; ++i) {
    result.x += sums[i] * x.change[i];
    result.y += changes_y[i] * x.sum[i];
    result.z += changes_z[i] * x.sum[i];
  }
  return result;
}

// The same over another distance than one voxel, along the axes only.
template <class T>
slope slope_over(const scene& what, const T* field, int32_t distance, const rvox& at) {
  const auto change = [&](const rvox& way) {
    return static_cast<float>(interpolated(what, field, moved(at, way, 1))) -
           static_cast<float>(interpolated(what, field, moved(at, way, -1)));
  };
  return {change({distance, 0, 0}), change({0, distance, 0}), change({0, 0, distance})};
}

// What a ray keeps of the surface that it goes through.
struct slope_trail {
  rvox next = {};  // where it counts
  slope kept;
};
