#include "processing/solids.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "processing/convex_shape.h"
#include "processing/voxel_walk.h"

// Other workers may mark voxels of the same word.
static void add(uint64_t bits, uint64_t* word) {
  const std::atomic_ref shared(*word);
  if (bits & ~shared.load(std::memory_order_relaxed)) shared.fetch_or(bits, std::memory_order_relaxed);
}

void voxel_mark_3d_line_iv(const voxel_position& from, const voxel_position& to, voxel_mask* marked) {
  const voxels<const uint8_t> space = {nullptr, marked->width, marked->height, marked->depth};
  for_each_voxel_between(from, to, [&](const voxel_position& at) {
    if (contains(space, at)) add(uint64_t{1} << at.x % 64, &marked->row(at.y, at.z)[at.x / 64]);
  });
}

static constexpr double rounding = 1e-6;  // voxels

void voxel_mark_3d_tetraeder(const affine_map& to_voxel, const vector3 (&corners)[4], voxel_mask* marked) {
  vector3 at[4];
  std::transform(corners, corners + 4, at, to_voxel);
  const auto is_finite = [](const vector3& p) { return std::isfinite(p.x + p.y + p.z); };
  if (!std::all_of(at, at + 4, is_finite)) return;
  const auto range = [&](double vector3::*axis, int size) {
    const auto [low, high] = std::minmax({at[0].*axis, at[1].*axis, at[2].*axis, at[3].*axis});
    return std::pair(static_cast<int>(std::ceil(std::clamp(low - rounding, 0.0, size + 0.0))),
                     static_cast<int>(std::floor(std::clamp(high + rounding, -1.0, size - 1.0))));
  };
  const auto [first_column, last_column] = range(&vector3::x, marked->width);
  const auto [first_row, last_row] = range(&vector3::y, marked->height);
  const auto [first_slice, last_slice] = range(&vector3::z, marked->depth);
  // Many small ones lie between voxels.
  if (first_column > last_column || first_row > last_row || first_slice > last_slice) return;

  convex_shape solid;
  for (int i = 0; i < 4; ++i) {
    const vector3 &opposite = at[i], &a = at[(i + 1) % 4], &b = at[(i + 2) % 4], &c = at[(i + 3) % 4];
    const vector3 normal = cross(b - a, c - a);
    const double height = dot(normal, opposite - a) / length(normal);
    if (!(std::abs(height) > rounding)) return;
    const vector3 inwards = std::copysign(1 / length(normal), height) * normal;
    solid.limit({inwards, dot(inwards, a)}, -rounding, std::abs(height) + rounding);
  }
  for (int z = first_slice; z <= last_slice; ++z) {
    for (int y = first_row; y <= last_row; ++y) {
      const auto [first, last] = solid.part_of_row(y, z, marked->width);
      for (int i = first / 64; i <= last / 64 && first <= last; ++i) {
        add(row_word(i, first, last), &marked->row(y, z)[i]);
      }
    }
  }
}

// A solid of tetrahedra, whose corners are given by number.
template <size_t Corners, size_t Parts>
static void mark_parts(const affine_map& to_voxel, const vector3 (&corners)[Corners],
                       const int (&parts)[Parts][4], voxel_mask* marked) {
  for (const auto& [a, b, c, d] : parts) {
    voxel_mark_3d_tetraeder(to_voxel, {corners[a], corners[b], corners[c], corners[d]}, marked);
  }
}

void voxel_mark_3d_triprism(const affine_map& to_voxel, const vector3 (&corners)[6], voxel_mask* marked) {
  static constexpr int parts[][4] = {{0, 1, 2, 3}, {4, 1, 2, 3}, {4, 5, 2, 3}};
  mark_parts(to_voxel, corners, parts, marked);
}

void voxel_mark_3d_cuboid(const affine_map& to_voxel, const vector3 (&corners)[8], voxel_mask* marked) {
  // All around the diagonal from 1 to 7.
  static constexpr int parts[][4] = {{1, 7, 0, 3}, {1, 7, 0, 4}, {1, 7, 5, 4},
                                     {1, 7, 5, 6}, {1, 7, 2, 6}, {1, 7, 2, 3}};
  mark_parts(to_voxel, corners, parts, marked);
}
