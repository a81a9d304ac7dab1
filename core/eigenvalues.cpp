#include <stdlib.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <vector>

#include "core/log.h"
#include "core/matrix.h"
#include "core/polynomial.h"

namespace {

using own_numbers = std::unique_ptr<double, void (*)(double*)>;
own_numbers own(double* numbers) { return {numbers, matrix_free}; }

template <class T>
T* row_of(T* matrix, int n, int i) {
  return matrix + static_cast<size_t>(n) * i;
}

double dot(int n, const double* a, const double* b) {
  double sum = 0;
  for (int i = 0; i < n; ++i) sum += a[i] * b[i];
  return sum;
}

// Start vectors for those that the eigenvectors found so far leave nothing of.
class random_vectors {
 public:
  random_vectors() { srand48_r(0, &state_); }
  void fill(int n, double* v) {
    for (int i = 0; i < n; ++i) drand48_r(&state_, &v[i]);
  }

 private:
  drand48_data state_{};
};

// Makes v a unit vector across the first `count` eigenvectors.
void deflate(int n, const double* vectors, int count, double* v, random_vectors& random) {
  for (int j = 0; j < count; ++j) {
    const double* const found = row_of(vectors, n, j);
    matrix_addto_scaled(n, 1, v, found, -dot(n, v, found));
    if (matrix_normalize(n, 1, v) >= 0.00001) continue;
    random.fill(n, v);
    j = -1;
  }
}

}  // namespace

int matrix_get_eigenvalues_iterative(int n, const double* a, double* values, double* vectors) {
  constexpr int most_steps = 1000000;
  const double size = dot(n * n, a, a);
  if (!std::isfinite(size)) {
    std::fill_n(values, n, std::numeric_limits<double>::quiet_NaN());
    matrix_zero(n, n, vectors);
    return 1;
  }
  // Errors of small matrices are small; they must not pass for the right answer. Those of large ones never
  // fall below what rounding leaves.
  const double tolerance = std::max(1e-10 * std::min(1.0, size), 1e-26 * size);
  std::vector<double> image(n);
  random_vectors random;
  for (int i = 0; i < n; ++i) {
    double* const v = row_of(vectors, n, i);
    matrix_zero(n, 1, v);
    v[0] = 1;
    deflate(n, vectors, i, v, random);
    for (int step = 0; step < most_steps; ++step) {
      matrix_mult(n, n, a, 1, n, v, image.data());
      values[i] = dot(n, v, image.data());
      double residual = 0;
      for (int k = 0; k < n; ++k) residual += std::pow(values[i] * v[k] - image[k], 2);
      if (residual < tolerance || residual == 0) break;  // v stays: the image of the value 0 has no direction
      std::copy(image.begin(), image.end(), v);
      matrix_normalize(n, 1, v);
      deflate(n, vectors, i, v, random);
    }
  }
  return 0;
}

int matrix_get_eigenvalues(int n, const double* a, double* values, double* vectors) {
  if (matrix_get_eigenvalues_iterative(n, a, values, vectors) != 0) return 1;
  for (int i = 0; i < n; ++i) {
    for (int j = i + 1; j < n; ++j) {
      if (!(values[j] > values[i])) continue;
      std::swap(values[i], values[j]);
      std::swap_ranges(row_of(vectors, n, i), row_of(vectors, n, i + 1), row_of(vectors, n, j));
    }
  }
  return 0;
}

int matrix_get_eigenvector(int n, const double* a, double lambda, double* vector) {
  const own_numbers copy = own(matrix_clone(n, n, a));
  if (!copy) return 1;
  for (int i = 0; i < n; ++i) copy.get()[i * n + i] -= lambda;
  matrix_make_upper_triang(n, n, copy.get());
  for (int i = n - 1; i >= 0; --i) {
    const double* const row = row_of(copy.get(), n, i);
    const double sum = dot(n - i - 1, row + i + 1, vector + i + 1);
    vector[i] = std::abs(row[i]) > 0.00001 ? -sum / row[i] : 1;
  }
  matrix_normalize(n, 1, vector);
  return 0;
}

double* matrix_get_detpoly(int n, const double* a, const double* b) {
  own_numbers sum = own(polynomial_alloc(n));
  if (!sum) return nullptr;
  polynomial_zero(n, sum.get());
  if (n == 0) *sum = 1;
  for (int i = 0; i < n; ++i) {  // along the first row
    const own_numbers a_minor = own(matrix_get_submatrix(n, n, a, i, 0));
    const own_numbers b_minor = own(matrix_get_submatrix(n, n, b, i, 0));
    if (!a_minor || !b_minor) return nullptr;
    const own_numbers minor = own(matrix_get_detpoly(n - 1, a_minor.get(), b_minor.get()));
    if (!minor) return nullptr;
    const double sign = i % 2 ? -1 : 1;
    polynomial_addto(n, sum.get(), n - 1, minor.get(), sign * a[i], 0);
    polynomial_addto(n, sum.get(), n - 1, minor.get(), sign * b[i], 1);
  }
  return sum.release();
}

double* matrix_get_charpoly(int n, const double* a) {
  const own_numbers minus_one = own(matrix_alloc(n, n));
  if (!minus_one) return nullptr;
  matrix_zero(n, n, minus_one.get());
  for (int i = 0; i < n; ++i) minus_one.get()[i * n + i] = -1;
  return matrix_get_detpoly(n, a, minus_one.get());
}

int matrix_get_eigenvalues_via_charpoly(int n, const double* a, double* values, double* vectors) {
  const own_numbers polynomial = own(matrix_get_charpoly(n, a));
  if (!polynomial) return 1;
  double* const p = polynomial.get();
  for (int i = 0; i < n; ++i) {
    const int degree = n - i;
    double root = 0;
    if (polynomial_newton(degree, p, &root) < 0) return 1;
    const double factor[] = {-root, 1};
    polynomial_divide(degree, p, 1, factor);
    debug_printf(LOG_SYS_MISC, LOG_SEV_JUNK, "root %g, remainder %g\n", root, p[0]);
    polynomial_shift_right(degree, p, 1);
    values[i] = root;
    if (matrix_get_eigenvector(n, a, root, row_of(vectors, n, i)) != 0) return 1;
  }
  return 0;
}
