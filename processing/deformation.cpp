#include "processing/deformation.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <vector>

static constexpr int most_entries = 1024;
static std::vector<deform_entry> stack;  // the last one is its top

// From 0 at -1 over 1 at 0 to 0 at 1.
static double bump(double x) { return x * x * (x * x - 2) + 1; }

vector3 deform_map_none(const deform_entry&, const vector3& point) { return point; }

vector3 deform_map_scale(const deform_entry& entry, const vector3& point) {
  const vector3 d = point - entry.base;
  return entry.base + vector3{d.x * entry.vec.x, d.y * entry.vec.y, d.z * entry.vec.z};
}

vector3 deform_map_move(const deform_entry& entry, const vector3& point) { return point + entry.vec; }

// How much of `vec` the point moves for its distance to the sides.
static double share_between_sides(const deform_entry& entry, const vector3& d) {
  const double s = dot(d, entry.side1), t = dot(d, entry.side2);
  return std::abs(s) <= 1 && std::abs(t) <= 1 ? bump(s) * bump(t) : 0;
}

vector3 deform_map_quad(const deform_entry& entry, const vector3& point) {
  const vector3 d = point - entry.base;
  const double u = dot(d, entry.vec) / dot(entry.vec, entry.vec);
  if (!(u >= 0 && u <= 1)) return point;  // nor without a direction
  return point - 0.5 * bump(2 * u - 1) * share_between_sides(entry, d) * entry.vec;
}

vector3 deform_map_quadlin(const deform_entry& entry, const vector3& point) {
  return point - share_between_sides(entry, point - entry.base) * entry.vec;
}

int deformstack_push(const deform_entry* entry) {
  if (stack.size() >= most_entries) return -1;
  stack.push_back(*entry);
  return 0;
}

int deformstack_settop(const deform_entry* entry) {
  if (stack.empty()) return -1;
  stack.back() = *entry;
  return 0;
}

int deformstack_replacetop(const deform_entry* entry) { return deformstack_settop(entry); }

int deformstack_pop() {
  if (stack.empty()) return -1;
  stack.pop_back();
  return 0;
}

void deformstack_clear() { stack.clear(); }

int deformstack_count() { return static_cast<int>(stack.size()); }

// What is too far away, or no number, lies outside every volume.
static int cut(double coordinate) {
  return std::isnan(coordinate) ? INT_MIN
                                : static_cast<int>(std::clamp<double>(coordinate, INT_MIN, INT_MAX));
}

void deformstack_apply(int position[3]) {
  if (stack.empty()) return;
  vector3 point = {static_cast<double>(position[0]), static_cast<double>(position[1]),
                   static_cast<double>(position[2])};
  for (size_t i = stack.size(); i-- > 0;) point = stack[i].map(stack[i], point);
  position[0] = cut(point.x);
  position[1] = cut(point.y);
  position[2] = cut(point.z);
}
