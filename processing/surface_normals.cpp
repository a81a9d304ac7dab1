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
  std::vector<seen_mass> place = {{at.x}};
  look_around(at.y, at.z, mask, &place);
  return direction(place[0]);
}

void nearby_mass::look_around(int y, int z, const voxel_mask& mask, std::vector<seen_mass>* places) const {
  if (places->empty()) return;
  const int first = std::max(places->front().x_position - radius_, 0);
  const int last = std::min(places->back().x_position + radius_, mask.width - 1);
  const int width = 2 * radius_ + 1;
  for (int dz = std::max(-radius_, -z); dz <= std::min(radius_, mask.depth - 1 - z); ++dz) {
    for (int dy = std::max(-radius_, -y); dy <= std::min(radius_, mask.height - 1 - y); ++dy) {
      const uint64_t* const bits = mask.row(y + dy, z + dz);
      const sums* const table = row(dy, dz);
      auto place = places->begin();  // the first one that reaches what is left of the row
      for (int i = first / 64; i <= last / 64; ++i) {
        uint64_t left = bits[i] & row_word(i, first, last);
        while (left) {  // run by run
          const int begin = std::countr_zero(left), end = begin + std::countr_one(left >> begin);
          left = end == 64 ? 0 : left >> end << end;
          while (place != places->end() && place->x_position + radius_ < i * 64 + begin) ++place;
          for (auto at = place; at != places->end(); ++at) {
            const int from_place = i * 64 - at->x_position + radius_;
            if (from_place + end <= 0) break;
            const sums &until = table[std::min(from_place + end, width)],
                       &before = table[std::max(from_place + begin, 0)];
            const int64_t weight = until.weight - before.weight;
            at->x += until.way - before.way;
            at->y += weight * dy;
            at->z += weight * dz;
          }
        }
      }
    }
  }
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
      if (abort_wanted()) return;
      to_air.apply(row.classes, row.width(), outside.row(row.y, row.z));
      to_border.apply(row.classes, row.width(), border.row(row.y, row.z));
      near.each_direction(border, row.y, row.z, object, [&](int x, const vector3& direction) {
        row.depth[x] = 0;
        row.grey[x] = normal_code(direction, shortest);
        ++count;
      });
    }
  });
}
