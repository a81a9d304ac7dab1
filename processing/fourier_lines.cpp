#include "processing/fourier_lines.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/fourier_lines.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace fourier::HWY_NAMESPACE {

using number = eight_numbers;

// The short transforms, in place. With the parts swapped they go the other way round.
static HWY_INLINE void turn(number (&re)[2], number (&im)[2]) {
  const number a = re[1], b = im[1];
  re[1] = re[0] - a;
  im[1] = im[0] - b;
  re[0] += a;
  im[0] += b;
}

static HWY_INLINE void turn(number (&re)[3], number (&im)[3]) {
  constexpr double sine = std::numbers::sqrt3 / 2;
  const number sum_re = re[1] + re[2], sum_im = im[1] + im[2];
  const number across_re = sine * (im[1] - im[2]), across_im = sine * (re[2] - re[1]);
  const number middle_re = re[0] - 0.5 * sum_re, middle_im = im[0] - 0.5 * sum_im;
  re[0] += sum_re;
  im[0] += sum_im;
  re[1] = middle_re + across_re;
  im[1] = middle_im + across_im;
  re[2] = middle_re - across_re;
  im[2] = middle_im - across_im;
}

static HWY_INLINE void turn(number (&re)[4], number (&im)[4]) {
  const number even_re = re[0] + re[2], even_im = im[0] + im[2];
  const number odd_re = re[1] + re[3], odd_im = im[1] + im[3];
  const number apart_re = re[0] - re[2], apart_im = im[0] - im[2];
  const number across_re = im[1] - im[3], across_im = re[3] - re[1];
  re[0] = even_re + odd_re;
  im[0] = even_im + odd_im;
  re[1] = apart_re + across_re;
  im[1] = apart_im + across_im;
  re[2] = even_re - odd_re;
  im[2] = even_im - odd_im;
  re[3] = apart_re - across_re;
  im[3] = apart_im - across_im;
}

static HWY_INLINE void turn(number (&re)[5], number (&im)[5]) {
  constexpr double cosine1 = 0.30901699437494742410, cosine2 = -0.80901699437494742410;
  constexpr double sine1 = 0.95105651629515357212, sine2 = 0.58778525229247312917;
  const number near_re = re[1] + re[4], near_im = im[1] + im[4];
  const number far_re = re[2] + re[3], far_im = im[2] + im[3];
  const number near_across = re[4] - re[1], near_up = im[1] - im[4];
  const number far_across = re[3] - re[2], far_up = im[2] - im[3];
  const number first_re = re[0] + cosine1 * near_re + cosine2 * far_re;
  const number first_im = im[0] + cosine1 * near_im + cosine2 * far_im;
  const number second_re = re[0] + cosine2 * near_re + cosine1 * far_re;
  const number second_im = im[0] + cosine2 * near_im + cosine1 * far_im;
  const number first_up = sine1 * near_up + sine2 * far_up,
               first_across = sine1 * near_across + sine2 * far_across;
  const number second_up = sine2 * near_up - sine1 * far_up,
               second_across = sine2 * near_across - sine1 * far_across;
  re[0] += near_re + far_re;
  im[0] += near_im + far_im;
  re[1] = first_re + first_up;
  im[1] = first_im + first_across;
  re[4] = first_re - first_up;
  im[4] = first_im - first_across;
  re[2] = second_re + second_up;
  im[2] = second_im + second_across;
  re[3] = second_re - second_up;
  im[3] = second_im - second_across;
}

template <int Radix>
static HWY_INLINE void split(const fourier_lines::stage& how, int length, eight_points* line) {
  const ptrdiff_t step = how.part / Radix, numbers = 2 * Radix - 2;
  for (eight_points *part = line, *const end = line + length; part != end; part += how.part) {
    const double* turns = how.turns.data();
    for (ptrdiff_t i = 0; i < step; ++i, turns += numbers) {
      number re[Radix], im[Radix];
#pragma GCC unroll 5
      for (ptrdiff_t k = 0; k < Radix; ++k) {
        re[k] = part[i + k * step].real;
        im[k] = part[i + k * step].imaginary;
      }
      turn(re, im);
      part[i] = {re[0], im[0]};
#pragma GCC unroll 5
      for (ptrdiff_t k = 1; k < Radix; ++k) {
        const double cosine = turns[2 * k - 2], sine = turns[2 * k - 1];
        part[i + k * step] = {re[k] * cosine + im[k] * sine, im[k] * cosine - re[k] * sine};
      }
    }
  }
}

template <int Radix>
static HWY_INLINE void unite(const fourier_lines::stage& how, int length, eight_points* line) {
  const ptrdiff_t step = how.part / Radix, numbers = 2 * Radix - 2;
  for (eight_points *part = line, *const end = line + length; part != end; part += how.part) {
    const double* turns = how.turns.data();
    for (ptrdiff_t i = 0; i < step; ++i, turns += numbers) {
      number re[Radix], im[Radix];
      re[0] = part[i].real;
      im[0] = part[i].imaginary;
#pragma GCC unroll 5
      for (ptrdiff_t k = 1; k < Radix; ++k) {
        const double cosine = turns[2 * k - 2], sine = turns[2 * k - 1];
        const eight_points& from = part[i + k * step];
        re[k] = from.real * cosine - from.imaginary * sine;
        im[k] = from.imaginary * cosine + from.real * sine;
      }
      turn(im, re);
#pragma GCC unroll 5
      for (ptrdiff_t k = 0; k < Radix; ++k) part[i + k * step] = {re[k], im[k]};
    }
  }
}

static void split_all(const std::vector<fourier_lines::stage>& stages, int length, eight_points* line) {
  for (const fourier_lines::stage& how : stages) {
    if (how.radix == 4) split<4>(how, length, line);
    if (how.radix == 2) split<2>(how, length, line);
    if (how.radix == 3) split<3>(how, length, line);
    if (how.radix == 5) split<5>(how, length, line);
  }
}

static void unite_all(const std::vector<fourier_lines::stage>& stages, int length, eight_points* line) {
  for (auto how = stages.rbegin(); how != stages.rend(); ++how) {
    if (how->radix == 4) unite<4>(*how, length, line);
    if (how->radix == 2) unite<2>(*how, length, line);
    if (how->radix == 3) unite<3>(*how, length, line);
    if (how->radix == 5) unite<5>(*how, length, line);
  }
}

}  // namespace fourier::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace fourier {
HWY_EXPORT(split_all);
HWY_EXPORT(unite_all);
}  // namespace fourier

static std::vector<int> small_factors(int number) {
  std::vector<int> factors;
  for (const int factor : {4, 2, 3, 5}) {
    for (; number % factor == 0; number /= factor) factors.push_back(factor);
  }
  return number == 1 ? factors : std::vector<int>();
}

fourier_lines::fourier_lines(int shortest) : length_(std::max(shortest, 2)) {
  while (small_factors(length_).empty()) ++length_;
  int part = length_;
  for (const int radix : small_factors(length_)) {
    stage& made = stages_.emplace_back(stage{radix, part});
    for (int i = 0; i < part / radix; ++i) {
      for (int k = 1; k < radix; ++k) {
        const double angle = 2 * std::numbers::pi * (i * k % part) / part;
        made.turns.push_back(std::cos(angle));
        made.turns.push_back(std::sin(angle));
      }
    }
    part /= radix;
  }
  for (int place = 0; place < length_; ++place) {
    int frequency = 0, stride = 1;
    for (const stage& each : stages_) {
      frequency += stride * (place % each.part / (each.part / each.radix));
      stride *= each.radix;
    }
    frequencies_.push_back(frequency);
  }
}

void fourier_lines::into_waves(eight_points* line) const {
  HWY_DYNAMIC_DISPATCH(fourier::split_all)(stages_, length_, line);
}

void fourier_lines::out_of_waves(eight_points* line) const {
  HWY_DYNAMIC_DISPATCH(fourier::unite_all)(stages_, length_, line);
}
#endif
