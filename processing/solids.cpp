#include "processing/solids.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <optional>
#include <span>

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

namespace {

constexpr double rounding = 1e-6;  // voxels

bool is_finite(const vector3& p) { return std::isfinite(p.x + p.y + p.z); }

struct voxel_box {
  voxel_position first, last;
};

bool all_marked(const voxel_box& box, const voxel_mask& marked) {
  const int words[] = {box.first.x / 64, box.last.x / 64};
  for (int z = box.first.z; z <= box.last.z; ++z) {
    for (int y = box.first.y; y <= box.last.y; ++y) {
      for (int i = words[0]; i <= words[1]; ++i) {
        const std::atomic_ref shared(marked.row(y, z)[i]);
        if (row_word(i, box.first.x, box.last.x) & ~shared.load(std::memory_order_relaxed)) return false;
      }
    }
  }
  return true;
}

// The voxels around some points. None if there is nothing left to mark: many small solids lie between voxels,
// or where others were.
std::optional<voxel_box> space_around(std::span<const vector3> points, const voxel_mask& marked) {
  vector3 low = points[0], high = points[0];
  for (const vector3& p : points) {
    low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
  }
  const auto first = [](double at, int size) {
    return static_cast<int>(std::ceil(std::clamp(at - rounding, 0.0, size + 0.0)));
  };
  const auto last = [](double at, int size) {
    return static_cast<int>(std::floor(std::clamp(at + rounding, -1.0, size - 1.0)));
  };
  const voxel_box box = {
      {first(low.x, marked.width), first(low.y, marked.height), first(low.z, marked.depth)},
      {last(high.x, marked.width), last(high.y, marked.height), last(high.z, marked.depth)}};
  if (box.first.x > box.last.x || all_marked(box, marked)) return {};
  return box;
}

void mark_tetrahedron(const vector3 (&at)[4], voxel_mask* marked) {
  if (!std::all_of(at, at + 4, is_finite)) return;
  const std::optional<voxel_box> box = space_around(at, *marked);
  if (!box) return;
  convex_shape solid;
  for (int i = 0; i < 4; ++i) {
    const vector3 &opposite = at[i], &a = at[(i + 1) % 4], &b = at[(i + 2) % 4], &c = at[(i + 3) % 4];
    const vector3 normal = cross(b - a, c - a);
    const double height = dot(normal, opposite - a) / length(normal);
    if (!(std::abs(height) > rounding)) return;
    const vector3 inwards = std::copysign(1 / length(normal), height) * normal;
    solid.limit({inwards, dot(inwards, a)}, -rounding, std::abs(height) + rounding);
  }
  for (int z = box->first.z; z <= box->last.z; ++z) {
    for (int y = box->first.y; y <= box->last.y; ++y) {
      const auto [first, last] = solid.part_of_row(y, z, marked->width);
      for (int i = first / 64; i <= last / 64 && first <= last; ++i) {
        add(row_word(i, first, last), &marked->row(y, z)[i]);
      }
    }
  }
}

// A solid of tetrahedra, whose corners are given by number.
template <size_t Corners, size_t Parts>
void mark_parts(const affine_map& to_voxel, const vector3 (&corners)[Corners], const int (&parts)[Parts][4],
                voxel_mask* marked) {
  vector3 at[Corners];
  std::transform(corners, corners + Corners, at, to_voxel);
  if (std::all_of(at, at + Corners, is_finite) && !space_around(at, *marked)) return;
  for (const auto& [a, b, c, d] : parts) mark_tetrahedron({at[a], at[b], at[c], at[d]}, marked);
}

}  // namespace

void voxel_mark_3d_tetraeder(const affine_map& to_voxel, const vector3 (&corners)[4], voxel_mask* marked) {
  mark_parts(to_voxel, corners, {{0, 1, 2, 3}}, marked);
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
