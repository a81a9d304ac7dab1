#include "processing/surface_normals.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

#include "processing/mask_growth.h"
#include "volume/placement.h"

nearby_mass::nearby_mass(double sigma, int radius) : radius_(std::max(radius, 0)) {
  // The nearest neighbours weigh most. Relative to them even what is very light is exact to 2^-40, and
  // 161^3 voxels still fit.
  const double falloff = 1 / (2 * sigma * sigma), heaviest = std::exp(-falloff);
  const auto weight = [&](int squared) {
    return squared == 0 || !(heaviest > 0)
               ? int64_t{0}
               : std::llround(0x1p40 * std::exp(-falloff * (squared - 1)) / std::sqrt(squared));
  };
  while (radius_ > 0 && weight(radius_ * radius_) == 0) --radius_;
  unit_ = heaviest * 0x1p-40;
  rows_.reserve(static_cast<size_t>(radius_ + 1) * (radius_ + 2) / 2 * (2 * radius_ + 2));
  for (int a = 0; a <= radius_; ++a) {
    for (int b = 0; b <= a; ++b) {
      sums sum;
      rows_.push_back(sum);
      for (int dx = -radius_; dx <= radius_; ++dx) {
        const int64_t each = weight(dx * dx + a * a + b * b);
        sum.weight += each;
        sum.way += each * dx;
        rows_.push_back(sum);
      }
    }
  }
}

const nearby_mass::sums* nearby_mass::row(int dy, int dz) const {
  const int a = std::max(std::abs(dy), std::abs(dz)), b = std::min(std::abs(dy), std::abs(dz));
  return rows_.data() + static_cast<size_t>(a * (a + 1) / 2 + b) * (2 * radius_ + 2);
}

vector3 nearby_mass::direction_from(const voxel_position& at, const voxel_mask& mask) const {
  const int first = std::max(at.x - radius_, 0), last = std::min(at.x + radius_, mask.width - 1);
  int64_t x = 0, y = 0, z = 0;
  for (int dz = std::max(-radius_, -at.z); dz <= std::min(radius_, mask.depth - 1 - at.z); ++dz) {
    int64_t weight = 0;
    for (int dy = std::max(-radius_, -at.y); dy <= std::min(radius_, mask.height - 1 - at.y); ++dy) {
      const uint64_t* const bits = mask.row(at.y + dy, at.z + dz);
      sums found;
      for (int i = first / 64; i <= last / 64; ++i) {
        uint64_t left = bits[i] & row_word(i, first, last);
        if (!left) continue;
        const sums* const here = row(dy, dz) + (i * 64 - at.x + radius_);
        while (left) {  // run by run
          const int begin = std::countr_zero(left), end = begin + std::countr_one(left >> begin);
          found.weight += here[end].weight - here[begin].weight;
          found.way += here[end].way - here[begin].way;
          left = end == 64 ? 0 : left >> end << end;
        }
      }
      x += found.way;
      y += found.weight * dy;
      weight += found.weight;
    }
    z += weight * dz;
  }
  return {static_cast<double>(x) * unit_, static_cast<double>(y) * unit_, static_cast<double>(z) * unit_};
}

uint16_t normal_code(const vector3& direction, double shortest) {
  int code = 0;
  double length = 0;
  vectopolarindex(&direction.x, &code, &length);
  if (length < shortest) code = static_cast<int>(65491 - 50 * length / shortest);
  return static_cast<uint16_t>(code);
}

int64_t voxel_create_normals(const voxel_block& block, uint8_t target, double sigma, int radius,
                             double shortest) {
  const char* const title = "Create normals";
  const nearby_mass near(sigma, radius);
  const voxel_mask object(block.classes, class_selection::only(2));
  const voxel_mask outside(block.classes, class_selection::only(0));
  voxel_mask border(block.classes, class_selection::only(2));
  for (int axis = 0; axis < 3; ++axis) grow_mask(title, &border, nullptr, axis, 1, GROW_UP | GROW_DOWN);
  border.keep(outside);
  if (operation_aborted()) return 0;

  const class_change to_air(1), to_border(target);
  return each_slice(title, {block}, int64_t{0}, [&](const slice_rows& slice, int64_t& count) {
    for (const voxel_row& row : slice) {
      to_air.apply(row.classes, row.width(), outside.row(row.y, row.z));
      to_border.apply(row.classes, row.width(), border.row(row.y, row.z));
      border.each_in_row(row.y, row.z, [&](int x) {
        row.depth[x] = 0;
        row.grey[x] = normal_code(near.direction_from({x, row.y, row.z}, object), shortest);
        ++count;
      });
    }
  });
}
