#include "processing/matrix.h"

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
