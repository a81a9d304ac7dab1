// The weight of a neighbour is computed where it is needed: a table of all differences would not stay in the
// cache. Both gaussians share one power of two, whose fraction a polynomial yields.
#include "processing/weighted_rows.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/weighted_rows.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>
// After it:
#include <hwy/contrib/math/math-inl.h>

HWY_BEFORE_NAMESPACE();
namespace weighted_rows::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::CappedTag<float, 16> tag;
using vec = hn::Vec<decltype(tag)>;

static HWY_INLINE vec all(float value) { return hn::Set(tag, value); }

// Calls body(x) for vectors that cover the row in whole groups.
template <class Body>
static HWY_INLINE void for_vectors(int width, Body&& body) {
  for (int x = 0; x < width; x += static_cast<int>(hn::Lanes(tag))) body(x);
}

// 2^x for x up to 0; hardly anything below 2^-126.
template <class Vector>
static HWY_INLINE Vector power_of_two(Vector x) {
  const hn::DFromV<Vector> reals;
  const hn::RebindToSigned<decltype(reals)> whole;
  const auto number = [&](float value) HWY_ATTR { return hn::Set(reals, value); };
  const Vector shift = number(12582912);  // behind it a sum has no fraction
  x = hn::Max(x, number(-126));
  const Vector sum = hn::Add(x, shift);
  const Vector f = hn::Sub(x, hn::Sub(sum, shift));  // -0.5 to 0.5
  Vector p = hn::MulAdd(f, number(0.00132647272F), number(0.00967151266F));
  p = hn::MulAdd(p, f, number(0.0555073374F));
  p = hn::MulAdd(p, f, number(0.240222421F));
  p = hn::MulAdd(p, f, number(0.693146978F));
  p = hn::MulAdd(p, f, number(1));
  const auto exponent = hn::ShiftLeft<23>(hn::BitCast(whole, sum));
  return hn::BitCast(reals, hn::Add(hn::BitCast(whole, p), exponent));
}

static HWY_INLINE vec weight_at(vec difference, vec falloff, float weight) {
  return hn::MulAdd(hn::Mul(difference, difference), falloff, all(weight));
}

static void add_similar_here(similar_neighbours neighbours, const float* centres, int width, float falloff,
                             float* weights, float* differences) {
  const vec fall = all(falloff);
  const size_t lanes = hn::Lanes(tag);
  for (int x = 0; x < width; x += static_cast<int>(2 * lanes)) {  // two vectors hide each other's delays
    const vec centre0 = hn::LoadU(tag, centres + x), centre1 = hn::LoadU(tag, centres + x + lanes);
    vec weight0 = hn::LoadU(tag, weights + x), weight1 = hn::LoadU(tag, weights + x + lanes);
    vec sum0 = hn::LoadU(tag, differences + x), sum1 = hn::LoadU(tag, differences + x + lanes);
    for (const neighbour<float>& each : neighbours) {
      const vec d0 = hn::Sub(hn::LoadU(tag, each.row + x), centre0);
      const vec d1 = hn::Sub(hn::LoadU(tag, each.row + x + lanes), centre1);
      const vec w0 = power_of_two(weight_at(d0, fall, each.weight));
      const vec w1 = power_of_two(weight_at(d1, fall, each.weight));
      weight0 = hn::Add(weight0, w0);
      weight1 = hn::Add(weight1, w1);
      sum0 = hn::MulAdd(w0, d0, sum0);
      sum1 = hn::MulAdd(w1, d1, sum1);
    }
    hn::StoreU(weight0, tag, weights + x);
    hn::StoreU(weight1, tag, weights + x + lanes);
    hn::StoreU(sum0, tag, differences + x);
    hn::StoreU(sum1, tag, differences + x + lanes);
  }
}

static void mean_similar_here(similar_neighbours neighbours, const float* centres, int width, float falloff,
                              centre_values rule, float* means) {
  const vec fall = all(falloff);
  for_vectors(width, [&](int x) {
    const vec centre = hn::LoadU(tag, centres + x);
    const auto difference = [&](const neighbour<float>& each) {
      return hn::Sub(hn::LoadU(tag, each.row + x), centre);
    };
    vec largest = hn::Zero(tag);
    if (rule == anywhere) {
      largest = all(-HUGE_VALF);
      for (const auto& each : neighbours) {
        largest = hn::Max(largest, weight_at(difference(each), fall, each.weight));
      }
    }
    vec weight = hn::Zero(tag), sum = weight;
    for (const auto& each : neighbours) {
      const vec d = difference(each);
      const vec w = power_of_two(hn::Sub(weight_at(d, fall, each.weight), largest));
      weight = hn::Add(weight, w);
      sum = hn::MulAdd(w, d, sum);
    }
    hn::StoreU(hn::Div(sum, weight), tag, means + x);
  });
}

static void mean_by_vote_here(similar_neighbours neighbours, const float* centres, int width, float falloff,
                              float dead, voting rule, float* means) {
  const vec fall = all(falloff), zero = hn::Zero(tag);
  const vec above = all(dead), below = all(-dead);
  struct group_sum {
    vec weight, sum;
    HWY_INLINE void add(vec w, vec d) {
      weight = hn::Add(weight, w);
      sum = hn::MulAdd(w, d, sum);
    }
  };
  for_vectors(width, [&](int x) {
    const vec centre = hn::LoadU(tag, centres + x);
    group_sum lower = {zero, zero}, middle = lower, upper = lower;  // what the means are taken of
    vec lower_votes = zero, upper_votes = zero, votes = zero;
    for (const auto& each : neighbours) {
      const vec d = hn::Sub(hn::LoadU(tag, each.row + x), centre);
      const vec w = power_of_two(weight_at(d, fall, each.weight));
      const auto is_lower = hn::Lt(d, below), is_upper = hn::Gt(d, above);
      const vec w_lower = hn::IfThenElseZero(is_lower, w), w_upper = hn::IfThenElseZero(is_upper, w);
      votes = hn::Add(votes, w);
      lower_votes = hn::Add(lower_votes, w_lower);
      upper_votes = hn::Add(upper_votes, w_upper);
      const auto is_middle = hn::And(hn::Ge(d, below), hn::Le(d, above));
      if (rule == groups) {
        lower.add(w_lower, d);
        upper.add(w_upper, d);
        middle.add(hn::IfThenElseZero(is_middle, w), d);
      } else {
        lower.add(hn::IfThenElseZero(hn::Lt(d, zero), w), d);
        upper.add(hn::IfThenElseZero(hn::Gt(d, zero), w), d);
        middle.add(hn::IfThenElseZero(is_middle, all(1)), d);
      }
    }
    const vec half = hn::Mul(votes, all(0.5F));
    const auto lower_wins = hn::Gt(lower_votes, half), upper_wins = hn::Gt(upper_votes, half);
    const auto chosen = [&](vec low, vec mid, vec up) {
      return hn::IfThenElse(lower_wins, low, hn::IfThenElse(upper_wins, up, mid));
    };
    hn::StoreU(
        hn::Div(chosen(lower.sum, middle.sum, upper.sum), chosen(lower.weight, middle.weight, upper.weight)),
        tag, means + x);
  });
}

static void mean_of_runs_here(rows before, rows behind, const float* centres, int width, float tolerance,
                              float* means) {
  const vec limit = all(tolerance);
  for_vectors(width, [&](int x) {
    const vec centre = hn::LoadU(tag, centres + x);
    vec count = hn::Zero(tag), sum = count;  // whole numbers that floats hold exactly
    for (const rows& side : {before, behind}) {
      vec still = all(1);
      for (const float* const row : side) {
        const vec d = hn::Sub(hn::LoadU(tag, row + x), centre);
        still = hn::IfThenElseZero(hn::Le(hn::Abs(d), limit), still);
        if (hn::AllTrue(tag, hn::Eq(still, hn::Zero(tag)))) break;
        count = hn::Add(count, still);
        sum = hn::MulAdd(still, d, sum);
      }
    }
    const vec mean = hn::Floor(hn::Div(sum, count));
    const auto too_large = hn::Gt(hn::Mul(mean, count), sum);  // the division was rounded up
    hn::StoreU(hn::IfThenElse(too_large, hn::Sub(mean, all(1)), mean), tag, means + x);
  });
}

static void mean_of_reals_here(std::span<const neighbour_of_reals> neighbours, const double* centres,
                               int width, double difference_width, double* means) {
  const hn::CappedTag<double, 8> exact;
  const auto relative = hn::Set(exact, 1 / difference_width);
  const auto least = hn::Set(exact, -700), half = hn::Set(exact, -0.5);
  for (int x = 0; x < width; x += static_cast<int>(hn::Lanes(exact))) {
    const auto centre = hn::LoadU(exact, centres + x);
    auto weight = hn::Zero(exact), sum = weight;
    for (const neighbour_of_reals& each : neighbours) {
      const auto d = hn::Sub(hn::LoadU(exact, each.row + x), centre);
      const auto widths = hn::Mul(d, relative);
      const auto exponent = hn::Max(hn::Mul(hn::Mul(widths, widths), half), least);
      const auto w = hn::Mul(hn::Set(exact, each.weight), hn::Exp(exact, exponent));
      weight = hn::Add(weight, w);
      sum = hn::MulAdd(w, d, sum);
    }
    hn::StoreU(hn::Div(sum, weight), exact, means + x);
  }
}

static void add_exactly_here(std::span<const neighbour<double>> neighbours, const float* centres, int width,
                             weight_shape shape, double difference_width, double* sums) {
  const hn::CappedTag<double, 8> exact;
  const hn::Rebind<float, decltype(exact)> reals;
  // weight(value, difference) in single precision: exactly 1 where all values are equal.
  const auto add = [&](const auto& weight) {
    for (int x = 0; x < width; x += static_cast<int>(hn::Lanes(exact))) {
      const auto centre = hn::LoadU(reals, centres + x);
      auto sum = hn::LoadU(exact, sums + x);
      for (const neighbour<double>& each : neighbours) {
        const auto value = hn::LoadU(reals, each.row + x);
        const auto here = weight(value, hn::Sub(value, centre));
        sum = hn::MulAdd(hn::Set(exact, each.weight), here, sum);
      }
      hn::StoreU(sum, exact, sums + x);
    }
  };
  if (shape == weight_shape::SOFT_THRESHOLD) {
    const auto limit = hn::Set(exact, difference_width);
    return add([=](auto value, auto difference) {
      const auto d = hn::PromoteTo(exact, difference);
      const auto beyond = hn::Max(hn::Sub(hn::Abs(d), limit), hn::Zero(exact));
      return hn::Mul(hn::CopySign(beyond, d), hn::PromoteTo(exact, value));
    });
  }
  const bool gaussian = shape == weight_shape::GAUSSIAN;
  const float linear = static_cast<float>(std::max(-0.5 * std::numbers::log2e / difference_width, -1e30));
  const auto factor = hn::Set(reals, gaussian ? weighted_rows::falloff(difference_width) : linear);
  add([=](auto, auto d) {
    const auto distance = gaussian ? hn::Mul(d, d) : hn::Abs(d);
    return hn::PromoteTo(exact, power_of_two(hn::Mul(distance, factor)));
  });
}

static void add_weighted_here(const double* first, ptrdiff_t step, std::span<const double> weights, int width,
                              double* sums) {
  const hn::CappedTag<double, 8> exact;
  const size_t lanes = hn::Lanes(exact);
  for (int x = 0; x < width; x += static_cast<int>(4 * lanes)) {  // four vectors hide each other's delays
    auto sum0 = hn::Zero(exact), sum1 = sum0, sum2 = sum0, sum3 = sum0;
    const double* row = first + x;
    for (const double weight : weights) {
      const auto w = hn::Set(exact, weight);
      sum0 = hn::MulAdd(w, hn::LoadU(exact, row), sum0);
      sum1 = hn::MulAdd(w, hn::LoadU(exact, row + lanes), sum1);
      sum2 = hn::MulAdd(w, hn::LoadU(exact, row + 2 * lanes), sum2);
      sum3 = hn::MulAdd(w, hn::LoadU(exact, row + 3 * lanes), sum3);
      row += step;
    }
    hn::StoreU(sum0, exact, sums + x);
    hn::StoreU(sum1, exact, sums + x + lanes);
    hn::StoreU(sum2, exact, sums + x + 2 * lanes);
    hn::StoreU(sum3, exact, sums + x + 3 * lanes);
  }
}

}  // namespace weighted_rows::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace weighted_rows {

HWY_EXPORT(add_similar_here);
HWY_EXPORT(mean_similar_here);
HWY_EXPORT(mean_by_vote_here);
HWY_EXPORT(mean_of_runs_here);
HWY_EXPORT(mean_of_reals_here);
HWY_EXPORT(add_exactly_here);
HWY_EXPORT(add_weighted_here);

float logarithm(double weight) { return static_cast<float>(std::max(std::log2(weight), -1e30)); }

float falloff(double width) {
  return static_cast<float>(std::max(-0.5 * std::numbers::log2e / (width * width), -1e30));
}

void add_similar(similar_neighbours neighbours, const float* centres, int width, float falloff,
                 float* weights, float* differences) {
  HWY_DYNAMIC_DISPATCH(add_similar_here)(neighbours, centres, width, falloff, weights, differences);
}

void mean_similar(similar_neighbours neighbours, const float* centres, int width, float falloff,
                  centre_values rule, float* means) {
  HWY_DYNAMIC_DISPATCH(mean_similar_here)(neighbours, centres, width, falloff, rule, means);
}

void mean_similar(std::span<const neighbour_of_reals> neighbours, const double* centres, int width,
                  double difference_width, double* means) {
  HWY_DYNAMIC_DISPATCH(mean_of_reals_here)(neighbours, centres, width, difference_width, means);
}

void mean_by_vote(similar_neighbours neighbours, const float* centres, int width, float falloff, float dead,
                  voting rule, float* means) {
  HWY_DYNAMIC_DISPATCH(mean_by_vote_here)(neighbours, centres, width, falloff, dead, rule, means);
}

void mean_of_runs(rows before, rows behind, const float* centres, int width, float tolerance, float* means) {
  HWY_DYNAMIC_DISPATCH(mean_of_runs_here)(before, behind, centres, width, tolerance, means);
}

void add_exactly(std::span<const neighbour<double>> neighbours, const float* centres, int width,
                 weight_shape shape, double difference_width, double* sums) {
  HWY_DYNAMIC_DISPATCH(add_exactly_here)(neighbours, centres, width, shape, difference_width, sums);
}

void add_weighted(const double* first, ptrdiff_t step, std::span<const double> weights, int width,
                  double* sums) {
  HWY_DYNAMIC_DISPATCH(add_weighted_here)(first, step, weights, width, sums);
}

}  // namespace weighted_rows
#endif
