// Slopes at many places at once, for each kind of processor. The numbers are those of slope_between_voxels().
#if defined(ZEMTAL_RENDERER_SLOPES_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZEMTAL_RENDERER_SLOPES_INL_H
#undef ZEMTAL_RENDERER_SLOPES_INL_H
#else
#define ZEMTAL_RENDERER_SLOPES_INL_H
#endif

#include <algorithm>
#include <bit>

#include "modules/renderer_common/between_voxels-inl.h"
#include "modules/renderer_common/slope.h"

HWY_BEFORE_NAMESPACE();
namespace between_voxels::HWY_NAMESPACE {

const hn::RebindToFloat<decltype(tag)> float_tag;
using floats = hn::Vec<decltype(float_tag)>;

// A bit for each.
HWY_INLINE uint32_t lanes_of(hn::Mask<decltype(tag)> mask) {
  uint8_t bits[8] = {};  // as many as are written at least
  hn::StoreMaskBits(tag, mask, bits);
  return bits[0] | static_cast<uint32_t>(bits[1]) << 8;
}

struct slopes {
  floats x, y, z;
};

#if HWY_TARGET != HWY_SCALAR
// Where the voxels begin that count at some places along an axis.
template <bool Wide>
struct slope_span {
  ints first;
  floats share;

  HWY_INLINE explicit slope_span(ints coordinate) {
    const ints centre = hn::Sub(coordinate, hn::Set(tag, 0x8000));
    first = hn::Sub(hn::ShiftRight<16>(centre), hn::Set(tag, slope_axis<Wide>::reach));
    share = hn::Mul(hn::ConvertTo(float_tag, hn::And(centre, hn::Set(tag, 0xffff))),
                    hn::Set(float_tag, 1.0F / 65536));
  }
  HWY_INLINE hn::Mask<decltype(tag)> is_inside(int size, int voxels) const {
    return hn::And(hn::Gt(first, hn::Set(tag, -1)), hn::Lt(first, hn::Set(tag, size - voxels + 1)));
  }
};

// What the voxels of a row add to the slope at a place; the second four lie apart.
struct slope_columns {
  float *sum, *change_y, *change_z;
};

// As many voxels as are read at once: a part of a row, a row, or the beginnings of two.
const hn::CappedTag<float, 8> voxel_tag;
const hn::RebindToSigned<decltype(voxel_tag)> whole_tag;

// By how they differ from one voxel.
template <int Rows, class T>
HWY_INLINE auto load_voxels(const T* first, ptrdiff_t row, hn::Vec<decltype(whole_tag)> one) {
  const hn::Rebind<T, decltype(voxel_tag)> packed;
  if constexpr (Rows == 2) {
    const hn::Half<decltype(packed)> half;
    const auto both = hn::Combine(packed, hn::LoadU(half, first + row), hn::LoadU(half, first));
    return hn::ConvertTo(voxel_tag, hn::Sub(hn::PromoteTo(whole_tag, both), one));
  } else {
    return hn::ConvertTo(voxel_tag, hn::Sub(hn::PromoteTo(whole_tag, hn::LoadU(packed, first)), one));
  }
}

template <bool Wide, class T>
HWY_INLINE void add_up(const T* first, ptrdiff_t row, ptrdiff_t slice, float share_y, float share_z,
                       const slope_columns& result) {
  using axis = slope_axis<Wide>;
  const hn::CappedTag<float, axis::lanes> row_tag;
  constexpr int together = hn::MaxLanes(row_tag), rows = hn::MaxLanes(voxel_tag) / together;
  constexpr const slope_shares<Wide>& shares = slope_shares_of<Wide>;
  alignas(32) float sum_y[8], change_y[8], sum_z[8], change_z[8];
  for (int i = 0; i < axis::voxels; i += hn::MaxLanes(voxel_tag)) {
    const auto weigh = [&](const float* one, const float* more, float share, float* weights) HWY_ATTR {
      const auto added = hn::Mul(hn::Load(voxel_tag, more + i), hn::Set(voxel_tag, share));
      hn::Store(hn::Add(hn::Load(voxel_tag, one + i), added), voxel_tag, weights + i);
    };
    weigh(shares.sum, shares.more_sum, share_y, sum_y);
    weigh(shares.change, shares.more_change, share_y, change_y);
    weigh(shares.sum, shares.more_sum, share_z, sum_z);
    weigh(shares.change, shares.more_change, share_z, change_z);
  }
  const auto one = hn::Set(whole_tag, *first);
  for (int i = 0; i < axis::lanes; i += together) {
    auto sums = hn::Zero(row_tag), changes_y = sums, changes_z = sums;
    const auto add_row = [&](auto sum, auto change, int j) HWY_ATTR {
      sums = hn::Add(sums, hn::Mul(sum, hn::Set(row_tag, sum_y[j])));
      changes_y = hn::Add(changes_y, hn::Mul(sum, hn::Set(row_tag, change_y[j])));
      changes_z = hn::Add(changes_z, hn::Mul(change, hn::Set(row_tag, sum_y[j])));
    };
    for (int j = 0; j < axis::voxels; j += rows) {
      auto sum = hn::Zero(voxel_tag), change = sum;
#pragma GCC unroll 6
      for (int k = 0; k < axis::voxels; ++k) {
        const auto each = load_voxels<rows>(first + i + j * row + k * slice, row, one);
        sum = hn::Add(sum, hn::Mul(each, hn::Set(voxel_tag, sum_z[k])));
        change = hn::Add(change, hn::Mul(each, hn::Set(voxel_tag, change_z[k])));
      }
      if constexpr (rows == 2) {
        add_row(hn::LowerHalf(row_tag, sum), hn::LowerHalf(row_tag, change), j);
        add_row(hn::UpperHalf(row_tag, sum), hn::UpperHalf(row_tag, change), j + 1);
      } else {
        add_row(sum, change, j);
      }
    }
    const auto store = [&](auto values, float* columns) HWY_ATTR {
      const hn::FixedTag<float, 4> four;
      constexpr int apart = 4 * hn::MaxLanes(tag);
      if constexpr (together == 8) {
        hn::Store(hn::LowerHalf(four, values), four, columns);
        hn::Store(hn::UpperHalf(four, values), four, columns + apart);
      } else {
        hn::Store(values, four, columns + i / 4 * apart);
      }
    };
    store(sums, result.sum);
    store(changes_y, result.change_y);
    store(changes_z, result.change_z);
  }
}

// Between neighbours on both sides, at those places whose bits are set.
template <bool Wide, class T>
HWY_INLINE slopes slopes_between_voxels(const scene& what, const T* field, const place& at, uint32_t places) {
  constexpr int most = hn::MaxLanes(tag), voxels = slope_axis<Wide>::voxels, row = slope_axis<Wide>::lanes;
  const slope_span<Wide> x(at.x), y(at.y), z(at.z);
  const uint32_t inside =
      lanes_of(hn::And(hn::And(x.is_inside(what.size[0], row), y.is_inside(what.size[1], voxels)),
                       z.is_inside(what.size[2], voxels)));
  alignas(64) int32_t first[3][most];
  alignas(64) float share_y[most], share_z[most];
  hn::Store(x.first, tag, first[0]);
  hn::Store(y.first, tag, first[1]);
  hn::Store(z.first, tag, first[2]);
  hn::Store(y.share, float_tag, share_y);
  hn::Store(z.share, float_tag, share_z);
  alignas(64) float sum[row * most] = {}, change_y[row * most] = {}, change_z[row * most] = {};
  for (; places != 0; places &= places - 1) {
    const int i = std::countr_zero(places);
    const auto add = [&](const T* corner, ptrdiff_t next_row, ptrdiff_t next_slice) HWY_ATTR {
      add_up<Wide>(corner, next_row, next_slice, share_y[i], share_z[i],
                   {sum + 4 * i, change_y + 4 * i, change_z + 4 * i});
    };
    if (inside >> i & 1) {
      add(field + first[0][i] + first[1][i] * what.row + first[2][i] * what.slice, what.row, what.slice);
      continue;
    }
    // Behind the volume's faces their voxels go on.
    const auto nearest = [&](int axis, int voxel) {
      return std::clamp(first[axis][i] + voxel, 0, what.size[axis] - 1);
    };
    T near[voxels][voxels][row];
    for (int k = 0; k < voxels; ++k) {
      for (int j = 0; j < voxels; ++j) {
        const T* const from = field + nearest(1, j) * what.row + nearest(2, k) * what.slice;
        for (int column = 0; column < row; ++column) near[k][j][column] = from[nearest(0, column)];
      }
    }
    add(near[0][0], row, voxels * row);
  }
  const auto along_x = [&](const float* columns, const float* one, const float* more) HWY_ATTR {
    floats total = hn::Zero(float_tag);
    for (int i = 0; i < row; i += 4) {
      floats a, b, c, d;
      hn::LoadInterleaved4(float_tag, columns + i * most, a, b, c, d);
      const auto add = [&](floats column, int voxel) HWY_ATTR {
        const floats weight =
            hn::Add(hn::Set(float_tag, one[voxel]), hn::Mul(hn::Set(float_tag, more[voxel]), x.share));
        total = hn::Add(total, hn::Mul(column, weight));
      };
      add(a, i);
      add(b, i + 1);
      add(c, i + 2);
      add(d, i + 3);
    }
    return total;
  };
  constexpr const slope_shares<Wide>& shares = slope_shares_of<Wide>;
  return {along_x(sum, shares.change, shares.more_change), along_x(change_y, shares.sum, shares.more_sum),
          along_x(change_z, shares.sum, shares.more_sum)};
}
#endif

}  // namespace between_voxels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
#endif
