// Vectors of three doubles: positions and directions in world, view or voxel coordinates.
#pragma once

#include <cmath>

struct vector3 {
  double x, y, z;

  bool operator==(const vector3&) const = default;
};

constexpr vector3 operator+(const vector3& a, const vector3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr vector3 operator-(const vector3& a, const vector3& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr vector3 operator-(const vector3& v) { return {-v.x, -v.y, -v.z}; }
constexpr vector3 operator*(double factor, const vector3& v) {
  return {factor * v.x, factor * v.y, factor * v.z};
}
constexpr double dot(const vector3& a, const vector3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr vector3 cross(const vector3& a, const vector3& b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline double length(const vector3& v) { return std::sqrt(dot(v, v)); }
// Of length 1 and the same direction; what has none gives the other one.
inline vector3 unit_vector(const vector3& v, const vector3& otherwise = {1, 0, 0}) {
  const double size = length(v);
  return size > 0 ? 1 / size * v : otherwise;
}
constexpr vector3 vector_of(const double* values) { return {values[0], values[1], values[2]}; }
// Matrices are 3 x 3, row by row.
constexpr vector3 matrix_times(const double* matrix, const vector3& v) {
  return {matrix[0] * v.x + matrix[1] * v.y + matrix[2] * v.z,
          matrix[3] * v.x + matrix[4] * v.y + matrix[5] * v.z,
          matrix[6] * v.x + matrix[7] * v.y + matrix[8] * v.z};
}

// Maps a point p to matrix * p + offset, as from the voxels of a volume into the world.
struct affine_map {
  double matrix[9];
  vector3 offset;

  vector3 turn(const vector3& v) const { return matrix_times(matrix, v); }  // for directions
  vector3 operator()(const vector3& p) const { return turn(p) + offset; }
};

// The points p with dot(normal, p) = distance.
struct flat_plane {
  vector3 normal;
  double distance;

  double operator()(const vector3& p) const { return dot(normal, p) - distance; }  // positive on one side
};
// The same plane before its points were mapped: that in the voxels of a volume for one in the world, if `map`
// leads from there into the world. The value of a point is the same in both.
constexpr flat_plane unmapped(const flat_plane& plane, const affine_map& map) {
  const double *const m = map.matrix, x = plane.normal.x, y = plane.normal.y, z = plane.normal.z;
  return {{m[0] * x + m[3] * y + m[6] * z, m[1] * x + m[4] * y + m[7] * z, m[2] * x + m[5] * y + m[8] * z},
          plane.distance - dot(plane.normal, map.offset)};
}

constexpr affine_map moved_by(const vector3& way) { return {{1, 0, 0, 0, 1, 0, 0, 0, 1}, way}; }
// The matrix about a centre, which stays in its place.
constexpr affine_map about(const vector3& centre, const double (&matrix)[9]) {
  affine_map map = {};
  for (int i = 0; i < 9; ++i) map.matrix[i] = matrix[i];
  map.offset = centre - matrix_times(matrix, centre);
  return map;
}
