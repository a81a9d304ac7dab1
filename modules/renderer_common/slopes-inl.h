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
// Where places lie in the four voxels around them along an axis, the second of which is the one before.
struct span_of_four {
  ints first;
  floats share;  // of the third

  HWY_INLINE explicit span_of_four(ints coordinate) {
    const ints centre = hn::Sub(coordinate, hn::Set(tag, 0x8000));
    first = hn::Sub(hn::ShiftRight<16>(centre), hn::Set(tag, 1));
    share = hn::Mul(hn::ConvertTo(float_tag, hn::And(centre, hn::Set(tag, 0xffff))),
                    hn::Set(float_tag, 1.0F / 65536));
  }
  HWY_INLINE hn::Mask<decltype(tag)> is_inside(int size) const {
    return hn::And(hn::Gt(first, hn::Set(tag, -1)), hn::Lt(first, hn::Set(tag, size - 3)));
  }
};

// What the four voxels of a row add to the slope at a place.
struct row_of_four {
  float *sum, *change_y, *change_z;
};

// Several rows of four voxels, one below the other.
template <class T>
HWY_INLINE auto load_rows(const T* first, ptrdiff_t row) {
  const hn::CappedTag<float, 8> some;
  const hn::RebindToSigned<decltype(some)> whole;
  const hn::Rebind<T, decltype(some)> packed;
  if constexpr (hn::MaxLanes(some) == 8) {
    const hn::Half<decltype(packed)> four;
    return hn::ConvertTo(some, hn::PromoteTo(whole, hn::Combine(packed, hn::LoadU(four, first + row),
                                                                hn::LoadU(four, first))));
  } else {
    return hn::ConvertTo(some, hn::PromoteTo(whole, hn::LoadU(packed, first)));
  }
}

template <class T>
HWY_INLINE void add_up(const T* first, ptrdiff_t row, ptrdiff_t slice, float share_y, float share_z,
                       const row_of_four& result) {
  const hn::CappedTag<float, 8> some;
  const hn::FixedTag<float, 4> four;
  constexpr int together = hn::MaxLanes(some) / 4;
  alignas(32) static constexpr float sums[] = {1, 1, 1, 1, 2, 2, 2, 2, 1, 1, 1, 1, 0, 0, 0, 0},
                                     more_sums[] = {-1, -1, -1, -1, -1, -1, -1, -1, 1, 1, 1, 1, 1, 1, 1, 1},
                                     changes[] = {-1, -1, -1, -1, 0, 0, 0, 0, 1, 1, 1, 1, 0, 0, 0, 0},
                                     more_changes[] = {1,  1,  1,  1,  -1, -1, -1, -1,
                                                       -1, -1, -1, -1, 1,  1,  1,  1};
  const auto behind = hn::Set(some, share_z), before = hn::Set(some, 1 - share_z);
  const auto more = hn::Set(some, 2 - share_z), less = hn::Set(some, 1 + share_z);
  const auto beside = hn::Set(some, share_y);
  auto sum = hn::Zero(four), change_y = sum, change_z = sum;
  const auto add = [&](auto& to, auto rows) HWY_ATTR {
    if constexpr (together == 2) {
      to = hn::Add(hn::Add(to, hn::LowerHalf(four, rows)), hn::UpperHalf(four, rows));
    } else {
      to = hn::Add(to, rows);
    }
  };
#pragma GCC unroll 4
  for (int j = 0; j < 4; j += together) {
    const T* const from = first + j * row;
    const auto a = load_rows(from, row), b = load_rows(from + slice, row);
    const auto c = load_rows(from + 2 * slice, row), d = load_rows(from + 3 * slice, row);
    const auto outer = hn::Mul(a, before), last = hn::Mul(d, behind);
    const auto all = hn::Add(hn::Add(hn::Add(outer, hn::Mul(b, more)), hn::Mul(c, less)), last);
    const auto steep = hn::Add(hn::Sub(hn::Mul(c, before), hn::Add(outer, hn::Mul(b, behind))), last);
    const auto weight =
        hn::Add(hn::Load(some, sums + 4 * j), hn::Mul(hn::Load(some, more_sums + 4 * j), beside));
    add(sum, hn::Mul(all, weight));
    add(change_y, hn::Mul(all, hn::Add(hn::Load(some, changes + 4 * j),
                                       hn::Mul(hn::Load(some, more_changes + 4 * j), beside))));
    add(change_z, hn::Mul(steep, weight));
  }
  hn::Store(sum, four, result.sum);
  hn::Store(change_y, four, result.change_y);
  hn::Store(change_z, four, result.change_z);
}

// Between neighbours on both sides, at those places whose bits are set.
template <class T>
HWY_INLINE slopes slopes_between_voxels(const scene& what, const T* field, const place& at, uint32_t places) {
  constexpr int most = hn::MaxLanes(tag);
  const span_of_four x(at.x), y(at.y), z(at.z);
  const uint32_t inside = lanes_of(
      hn::And(hn::And(x.is_inside(what.size[0]), y.is_inside(what.size[1])), z.is_inside(what.size[2])));
  alignas(64) int32_t first[3][most];
  alignas(64) float share_y[most], share_z[most];
  hn::Store(x.first, tag, first[0]);
  hn::Store(y.first, tag, first[1]);
  hn::Store(z.first, tag, first[2]);
  hn::Store(y.share, float_tag, share_y);
  hn::Store(z.share, float_tag, share_z);
  alignas(64) float sum[4 * most] = {}, change_y[4 * most] = {}, change_z[4 * most] = {};
  for (; places != 0; places &= places - 1) {
    const int i = std::countr_zero(places);
    const row_of_four row = {sum + 4 * i, change_y + 4 * i, change_z + 4 * i};
    if (inside >> i & 1) {
      const T* const corner = field + first[0][i] + first[1][i] * what.row + first[2][i] * what.slice;
      add_up(corner, what.row, what.slice, share_y[i], share_z[i], row);
    } else {
      // Behind the volume's faces their voxels go on.
      const auto nearest = [&](int axis, int voxel) {
        return std::clamp(first[axis][i] + voxel, 0, what.size[axis] - 1);
      };
      T near[64];
      for (int voxel = 0; voxel < 64; ++voxel) {
        near[voxel] = field[nearest(0, voxel & 3) + nearest(1, voxel >> 2 & 3) * what.row +
                            nearest(2, voxel >> 4) * what.slice];
      }
      add_up(near, 4, 16, share_y[i], share_z[i], row);
    }
  }
  const floats one = hn::Set(float_tag, 1), two = hn::Set(float_tag, 2);
  const floats before = hn::Sub(one, x.share), more = hn::Sub(two, x.share), less = hn::Add(one, x.share);
  const auto smooth = [&](const float* rows) HWY_ATTR {
    floats a, b, c, d;
    hn::LoadInterleaved4(float_tag, rows, a, b, c, d);
    return hn::Add(hn::Add(hn::Add(hn::Mul(a, before), hn::Mul(b, more)), hn::Mul(c, less)),
                   hn::Mul(d, x.share));
  };
  floats a, b, c, d;
  hn::LoadInterleaved4(float_tag, sum, a, b, c, d);
  const floats change_x = hn::Add(
      hn::Sub(hn::Mul(c, before), hn::Add(hn::Mul(a, before), hn::Mul(b, x.share))), hn::Mul(d, x.share));
  return {change_x, smooth(change_y), smooth(change_z)};
}
#endif

}  // namespace between_voxels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
#endif
