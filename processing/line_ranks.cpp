// Nothing is sorted: the bits of the result are found one after the other, from the highest in which the
// window's values differ. A bit is set if too little lies below the number that it makes.
//
// What may not enter becomes 65535, or 0 for the highest value, and is left out of the total.
#include "processing/line_ranks.h"

#include <algorithm>
#include <bit>
#include <utility>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/line_ranks.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace zemtal_ranks::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

constexpr size_t side_by_side = bundled_lines;
const hn::CappedTag<uint16_t, side_by_side> tag;
using vec = hn::Vec<decltype(tag)>;

template <class Body>
static HWY_INLINE void for_vectors(size_t first, size_t end, Body&& body) {
  for (size_t i = first; i < end; i += hn::Lanes(tag)) body(i);
}

static HWY_INLINE int highest_bit(vec differences) {
  uint16_t each[side_by_side];
  hn::StoreU(differences, tag, each);
  unsigned any = 0;
  for (size_t i = 0; i < hn::Lanes(tag); ++i) any |= each[i];
  return static_cast<int>(std::bit_floor(any));
}

static void medians(const uint16_t* values, const uint16_t* found, int length, int size, uint16_t* results) {
  const vec one = hn::Set(tag, 1);
  for (int n = 0; n < length; ++n) {
    const size_t first = side_by_side * std::max(n - size, 0);
    const size_t end = side_by_side * std::min(n + size + 1, length);
    for_vectors(0, side_by_side, [&](size_t lane) {
      vec lowest = hn::LoadU(tag, values + first + lane), highest = lowest;
      for (size_t i = first + side_by_side; i < end; i += side_by_side) {
        lowest = hn::Min(lowest, hn::LoadU(tag, values + i + lane));
        highest = hn::Max(highest, hn::LoadU(tag, values + i + lane));
      }
      vec best = lowest;
      const vec total = hn::LoadU(tag, found + side_by_side * n + lane);
      const vec enough = hn::Add(hn::ShiftRight<1>(total), one);
      for (int bit = highest_bit(hn::Sub(highest, lowest)); bit; bit /= 2) {
        const vec candidate = hn::SaturatedAdd(best, hn::Set(tag, static_cast<uint16_t>(bit)));
        vec below = hn::Zero(tag);
        for (size_t i = first; i < end; i += side_by_side) {
          const auto smaller = hn::Lt(hn::LoadU(tag, values + i + lane), candidate);
          below = hn::Add(below, hn::IfThenElseZero(smaller, one));
        }
        best = hn::IfThenElse(hn::Lt(below, enough), candidate, best);
      }
      hn::StoreU(best, tag, results + side_by_side * n + lane);
    });
  }
}

// `values` are whole numbers; what may not enter is beyond 65535.
static void shares(const float* values, int length, int size, const float* weights, float share,
                   uint16_t* results) {
  const hn::CappedTag<float, 16> real;
  const hn::Rebind<uint16_t, decltype(real)> narrow;
  const hn::RebindToSigned<decltype(real)> wide;
  const auto zero = hn::Zero(real);
  for (int n = 0; n < length; ++n) {
    const int begin = std::max(n - size, 0), end = std::min(n + size + 1, length);
    for (size_t lane = 0; lane < side_by_side; lane += hn::Lanes(real)) {
      const auto value = [&](int k) { return hn::LoadU(real, values + side_by_side * k + lane); };
      const auto weight = [&](int k) { return hn::Set(real, weights[k - n + size]); };
      auto lowest = hn::Set(real, 65535), highest = zero, total = zero;
      for (int k = begin; k < end; ++k) {
        const auto enters = hn::Le(value(k), hn::Set(real, 65535));
        lowest = hn::Min(lowest, value(k));
        highest = hn::Max(highest, hn::IfThenElseZero(enters, value(k)));
        total = hn::Add(total, hn::IfThenElseZero(enters, weight(k)));
      }
      const auto needed = hn::Mul(total, hn::Set(real, share));
      const float range = hn::GetLane(hn::MaxOfLanes(real, hn::Sub(highest, lowest)));
      auto best = lowest;
      for (unsigned bit = std::bit_floor(static_cast<unsigned>(std::max(range, 0.0F))); bit; bit /= 2) {
        const auto candidate = hn::Add(best, hn::Set(real, static_cast<float>(bit)));
        auto below = zero;
        for (int k = begin; k < end; ++k) {
          below = hn::Add(below, hn::IfThenElseZero(hn::Lt(value(k), candidate), weight(k)));
        }
        best = hn::IfThenElse(hn::Lt(below, needed), candidate, best);
      }
      best = hn::Min(best, highest);
      hn::StoreU(hn::DemoteTo(narrow, hn::ConvertTo(wide, best)), narrow, results + side_by_side * n + lane);
    }
  }
}

}  // namespace zemtal_ranks::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace zemtal_ranks {
HWY_EXPORT(medians);
HWY_EXPORT(shares);
}  // namespace zemtal_ranks

line_ranks::line_ranks(rank_rule rule, int size, std::vector<float> weights, double share)
    : rule_(rule),
      size_(size),
      weights_(std::move(weights)),
      share_(share),
      extremes_(size, rule == rank_rule::HIGHEST) {}

void line_ranks::count_window(const uint8_t* enters, int length) {
  found_.resize(bundle_offset(length));
  if (!enters) {
    for (int n = 0; n < length; ++n) {
      const int count = std::min(n + size_ + 1, length) - std::max(n - size_, 0);
      std::fill_n(&found_[bundle_offset(n)], bundled_lines, static_cast<uint16_t>(count));
    }
    return;
  }
  uint16_t window[bundled_lines] = {};
  const auto change = [&](int n, int by) {
    if (n < 0 || n >= length) return;
    const uint8_t* const taken = enters + bundle_offset(n);
    for (int i = 0; i < bundled_lines; ++i) window[i] = static_cast<uint16_t>(window[i] + by * taken[i]);
  };
  for (int n = 0; n < size_; ++n) change(n, 1);
  for (int n = 0; n < length; ++n) {
    change(n + size_, 1);
    change(n - size_ - 1, -1);
    std::copy_n(window, bundled_lines, &found_[bundle_offset(n)]);
  }
}

void line_ranks::filter(const line_bundle<uint16_t>& lines, const uint8_t* enters) {
  const int length = lines.length;
  const uint16_t outside = rule_ == rank_rule::HIGHEST ? 0 : 65535;
  const size_t count = bundle_offset(length);
  values_.resize(count);
  const bool extreme = rule_ == rank_rule::LOWEST || rule_ == rank_rule::HIGHEST;
  if (!extreme) entering_.resize(count);
  uint16_t* const entering = extreme ? values_.data() : entering_.data();
  for (int n = 0; n < length; ++n) {
    const uint16_t* const from = lines.in(n);
    uint16_t* const to = entering + bundle_offset(n);
    std::copy_n(from, bundled_lines, to);
    if (!enters) continue;
    const uint8_t* const taken = enters + bundle_offset(n);
    for (int i = 0; i < bundled_lines; ++i) to[i] = taken[i] ? from[i] : outside;
  }

  if (enters || !extreme) count_window(enters, length);
  if (extreme) {
    extremes_.filter_across(entering, bundled_lines, length, bundled_lines);
  } else if (rule_ == rank_rule::MIDDLE) {
    HWY_DYNAMIC_DISPATCH(zemtal_ranks::medians)(entering, found_.data(), length, size_, values_.data());
  } else {
    constexpr float nobody = 1e6;
    reals_.resize(count);
    for (size_t i = 0; i < count; ++i) reals_[i] = enters && !enters[i] ? nobody : entering[i];
    HWY_DYNAMIC_DISPATCH(zemtal_ranks::shares)
    (reals_.data(), length, size_, weights_.data(), static_cast<float>(share_), values_.data());
  }
}
#endif
