#include "core/polynomial.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>

#include "core/log.h"
#include "core/matrix.h"

double* polynomial_alloc(int n) { return matrix_alloc(n + 1, 1); }
void polynomial_free(double* p) { matrix_free(p); }
double* polynomial_clone(int n, const double* p) { return matrix_clone(n + 1, 1, p); }
void polynomial_zero(int n, double* p) { matrix_zero(n + 1, 1, p); }

void polynomial_dump(int n, const double* p) {
  for (int i = n; i >= 0; --i) std::fprintf(stderr, " %.3fx^%d ", p[i], i);
  std::fputc('\n', stderr);
}

// In extended precision: the root finder needs it, and callers of the function get it for free.
static long double value_at(int n, const double* p, long double x) {
  long double sum = 0;
  for (int i = n; i >= 0; --i) sum = sum * x + p[i];
  return sum;
}

double polynomial_eval(int n, const double* p, double x) { return static_cast<double>(value_at(n, p, x)); }

int polynomial_addto(int np, double* p, int nq, const double* q, double factor, int shift) {
  if (np < nq + shift) return -1;
  for (int i = nq; i >= 0; --i) p[i + shift] += factor * q[i];
  return 0;
}

void polynomial_divide(int n, double* p, int m, const double* divisor) {
  for (; n >= m; --n) {
    const double quotient = p[n] / divisor[m];
    for (int k = m; k >= 0; --k) p[n - m + k] -= quotient * divisor[k];
    p[n] = quotient;
  }
}

void polynomial_derive(int n, double* p) {
  for (int i = 0; i < n; ++i) p[i] = (i + 1) * p[i + 1];
}

void polynomial_shift_right(int n, double* p, int k) {
  std::copy(p + k, p + n + 1, p);
  std::fill(p + n - k + 1, p + n + 1, 0.0);
}

int polynomial_newton(int n, const double* p, double* x) {
  constexpr int most_steps = 1000;
  constexpr long double nothing = 1e-20L, nudge = 1e-10L;  // off a place where the curve is level
  const std::unique_ptr<double, void (*)(double*)> slope(polynomial_clone(n, p), polynomial_free);
  *x = 0;
  if (!slope) return -1;
  polynomial_derive(n, slope.get());
  long double at = 0, before = 3286595398578468.0L;
  for (int step = 0; step < most_steps; ++step) {
    const long double value = value_at(n, p, at);
    if (std::abs(value) < nothing) return step;
    const long double rise = value_at(n - 1, slope.get(), at);
    debug_printf(LOG_SYS_MISC, LOG_SEV_JUNK, "Newton: %d f(%g)=%g f'=%g\n", step, static_cast<double>(at),
                 static_cast<double>(value), static_cast<double>(rise));
    at -= std::abs(rise) >= nothing ? value / rise : rise >= 0 ? nudge : -nudge;
    *x = static_cast<double>(at);
    if (at == before || std::isnan(at)) return step;
    before = at;
  }
  return -1;
}
