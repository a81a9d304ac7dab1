// Directions in space: their tables, their names and the closest points of two lines.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>

#include "volume/placement.h"

int32_t polartab[65536][4];
uint16_t fast_sqrt_table[65536];

static constexpr int azimuths = 360;
static constexpr int elevations = 181;  // -90 to 90 degrees
static constexpr double degree = M_PI / 180;

void vec_init() {
  for (int i = 0; i < azimuths * elevations; ++i) {
    const int row = i / azimuths;
    const double azimuth = i % azimuths * degree;
    const double elevation = (row - 90) * degree;
    const double direction[] = {std::cos(azimuth) * std::cos(elevation),
                                std::sin(azimuth) * std::cos(elevation), std::sin(elevation)};
    for (int k = 0; k < 3; ++k) polartab[i][k] = static_cast<int32_t>(direction[k] * 4096);
    polartab[i][3] = 0;
  }
  // Codes behind the directions: 356 special values, which carry their number, and some spare ones.
  for (int i = azimuths * elevations; i < 65536; ++i) {
    const int number = i - azimuths * elevations;
    std::fill_n(polartab[i], 4, 0);
    if (number < 356) polartab[i][3] = number;
  }
  for (int i = 0; i < 65536; ++i) fast_sqrt_table[i] = static_cast<uint16_t>(std::sqrt(i / 65536.0) * 65536);
}

void vectopolarindex(const double* vector, int* index, double* length) {
  const double x = vector[0], y = vector[1], z = vector[2];
  *length = std::hypot(x, y, z);
  const double azimuth = x == 0 && y == 0 ? 0 : std::min((std::atan2(-y, -x) + M_PI) / degree, 359.0);
  const double elevation = *length > 0 ? std::asin(std::clamp(z / *length, -1.0, 1.0)) / degree : 90;
  *index = static_cast<int>(azimuth) + azimuths * static_cast<int>(elevation + 90);
}

int vecindex_flip(int index) {
  const int step = index / azimuths;
  if (step >= elevations) return index;
  return (index + 180) % azimuths + azimuths * (elevations - 1 - step);
}

const char* vec_getmaxaxis_str(const double* vector, int mode) {
  static const char* const axes[2][3] = {{"x+", "y+", "z+"}, {"x-", "y-", "z-"}};
  static const char* const patient[2][3] = {{"L", "P", "H"}, {"R", "A", "F"}};
  const double x = vector[0] * vector[0];
  const double y = vector[1] * vector[1];
  const double z = vector[2] * vector[2];
  const int axis = z > x && z > y ? 2 : y > x ? 1 : 0;
  const int negative = vector[axis] < 0;
  return (mode == 'd' ? patient : axes)[negative][axis];
}

// ---- Closest points ----

namespace {

using vec = std::array<double, 3>;

vec from(const double* v) { return {v[0], v[1], v[2]}; }
double dot(const vec& a, const vec& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
vec plus(const vec& a, double factor, const vec& b) {
  return {a[0] + factor * b[0], a[1] + factor * b[1], a[2] + factor * b[2]};
}
vec cross(const vec& a, const vec& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
vec normalised(const vec& v) {
  const double length = std::sqrt(dot(v, v));
  return length > 0 ? vec{v[0] / length, v[1] / length, v[2] / length} : vec{1, 0, 0};
}

}  // namespace

// Both lines are seen from the first one: along its normal towards the second, then across it.
void vec_lfp(const double* p1, const double* d1, const double* p2, const double* d2, double* a, double* b) {
  const vec base = from(p1), along = from(d1), other = from(d2);
  const vec normal = normalised(cross(along, other));
  const double distance = dot(normal, plus(from(p2), -1, base));
  fprintf(stderr, "Distance is %f\n", distance);
  const vec moved = plus(from(p2), -distance, normal);  // line 2, in the plane through line 1
  const vec offset = plus(moved, -1, base);
  fprintf(stderr, "Distance is %f\n", dot(normal, offset));
  const vec across = normalised(cross(along, normal));
  const double height = dot(across, offset), slope = dot(across, other);
  fprintf(stderr, "Planar Distance is %f\nPlanar Distance delta is %f\n", height, slope);

  vec closest = plus(moved, -height / slope, other);
  vec opposite = plus(closest, distance, normal);
  if (slope == 0) {  // parallel lines are equally close everywhere
    opposite = from(p2);
    closest = plus(base, dot(plus(opposite, -1, base), along) / dot(along, along), along);
  }
  for (const vec& point : {closest, opposite}) {
    fprintf(stderr, "LFP: %.2f %.2f %.2f.\n", point[0], point[1], point[2]);
  }
  std::copy(closest.begin(), closest.end(), a);
  std::copy(opposite.begin(), opposite.end(), b);
}
