// Rotation matrices from angles, and back.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/matrix.h"
#include "volume/placement.h"

static constexpr double degree = M_PI / 180;

void mat_get_turnmat(const char* axis, double angle, double* matrix) {
  for (int i = 0; i < 9; ++i) matrix[i] = i % 4 == 0;
  // Rows and columns that the rotation mixes.
  const size_t first = axis[0] == 'x' ? 1 : 0;
  const size_t second = axis[0] == 'z' ? 1 : 2;
  if (axis[0] < 'x' || axis[0] > 'z') return;
  matrix[4 * first] = matrix[4 * second] = std::cos(angle);
  matrix[3 * first + second] = std::sin(angle);
  matrix[3 * second + first] = -std::sin(angle);
}

int matrix_make_turnmatrix(double a, double b, double c, double* matrix) {
  double x[9], y[9], z[9], zy[9];
  mat_get_turnmat("x", a, x);
  mat_get_turnmat("y", b, y);
  mat_get_turnmat("z", c, z);
  matrix_mult(3, 3, z, 3, 3, y, zy);
  return matrix_mult(3, 3, zy, 3, 3, x, matrix);
}

int euler_to_tmatrix(double x, double y, double z, double* matrix) {
  const double sx = std::sin(x * degree), cx = std::cos(x * degree);
  const double sy = std::sin(y * degree), cy = std::cos(y * degree);
  const double sz = std::sin(z * degree), cz = std::cos(z * degree);
  const double rows[3][3] = {{cy * cz, cy * sz, -sy},
                             {sx * sy * cz - cx * sz, sx * sy * sz + cx * cz, sx * cy},
                             {cx * sy * cz + sx * sz, cx * sy * sz - sx * cz, cx * cy}};
  memcpy(matrix, rows, sizeof rows);
  return 0;
}

int tmatrix_to_euler(const double* m, double* angles) {
  angles[1] = -std::asin(std::clamp(m[2], -1.0, 1.0)) / degree;
  if (std::abs(angles[1]) <= 89.9) {
    angles[0] = std::atan2(m[5], m[8]) / degree;
    angles[2] = std::atan2(m[1], m[0]) / degree;
  } else {  // x and z turn about the same axis
    angles[0] = 0;
    angles[2] = std::atan2(-m[3], m[4]) / degree;
  }
  for (int i = 0; i < 3; ++i) {
    if (angles[i] < 0) angles[i] += 360;
    if (angles[i] >= 360) angles[i] = 0;  // from a negative angle next to 0
  }
  return 0;
}
