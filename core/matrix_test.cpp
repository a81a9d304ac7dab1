#include "core/matrix.h"

#include <doctest/doctest.h>

#include <cmath>
#include <limits>
#include <vector>

#include "core/polynomial.h"

using numbers = std::vector<double>;

static void check_near(const numbers& found, const numbers& wanted, double tolerance = 1e-9) {
  REQUIRE(found.size() == wanted.size());
  for (size_t i = 0; i < found.size(); ++i) {
    CAPTURE(i);
    CHECK(std::abs(found[i] - wanted[i]) <= tolerance);
  }
}

TEST_CASE("matrices are multiplied and scaled") {
  const numbers a = {1, 2, 3, 4, 5, 6}, b = {1, 0, 2, -1, 0, 1};
  numbers c(4, 7);
  CHECK(matrix_mult(3, 2, a.data(), 2, 2, b.data(), c.data()) == -1);
  CHECK(c == numbers(4, 7));
  CHECK(matrix_mult(3, 2, a.data(), 2, 3, b.data(), c.data()) == 0);
  CHECK(c == numbers{5, 1, 14, 1});
  numbers v = {3, 4}, zeros = {0, 0};
  CHECK(matrix_normalize(1, 2, v.data()) == 5);
  check_near(v, {0.6, 0.8});
  CHECK(matrix_normalize(2, 1, zeros.data()) == 0);
  CHECK(zeros == numbers{0, 0});
}

TEST_CASE("elimination keeps the determinant") {
  numbers upper = {0, 1, 1, 1}, lower = {1, 1, 1, 0};
  matrix_make_upper_triang(2, 2, upper.data());
  CHECK(upper == numbers{1, 2, 0, -1});
  matrix_make_lower_triang(2, 2, lower.data());
  CHECK(lower == numbers{-1, 0, 2, 1});
  const struct {
    int cols, rows;
    numbers matrix;
    double determinant;
  } cases[] = {
      {2, 2, {0, 1, 1, 0}, -1},
      {3, 3, {2, 0, 1, 1, 0, 4, 5, 0, 6}, 0},
      {3, 3, {0, 0, 2, 0, 3, 1, 4, 1, 1}, -24},
      {2, 1, {1, 2}, 0},  // not square
      {0, 0, {}, 1},
  };
  for (const auto& c : cases)
    CHECK(matrix_determinant(c.cols, c.rows, c.matrix.data()) == doctest::Approx(c.determinant));
}

TEST_CASE("least squares") {
  const numbers steps = {1, 1, 1, 1, 0, 1, 2, 3};  // columns: a constant and a slope
  numbers x(2);
  matrix_solve_svd(4, 2, steps.data(), numbers{1, 3, 5, 7}.data(), x.data());
  check_near(x, {1, 2});
  const numbers twins = {1, 1, 1, 1};  // two equal columns share the answer
  matrix_solve_svd(2, 2, twins.data(), numbers{4, 4}.data(), x.data());
  check_near(x, {2, 2});
  const numbers broken = {1, std::numeric_limits<double>::infinity(), 1, 1};
  matrix_solve_svd(2, 2, broken.data(), numbers{4, 4}.data(), x.data());
  CHECK(std::isnan(x[0]));
}

TEST_CASE("eigenvectors") {
  const struct {
    numbers matrix, values;
  } cases[] = {
      {{1, 0, 0, 0, 3, 0, 0, 0, 2}, {3, 2, 1}},
      {{2, 1, 0, 1, 2, 0, 0, 0, 3}, {3, 3, 1}},                          // one value twice
      {{1, 1, 0, 1, 1, 0, 0, 0, -5}, {2, 0, -5}},                        // a flat one
      {{2e-7, 1e-7, 0, 1e-7, 2e-7, 0, 0, 0, 5e-7}, {5e-7, 3e-7, 1e-7}},  // voxels in metres
      {{2e9, 1e9, 0, 1e9, 2e9, 0, 0, 0, 5e9}, {5e9, 3e9, 1e9}},
      {numbers(9, 0), {0, 0, 0}},
  };
  for (const auto& c : cases) {
    const numbers &matrix = c.matrix, &wanted = c.values;
    CAPTURE(wanted[0]);
    const double size = std::max(std::abs(wanted[0]), std::abs(wanted[2]));
    numbers values(3), vectors(9), image(3);
    CHECK(matrix_get_eigenvalues(3, matrix.data(), values.data(), vectors.data()) == 0);
    check_near(values, wanted, 1e-4 * size);
    for (int i = 0; i < 3; ++i) {
      const double* const v = &vectors[3 * i];
      for (int j = 0; j <= i; ++j) {
        const double* const w = &vectors[3 * j];
        CHECK(std::abs(v[0] * w[0] + v[1] * w[1] + v[2] * w[2] - (i == j)) < 1e-4);
      }
      matrix_mult(3, 3, matrix.data(), 1, 3, v, image.data());
      check_near(image, {values[i] * v[0], values[i] * v[1], values[i] * v[2]}, 1e-4 * size);
    }
  }
  const numbers broken(4, std::nan(""));
  numbers values(2), vectors(4);
  CHECK(matrix_get_eigenvalues(2, broken.data(), values.data(), vectors.data()) == 1);
}

TEST_CASE("eigenvalues as the roots of a polynomial") {
  const numbers matrix = {2, 1, 0, 1, 2, 0, 0, 0, 5};
  numbers values(3), vectors(9);
  CHECK(matrix_get_eigenvalues_via_charpoly(3, matrix.data(), values.data(), vectors.data()) == 0);
  check_near(values, {1, 3, 5});
  check_near({std::abs(vectors[0] + vectors[1]), std::abs(vectors[3] - vectors[4]), std::abs(vectors[8])},
             {0, 0, 1});
  const numbers turn = {0, -1, 1, 0};  // no direction stays
  CHECK(matrix_get_eigenvalues_via_charpoly(2, turn.data(), values.data(), vectors.data()) == 1);
}

TEST_CASE("roots of polynomials") {
  const struct {
    numbers p;
    int steps;
    double root;
  } cases[] = {{{2, -3, 1}, 6, 1}, {{-2, 0, 1}, 0, -std::sqrt(2)}, {{1, 0, 1}, -1, 0}};
  for (const auto& c : cases) {
    double x = 0;
    const int steps = polynomial_newton(2, c.p.data(), &x);
    if (c.steps) CHECK(steps == c.steps);
    if (steps >= 0) CHECK(x == c.root);
  }
}

TEST_CASE("arithmetic of polynomials") {
  numbers p = {2, -3, 1};
  CHECK(polynomial_eval(2, p.data(), 3) == 2);
  polynomial_divide(2, p.data(), 1, numbers{-1, 1}.data());
  CHECK(p == numbers{0, -2, 1});  // no remainder, then t - 2
  polynomial_shift_right(2, p.data(), 1);
  CHECK(p == numbers{-2, 1, 0});
  CHECK(polynomial_addto(2, p.data(), 1, numbers{1, 2}.data(), 3, 1) == 0);
  CHECK(p == numbers{-2, 4, 6});
  CHECK(polynomial_addto(2, p.data(), 2, numbers{1, 2, 3}.data(), 3, 1) == -1);
  CHECK(p == numbers{-2, 4, 6});
  polynomial_derive(2, p.data());
  CHECK(p == numbers{4, 12, 6});
  double* const identity = matrix_get_charpoly(2, numbers{1, 0, 0, 1}.data());
  CHECK(numbers(identity, identity + 3) == numbers{1, -2, 1});
  polynomial_free(identity);
}

TEST_CASE("planes keep their points when these are mapped") {
  const affine_map map = {{2, 0.5, 0, 0, 1, -1, 0.25, 0, 3}, {10, -4, 7}};
  const flat_plane plane = {{1, 2, -0.5}, 3};
  const flat_plane there = mapped(plane, map), back = unmapped(there, map);
  for (const vector3& p : {vector3{0, 0, 0}, vector3{1, 2, 3}, vector3{-5, 0.5, 8}}) {
    check_near({there(map(p)), back(p)}, {plane(p), plane(p)});
  }
}
