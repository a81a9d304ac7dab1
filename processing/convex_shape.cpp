#include "processing/convex_shape.h"

#include <algorithm>
#include <cmath>

#include "core/parallel.h"

static constexpr double rounding = 1e-9;  // what lies on the surface belongs to the shape

static vector3 point(int x, int y, int z) {
  return {static_cast<double>(x), static_cast<double>(y), static_cast<double>(z)};
}

bool convex_shape::contains(const voxel_position& at) const {
  const vector3 p = point(at.x, at.y, at.z);
  for (const band& each : bands_) {
    const double value = each.along(p);
    if (!(value >= each.from - rounding && value <= each.to + rounding)) return false;
  }
  double sum = 0;
  for (const flat_plane& each : squares_) sum += each(p) * each(p);
  return sum <= 1 + rounding;
}

std::pair<int, int> convex_shape::part_of_row(int y, int z, int width) const {
  const std::pair nothing = {0, -1};
  const vector3 start = point(0, y, z);
  double first = 0, last = width - 1;
  const auto cut = [&](double a, double b) {
    first = std::max(first, std::min(a, b));
    last = std::min(last, std::max(a, b));
  };
  for (const band& each : bands_) {
    const double value = each.along(start), slope = each.along.normal.x;
    const double from = each.from - rounding - value, to = each.to + rounding - value;
    if (from > 0 && to < 0) return nothing;
    if (slope != 0) {
      cut(from / slope, to / slope);
    } else if (from > 0 || to < 0) {
      return nothing;
    }
  }
  // The sum of the squares along the row is a x^2 + 2 b x + c.
  double a = 0, b = 0, c = 0;
  for (const flat_plane& each : squares_) {
    const double value = each(start), slope = each.normal.x;
    a += slope * slope;
    b += slope * value;
    c += value * value;
  }
  if (a > 0) {
    const double closest = -b / a, square = (1 + 2 * rounding - (c - b * b / a)) / a;
    if (!(square >= 0)) return nothing;
    cut(closest - std::sqrt(square), closest + std::sqrt(square));
  } else if (c > 1 + rounding) {
    return nothing;
  }
  if (!(first <= last + 1)) return nothing;
  // The ends may be wrong by rounding errors, but not by a voxel.
  constexpr double doubt = 1e-3;
  int from = std::max(static_cast<int>(std::ceil(first - doubt)), 0);
  int to = std::min(static_cast<int>(std::floor(last + doubt)), width - 1);
  while (from <= to && !contains({from, y, z})) ++from;
  while (from <= to && !contains({to, y, z})) --to;
  return {from, to};
}

void convex_shape::mark(const voxel_mask& members, bool inside, voxel_mask* found) const {
  parallel_slabs(members.depth, [&](int64_t begin, int64_t end, int) {
    for (int z = static_cast<int>(begin); z < end; ++z) {
      for (int y = 0; y < members.height; ++y) {
        const auto [first, last] = part_of_row(y, z, members.width);
        const uint64_t* const from = members.row(y, z);
        uint64_t* const to = found->row(y, z);
        for (size_t i = 0; i < members.words; ++i) {
          const uint64_t part = row_word(static_cast<int>(i), first, last);
          to[i] = from[i] & (inside ? part : ~part);
        }
      }
    }
  });
}
