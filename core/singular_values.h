// Singular values of small matrices, for models that are fitted to data.
#pragma once

#include <cstddef>
#include <vector>

// What a matrix is made of: the sum over i of values[i] * (column i of `left`) * (row i of `right`). What is
// below 1e-11 of the largest value counts as 0 and is left out.
struct singular_values {
  std::vector<double> values;       // the largest first
  std::vector<double> left, right;  // unit vectors, one after the other: as long as a column and as a row

  const double* left_vector(size_t i) const { return left.data() + i * (left.size() / values.size()); }
  const double* right_vector(size_t i) const { return right.data() + i * (right.size() / values.size()); }
};

// The matrix is given column by column. Nothing comes of numbers that are not finite.
singular_values decompose(int rows, int columns, const double* matrix);
