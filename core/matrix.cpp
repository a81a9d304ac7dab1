#include "core/matrix.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <new>
#include <numeric>

#include "core/singular_values.h"

static size_t elements(int cols, int rows) { return static_cast<size_t>(cols) * rows; }

double* matrix_alloc(int cols, int rows) { return new (std::nothrow) double[elements(cols, rows)]; }
void matrix_free(double* matrix) { delete[] matrix; }

double* matrix_clone(int cols, int rows, const double* matrix) {
  double* const copy = matrix_alloc(cols, rows);
  if (copy) std::copy_n(matrix, elements(cols, rows), copy);
  return copy;
}

double* matrix_get_submatrix(int cols, int rows, const double* matrix, int skipcol, int skiprow) {
  double* const part = matrix_alloc(cols - 1, rows - 1);
  double* out = part;
  for (int row = 0; part && row < rows; ++row) {
    if (row == skiprow) continue;
    const double* const in = matrix + elements(cols, row);
    out = std::copy_n(in, skipcol, out);
    out = std::copy(in + skipcol + 1, in + cols, out);
  }
  return part;
}

void matrix_zero(int cols, int rows, double* matrix) { std::fill_n(matrix, elements(cols, rows), 0.0); }

void matrix_addto(int cols, int rows, double* a, const double* b) {
  matrix_addto_scaled(cols, rows, a, b, 1);
}

void matrix_addto_scaled(int cols, int rows, double* a, const double* b, double factor) {
  for (size_t i = 0; i < elements(cols, rows); ++i) a[i] += factor * b[i];
}

int matrix_mult(int acols, int arows, const double* a, int bcols, int brows, const double* b, double* c) {
  if (acols != brows) return -1;
  for (int row = 0; row < arows; ++row) {
    for (int column = 0; column < bcols; ++column) {
      double sum = 0;
      for (int i = 0; i < acols; ++i) sum += a[row * acols + i] * b[i * bcols + column];
      c[row * bcols + column] = sum;
    }
  }
  return 0;
}

double matrix_normalize(int cols, int rows, double* matrix) {
  double squares = 0;
  for (size_t i = 0; i < elements(cols, rows); ++i) squares += matrix[i] * matrix[i];
  if (!(squares > 0)) return 0;
  const double norm = std::sqrt(squares);
  for (size_t i = 0; i < elements(cols, rows); ++i) matrix[i] /= norm;
  return norm;
}

void matrix_dump(int cols, int rows, const double* matrix) {
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < cols; ++column) std::fprintf(stderr, " %.3f", *matrix++);
    std::fputc('\n', stderr);
  }
  std::fputc('\n', stderr);
}

// Clears column i of the rows from i on in one direction, with the help of row i. A pivot of 0 is mended by
// adding a row that has none.
static void eliminate(int cols, double* matrix, int i, int end, int step) {
  const auto row = [=](int j) { return matrix + elements(cols, j); };
  double* const pivot = row(i);
  for (int j = i + step; pivot[i] == 0; j += step) {
    if (j == end) return;
    if (row(j)[i] != 0) matrix_addto(cols, 1, pivot, row(j));
  }
  for (int j = i + step; j != end; j += step) {
    matrix_addto_scaled(cols, 1, row(j), pivot, -row(j)[i] / pivot[i]);
  }
}

int matrix_make_upper_triang(int cols, int rows, double* matrix) {
  for (int i = 0; i < std::min(cols, rows); ++i) eliminate(cols, matrix, i, rows, 1);
  return 0;
}

int matrix_make_lower_triang(int cols, int rows, double* matrix) {
  for (int i = std::min(cols, rows) - 1; i >= 0; --i) eliminate(cols, matrix, i, -1, -1);
  return 0;
}

double matrix_determinant(int cols, int rows, const double* matrix) {
  if (cols != rows) return 0;
  double* const copy = matrix_clone(cols, rows, matrix);
  if (!copy) return 0;
  matrix_make_upper_triang(cols, rows, copy);
  double product = 1;
  for (int i = 0; i < rows; ++i) product *= copy[elements(cols, i) + i];
  matrix_free(copy);
  return product;
}

void matrix_invert(const double in[9], double out[9]) {
  // Indices taken modulo 3 give the cofactors their signs.
  const auto cofactor = [in](int row, int column) {
    const int r1 = (row + 1) % 3 * 3, r2 = (row + 2) % 3 * 3;
    const int c1 = (column + 1) % 3, c2 = (column + 2) % 3;
    return in[r1 + c1] * in[r2 + c2] - in[r1 + c2] * in[r2 + c1];
  };
  const double determinant = in[0] * cofactor(0, 0) + in[1] * cofactor(0, 1) + in[2] * cofactor(0, 2);
  for (int i = 0; i < 9; ++i) out[i] = cofactor(i % 3, i / 3) / determinant;
}

affine_map inverse(const affine_map& map) {
  affine_map result = {};
  matrix_invert(map.matrix, result.matrix);
  result.offset = -result.turn(map.offset);
  return result;
}

flat_plane mapped(const flat_plane& plane, const affine_map& map) { return unmapped(plane, inverse(map)); }

void matrix_solve_svd(int m, int n, const double* a, const double* b, double* x) {
  if (m < 1 || n < 1) return matrix_zero(1, std::max(n, 0), x);
  matrix_zero(1, n, x);
  if (!std::all_of(a, a + elements(n, m), [](double number) { return std::isfinite(number); })) {
    std::fill_n(x, n, std::numeric_limits<double>::quiet_NaN());
    return;
  }
  const singular_values parts = decompose(m, n, a);
  for (size_t i = 0; i < parts.values.size(); ++i) {
    const double share = std::inner_product(b, b + m, parts.left_vector(i), 0.0) / parts.values[i];
    matrix_addto_scaled(1, n, x, parts.right_vector(i), share);
  }
}
