#include "processing/surface_normals.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdlib>

#include "processing/mask_growth.h"
#include "processing/mass_waves.h"
#include "volume/placement.h"

nearby_mass::nearby_mass(double sigma, int radius) : radius_(std::max(radius, 0)) {
  // The nearest neighbours weigh most. Relative to them even what is very light is exact to 2^-40, and
  // 161^3 voxels still fit.
  const double falloff = 1 / (2 * sigma * sigma);
  heaviest_ = std::exp(-falloff);
  const auto weight = [&](int squared) {
    return squared == 0 || !(heaviest_ > 0)
               ? int64_t{0}
               : std::llround(1 / unit * std::exp(-falloff * (squared - 1)) / std::sqrt(squared));
  };
  while (radius_ > 0 && weight(radius_ * radius_) == 0) --radius_;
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

double nearby_mass::weight(int x, int y, int z) const {
  if (x > radius_ || y > radius_ || z > radius_) return 0;
  const sums* const until = row(y, z) + radius_ + x;
  return unit * static_cast<double>(until[1].weight - until[0].weight);
}

std::vector<vector3> nearby_mass::directions_from(const std::vector<int>& places, int y, int z,
                                                  const voxel_mask& mask) const {
  struct seen_mass {
    int x_position;
    int64_t x = 0, y = 0, z = 0;
  };
  std::vector<seen_mass> seen;
  seen.reserve(places.size());
  for (const int x : places) seen.push_back({x});
  const int first = std::max(places.front() - radius_, 0);
  const int last = std::min(places.back() + radius_, mask.width - 1);
  const int width = 2 * radius_ + 1;
  for (int dz = std::max(-radius_, -z); dz <= std::min(radius_, mask.depth - 1 - z); ++dz) {
    for (int dy = std::max(-radius_, -y); dy <= std::min(radius_, mask.height - 1 - y); ++dy) {
      const uint64_t* const bits = mask.row(y + dy, z + dz);
      const sums* const table = row(dy, dz);
      auto place = seen.begin();  // the first one that reaches what is left of the row
      for (int i = first / 64; i <= last / 64; ++i) {
        uint64_t left = bits[i] & row_word(i, first, last);
        while (left) {  // run by run
          const int begin = std::countr_zero(left), end = begin + std::countr_one(left >> begin);
          left = end == 64 ? 0 : left >> end << end;
          while (place != seen.end() && place->x_position + radius_ < i * 64 + begin) ++place;
          for (auto at = place; at != seen.end(); ++at) {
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
  const double one = heaviest_ * unit;
  std::vector<vector3> directions;
  directions.reserve(seen.size());
  for (const seen_mass& sum : seen) {
    directions.push_back({static_cast<double>(sum.x) * one, static_cast<double>(sum.y) * one,
                          static_cast<double>(sum.z) * one});
  }
  return directions;
}

// In nanoseconds of a processor, roughly.
static double cost_of_rows(const nearby_mass& near, const voxel_mask& from, const voxel_mask& mask) {
  std::atomic<int64_t> runs{0};
  parallel_slabs(mask.depth, [&](int64_t first, int64_t last, int) {
    int64_t mine = 0;
    for (int z = static_cast<int>(first); z < last; ++z) {
      for (int y = 0; y < mask.height; ++y) {
        uint64_t before = 0;
        for (size_t i = 0; i < mask.words; ++i) {
          const uint64_t word = mask.row(y, z)[i];
          mine += std::popcount(word & ~(word << 1 | before));
          before = word >> 63;
        }
      }
    }
    runs += mine;
  });
  const double side = 2 * near.radius() + 1, rows = 1.0 * mask.height * mask.depth;
  const double runs_of_row = static_cast<double>(runs) / rows;
  const double met = std::min(runs_of_row, 1.0) + runs_of_row * std::min(side / mask.width, 1.0);
  return static_cast<double>(from.count()) * std::min(side, mask.height + 0.0) *
         std::min(side, mask.depth + 0.0) * (1 + 4 * met);
}

static double cost_of_waves(const nearby_mass& near, const voxel_mask& from) {
  const auto length = [&](int size) { return size + std::min(near.radius() + 0.0, size - 1.0); };
  return 25 * length(from.width) * length(from.height) * length(from.depth) +
         200 * static_cast<double>(from.count());
}

mass_directions::mass_directions(const char* title, const nearby_mass& near, const voxel_mask& from,
                                 const voxel_mask& mask)
    : near_(near), from_(from), mask_(mask) {
  if (cost_of_rows(near, from, mask) < cost_of_waves(near, from)) return;
  first_of_row_ = {0};
  for (int z = 0; z < from.depth; ++z) {
    for (int y = 0; y < from.height; ++y) {
      first_of_row_.push_back(first_of_row_.back() + count_marked(from.row(y, z), from.words));
    }
  }
  sums_.emplace(first_of_row_.back());
  parallel_slabs(first_of_row_.back(), [this](int64_t first, int64_t last, int) {
    std::fill(sums_->data() + first, sums_->data() + last, vector3{});
  });
  sum_by_waves(title, near, from, mask, first_of_row_.data(), sums_->data());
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
  const mass_directions towards(title, near, border, object);
  if (operation_aborted()) return 0;

  const class_change to_air(1), to_border(target);
  return each_slice(title, {block}, int64_t{0}, [&](const slice_rows& slice, int64_t& count) {
    for (const voxel_row& row : slice) {
      if (abort_wanted()) return;
      to_air.apply(row.classes, row.width(), outside.row(row.y, row.z));
      to_border.apply(row.classes, row.width(), border.row(row.y, row.z));
      towards.each(row.y, row.z, [&](int x, const vector3& direction) {
        row.depth[x] = 0;
        row.grey[x] = normal_code(direction, shortest);
        ++count;
      });
    }
  });
}
