// Places and sizes of meshes.
#include <algorithm>
#include <cmath>

#include "objects/mesh.h"

namespace {

constexpr double shortest = 0.01;  // a line that tells a direction, and how far others may leave the plane

// Calls body(from, to) for each segment until it returns false.
template <class Body>
void each_segment(const MirelMesh& mesh, Body&& body) {
  for (size_t i = 1; i < mesh.lines.size(); ++i) {
    const vector3 *const from = mesh.point_at(i - 1), *const to = mesh.point_at(i);
    if (from && to && !body(*from, *to)) return;
  }
}

}  // namespace

const vector3* MirelMesh::point_at(size_t entry) const {
  const int32_t vertex = entry < lines.size() ? lines[entry] : -1;
  return vertex >= 0 && vertex < std::ssize(vertices) ? &vertices[vertex] : nullptr;
}

void MirelMesh::transform(const affine_map& map) {
  for (vector3& vertex : vertices) vertex = map(vertex);
}

vector3 MirelMesh::getcenter() const {
  vector3 sum = {};
  double count = 0.0001;
  for (size_t i = 0; i < lines.size(); ++i) {
    const vector3* const point = point_at(i);
    if (!point) continue;
    sum = sum + *point;
    ++count;
  }
  return 1 / count * sum;
}

int MirelMesh::getbbox(vector3* min, vector3* max) const {
  *min = *max = vertices.empty() ? vector3{} : vertices.front();
  for (const vector3& v : vertices) {
    *min = {std::min(min->x, v.x), std::min(min->y, v.y), std::min(min->z, v.z)};
    *max = {std::max(max->x, v.x), std::max(max->y, v.y), std::max(max->z, v.z)};
  }
  return vertices.empty();
}

// The area that the lines go around tells the plane: two short lines at a flat angle, as outlines have many,
// would leave it to the last digits of their points.
bool MirelMesh::isplanar(vector3* u, vector3* v, vector3* normal) const {
  *u = *v = *normal = {};
  if (lines.empty()) return false;
  constexpr double parallel = 0.9999;
  const vector3 *first = nullptr, *last = nullptr;
  vector3 corner = {}, around = {};
  each_segment(*this, [&](const vector3& from, const vector3& to) {
    if (&from != last) first = &from;  // of another line, which may lie in a parallel plane
    last = &to;
    const vector3 part = cross(from - *first, to - *first);
    around = dot(around, part) < 0 ? around - part : around + part;
    if (length(to - from) <= shortest || length(corner) > 0) return true;
    const vector3 direction = unit_vector(to - from);
    if (length(*u) == 0) *u = direction;
    if (std::abs(dot(*u, direction)) <= parallel) corner = cross(*u, direction);
    return true;
  });
  if (length(corner) == 0) return true;  // all on a line
  *normal = unit_vector(length(around) > shortest * shortest ? around : corner);
  *u = unit_vector(*u - dot(*u, *normal) * *normal);
  *v = cross(*normal, *u);
  bool planar = true;
  each_segment(*this, [&](const vector3& from, const vector3& to) {
    return planar = std::abs(dot(to - from, *normal)) <= shortest;
  });
  return planar;
}

double MirelMesh::area() const {
  vector3 u, v, normal;
  if (!isplanar(&u, &v, &normal)) return -1;
  double twice = 0;
  each_segment(*this, [&](const vector3& from, const vector3& to) {
    twice += (dot(u, from) - dot(u, to)) * (dot(v, from) + dot(v, to));
    return true;
  });
  return std::abs(twice) / 2;
}

int MirelMesh::cog(vector3* result) const {
  vector3 u, v, normal, sum = {};
  vector3 first = {};
  const bool planar = isplanar(&u, &v, &normal);
  double twice_area = 0, x = 0, y = 0;
  int count = 0;
  each_segment(*this, [&](const vector3& from, const vector3& to) {
    const double x0 = dot(u, from), y0 = dot(v, from), x1 = dot(u, to), y1 = dot(v, to);
    const double part = x0 * y1 - y0 * x1;
    twice_area += (x0 - x1) * (y0 + y1);
    x += (x0 + x1) * part;
    y += (y0 + y1) * part;
    sum = sum + from + to;
    if (count++ == 0) first = from;
    return true;
  });
  constexpr double smallest = 0.0001;
  if (planar && std::abs(3 * twice_area) > smallest) {
    *result = x / (3 * twice_area) * u + y / (3 * twice_area) * v + dot(normal, first) * normal;
    return 2;
  }
  if (count > 0) {
    *result = 0.5 / count * sum;
    return 3;
  }
  if (vertices.empty()) return -1;
  *result = vertices.front();
  return 0;
}
