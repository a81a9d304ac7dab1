#include "processing/series_fit.h"

#include <algorithm>
#include <vector>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/series_fit.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace series_fit::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

// Calls body(x) for vectors that cover `count` series; the last one overlaps the one before it.
template <class Body>
HWY_INLINE void for_vectors(int count, int lanes, Body&& body) {
  for (int x = 0; x < count; x += lanes) body(std::min(x, count - lanes));
}

// Series are padded to a whole vector.
static int lanes_of_floats() { return static_cast<int>(hn::Lanes(hn::ScalableTag<float>())); }

// A few rows at a time, so that the sums are seldom read and written, and the rows are still read in order.
static void sum_samples(std::span<const uint16_t* const> samples, int count, uint32_t* sums) {
  const hn::ScalableTag<uint32_t> tag;
  const hn::Rebind<uint16_t, decltype(tag)> grey;
  const int lanes = static_cast<int>(hn::Lanes(tag));
  constexpr size_t together = 8;
  while (!samples.empty()) {
    const auto rows = samples.first(std::min(together, samples.size()));
    samples = samples.subspan(rows.size());
    int x = 0;
    for (; x + lanes <= count; x += lanes) {
      auto sum = hn::LoadU(tag, sums + x);
      for (const uint16_t* const row : rows) sum = hn::Add(sum, hn::PromoteTo(tag, hn::LoadU(grey, row + x)));
      hn::StoreU(sum, tag, sums + x);
    }
    for (; x < count; ++x)
      for (const uint16_t* const row : rows) sums[x] += row[x];
  }
}

template <bool Largest>
HWY_INLINE void find_extremes(std::span<const uint16_t* const> samples, int count, uint16_t* value,
                              uint16_t* which) {
  const hn::ScalableTag<uint16_t> tag;
  const int lanes = static_cast<int>(hn::Lanes(tag));
  constexpr size_t together = 8;
  for (size_t first = 0; first < samples.size(); first += together) {
    const size_t end = std::min(first + together, samples.size());
    int x = 0;
    for (; x + lanes <= count; x += lanes) {
      auto best = hn::LoadU(tag, value + x), found = hn::LoadU(tag, which + x);
      for (size_t i = first; i < end; ++i) {
        const auto sample = hn::LoadU(tag, samples[i] + x);
        const auto better = Largest ? hn::Gt(sample, best) : hn::Lt(sample, best);
        found = hn::IfThenElse(better, hn::Set(tag, static_cast<uint16_t>(i)), found);
        best = Largest ? hn::Max(sample, best) : hn::Min(sample, best);
      }
      hn::StoreU(best, tag, value + x);
      hn::StoreU(found, tag, which + x);
    }
    for (; x < count; ++x) {
      for (size_t i = first; i < end; ++i) {
        const uint16_t sample = samples[i][x];
        if (Largest ? sample <= value[x] : sample >= value[x]) continue;
        value[x] = sample;
        which[x] = static_cast<uint16_t>(i);
      }
    }
  }
}

static void find_largest(std::span<const uint16_t* const> samples, int count, uint16_t* value,
                         uint16_t* which) {
  find_extremes<true>(samples, count, value, which);
}
static void find_smallest(std::span<const uint16_t* const> samples, int count, uint16_t* value,
                          uint16_t* which) {
  find_extremes<false>(samples, count, value, which);
}

// Of numbers from 1 on, as exact as floats are, without a division. What is left of a number without a power
// of two lies between 2/3 and 4/3.
template <class Vector>
HWY_INLINE Vector logarithm(Vector value) {
  const hn::DFromV<Vector> tag;
  const hn::RebindToSigned<decltype(tag)> whole;
  const auto number = [&](float x) HWY_ATTR { return hn::Set(tag, x); };
  const auto bits = hn::BitCast(whole, value);
  const auto exponent = hn::ShiftRight<23>(hn::Sub(bits, hn::Set(whole, 0x3f2aaaab)));
  const Vector f = hn::Sub(hn::BitCast(tag, hn::Sub(bits, hn::ShiftLeft<23>(exponent))), number(1));
  const Vector s = hn::Mul(f, f);
  Vector even = hn::MulAdd(number(-0.130310059F), s, number(-0.121483512F));
  Vector odd = hn::MulAdd(number(0.140869141F), s, number(0.139814854F));
  even = hn::MulAdd(even, s, number(-0.166846126F));
  odd = hn::MulAdd(odd, s, number(0.200120345F));
  even = hn::MulAdd(even, s, number(-0.249996200F));
  Vector sum = hn::MulAdd(odd, f, even);
  sum = hn::MulAdd(sum, f, number(0.333331972F));
  sum = hn::MulAdd(sum, f, number(-0.5F));
  return hn::MulAdd(hn::ConvertTo(tag, exponent), number(0.693147182F), hn::MulAdd(sum, s, f));
}

static void sum_tensors(std::span<const uint16_t* const> samples, const float* inverse, const float* s0,
                        int count, float* result) {
  const hn::ScalableTag<float> tag;
  const hn::Rebind<int32_t, decltype(tag)> whole;
  const hn::Rebind<uint16_t, decltype(tag)> grey;
  for_vectors(count, static_cast<int>(hn::Lanes(tag)), [&](int x) {
    const auto zero = hn::Zero(tag), one = hn::Set(tag, 1.0f), unweighted = hn::LoadU(tag, s0 + x);
    const auto start = logarithm(hn::Max(unweighted, one));
    auto d0 = zero, d1 = zero, d2 = zero, d3 = zero, d4 = zero, d5 = zero, darkest = unweighted;
    const float* weight = inverse;
    for (const uint16_t* const sample : samples) {
      const auto value = hn::ConvertTo(tag, hn::PromoteTo(whole, hn::LoadU(grey, sample + x)));
      darkest = hn::Min(darkest, value);
      const auto y = hn::Max(hn::Sub(start, logarithm(hn::Max(value, one))), zero);
      d0 = hn::MulAdd(hn::Set(tag, weight[0]), y, d0);
      d1 = hn::MulAdd(hn::Set(tag, weight[1]), y, d1);
      d2 = hn::MulAdd(hn::Set(tag, weight[2]), y, d2);
      d3 = hn::MulAdd(hn::Set(tag, weight[3]), y, d3);
      d4 = hn::MulAdd(hn::Set(tag, weight[4]), y, d4);
      d5 = hn::MulAdd(hn::Set(tag, weight[5]), y, d5);
      weight += 6;
    }
    const auto seen = hn::Gt(darkest, zero);
    int row = 0;
    for (const auto& d : {d0, d1, d2, d3, d4, d5})
      hn::StoreU(hn::IfThenElseZero(seen, d), tag, result + static_cast<ptrdiff_t>(row++) * count + x);
  });
}

// Four columns at a time stay in registers.
template <int Columns>
static void sum_columns(std::span<const uint16_t* const> samples, const double* weights, int stride,
                        int count, double* sums, double* squares) {
  const hn::ScalableTag<double> tag;
  const hn::Rebind<int32_t, decltype(tag)> whole;
  const hn::Rebind<uint16_t, decltype(tag)> grey;
  for_vectors(count, static_cast<int>(hn::Lanes(tag)), [&](int x) {
    const auto zero = hn::Zero(tag);
    auto s0 = zero, s1 = zero, s2 = zero, s3 = zero, square = zero;
    const double* weight = weights;
    for (const uint16_t* const sample : samples) {
      const auto value = hn::PromoteTo(tag, hn::PromoteTo(whole, hn::LoadU(grey, sample + x)));
      if (squares) square = hn::MulAdd(value, value, square);
      s0 = hn::MulAdd(hn::Set(tag, weight[0]), value, s0);
      if constexpr (Columns > 1) s1 = hn::MulAdd(hn::Set(tag, weight[1]), value, s1);
      if constexpr (Columns > 2) s2 = hn::MulAdd(hn::Set(tag, weight[2]), value, s2);
      if constexpr (Columns > 3) s3 = hn::MulAdd(hn::Set(tag, weight[3]), value, s3);
      weight += stride;
    }
    if (squares) hn::StoreU(square, tag, squares + x);
    hn::StoreU(s0, tag, sums + x);
    if constexpr (Columns > 1) hn::StoreU(s1, tag, sums + count + x);
    if constexpr (Columns > 2) hn::StoreU(s2, tag, sums + 2 * static_cast<ptrdiff_t>(count) + x);
    if constexpr (Columns > 3) hn::StoreU(s3, tag, sums + 3 * static_cast<ptrdiff_t>(count) + x);
  });
}

static void sum_products(std::span<const uint16_t* const> samples, const double* weights, int columns,
                         int count, double* sums, double* squares) {
  for (int first = 0; first < columns; first += 4, squares = nullptr) {
    double* const to = sums + static_cast<ptrdiff_t>(first) * count;
    const auto run = [&](auto sum) { sum(samples, weights + first, columns, count, to, squares); };
    if (columns - first == 1)
      run(sum_columns<1>);
    else if (columns - first == 2)
      run(sum_columns<2>);
    else if (columns - first == 3)
      run(sum_columns<3>);
    else
      run(sum_columns<4>);
  }
}

}  // namespace series_fit::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace series_fit {

HWY_EXPORT(lanes_of_floats);
HWY_EXPORT(sum_samples);
HWY_EXPORT(find_largest);
HWY_EXPORT(find_smallest);
HWY_EXPORT(sum_tensors);
HWY_EXPORT(sum_products);

namespace {

// The samples as they are, or, when they are fewer than a vector holds, with room behind them.
class wide_samples {
 public:
  wide_samples(std::span<const uint16_t* const> samples, int count) : rows_(samples), count_(count) {
    const int lanes = HWY_DYNAMIC_DISPATCH(lanes_of_floats)();
    if (count >= lanes) return;
    count_ = lanes;
    copies_.resize(samples.size() * lanes);
    for (size_t i = 0; i < samples.size(); ++i) {
      std::copy_n(samples[i], count, &copies_[i * lanes]);
      moved_.push_back(&copies_[i * lanes]);
    }
    rows_ = moved_;
  }
  std::span<const uint16_t* const> rows() const { return rows_; }
  int count() const { return count_; }

 private:
  std::span<const uint16_t* const> rows_;
  int count_;
  std::vector<uint16_t> copies_;
  std::vector<const uint16_t*> moved_;
};

// Rows of `from` numbers each become rows of `to`.
template <class T>
void narrow(const std::vector<T>& wide, int from, int to, T* result) {
  for (size_t row = 0; row * from < wide.size(); ++row) std::copy_n(&wide[row * from], to, result + row * to);
}

}  // namespace

void add(std::span<const uint16_t* const> samples, int count, uint32_t* sums) {
  HWY_DYNAMIC_DISPATCH(sum_samples)(samples, count, sums);
}

void find_extreme(std::span<const uint16_t* const> samples, bool largest, int count, uint16_t* value,
                  uint16_t* which) {
  std::copy_n(samples[0], count, value);
  std::fill_n(which, count, uint16_t{0});
  if (largest)
    HWY_DYNAMIC_DISPATCH(find_largest)(samples, count, value, which);
  else
    HWY_DYNAMIC_DISPATCH(find_smallest)(samples, count, value, which);
}

void tensors(std::span<const uint16_t* const> samples, const float* inverse, const float* s0, int count,
             float* result) {
  const wide_samples wide(samples, count);
  const auto run = HWY_DYNAMIC_DISPATCH(sum_tensors);
  if (wide.count() == count) return run(samples, inverse, s0, count, result);
  std::vector<float> start(wide.count()), sums(6 * static_cast<size_t>(wide.count()));
  std::copy_n(s0, count, start.data());
  run(wide.rows(), inverse, start.data(), wide.count(), sums.data());
  narrow(sums, wide.count(), count, result);
}

void products(std::span<const uint16_t* const> samples, const double* weights, int columns, int count,
              double* sums, double* squares) {
  const wide_samples wide(samples, count);
  const auto run = HWY_DYNAMIC_DISPATCH(sum_products);
  if (wide.count() == count) return run(samples, weights, columns, count, sums, squares);
  std::vector<double> wide_sums(static_cast<size_t>(columns) * wide.count()), wide_squares(wide.count());
  run(wide.rows(), weights, columns, wide.count(), wide_sums.data(), wide_squares.data());
  narrow(wide_sums, wide.count(), count, sums);
  narrow(wide_squares, wide.count(), count, squares);
}

}  // namespace series_fit
#endif
