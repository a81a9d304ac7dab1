#include "processing/solids.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

namespace {

const affine_map to_voxel = {{2, 0, 0, 0, 1, 0, 0, 0, 0.5}, {1, 0, -1}};

// Is a point on the inner side of the face between a, b and c, as seen from the fourth corner?
bool is_beside(const vector3& p, const vector3& a, const vector3& b, const vector3& c,
               const vector3& fourth) {
  const vector3 normal = cross(b - a, c - a);
  const double side = dot(normal, p - a), right_side = dot(normal, fourth - a);
  return side * right_side >= -1e-6 * std::abs(right_side) * length(normal);
}

bool is_in(const vector3& p, const vector3& a, const vector3& b, const vector3& c, const vector3& d) {
  return is_beside(p, a, b, c, d) && is_beside(p, b, c, d, a) && is_beside(p, c, d, a, b) &&
         is_beside(p, d, a, b, c);
}

struct empty_mask : voxel_mask {
  empty_mask() : voxel_mask(80, 13, 11) { clear(); }
};

}  // namespace

TEST_CASE("tetrahedra hold the voxels behind all four faces") {
  std::mt19937 random(5);
  int64_t all = 0;
  for (int run = 0; run < 100; ++run) {
    vector3 corners[4], at[4];
    for (vector3& corner : corners) {  // whole numbers, so that voxels lie on the faces
      corner = {random() % 50 - 5.0, random() % 20 - 3.0, random() % 24 + 0.0};
    }
    std::transform(corners, corners + 4, at, to_voxel);
    empty_mask marked;
    voxel_mark_3d_tetraeder(to_voxel, corners, &marked);
    const bool is_flat = std::abs(dot(cross(at[1] - at[0], at[2] - at[0]), at[3] - at[0])) < 1e-6;
    int64_t wrong = 0;
    for (int z = 0; z < 11; ++z) {
      for (int y = 0; y < 13; ++y) {
        for (int x = 0; x < 80; ++x) {
          const vector3 p = {x + 0.0, y + 0.0, z + 0.0};
          wrong += marked.has(x, y, z) != (!is_flat && is_in(p, at[0], at[1], at[2], at[3]));
        }
      }
    }
    CHECK(wrong == 0);
    all += marked.count();
  }
  CHECK(all > 1000);
}

TEST_CASE("tetrahedra without volume mark nothing") {
  const vector3 flat[][4] = {{{0, 0, 0}, {0, 0, 0}, {30, 0, 0}, {0, 10, 20}},
                             {{0, 0, 4}, {10, 0, 4}, {0, 10, 4}, {30, 10, 4}},
                             {{0, 0, 0}, {10, 0, 0}, {0, INFINITY, 0}, {0, 0, 9}}};
  for (const auto& corners : flat) {
    empty_mask marked;
    voxel_mark_3d_tetraeder(to_voxel, corners, &marked);
    CHECK(marked.count() == 0);
  }
}

TEST_CASE("cuboids and prisms are whole") {
  vector3 corners[8] = {{2, 1, 4},  {12, 1, 4},  {12, 9, 4},  {2, 9, 4},
                        {2, 1, 16}, {12, 1, 16}, {12, 9, 16}, {2, 9, 16}};
  empty_mask marked;
  voxel_mark_3d_cuboid(to_voxel, corners, &marked);
  CHECK(marked.count() == 21 * 9 * 7);
  CHECK(marked.has(5, 1, 1));
  CHECK(marked.has(25, 9, 7));

  const vector3 wedge[6] = {corners[0], corners[1], corners[3], corners[4], corners[5], corners[7]};
  const vector3 other[6] = {corners[1], corners[2], corners[3], corners[5], corners[6], corners[7]};
  empty_mask halves;
  voxel_mark_3d_triprism(to_voxel, wedge, &halves);
  CHECK(halves.count() < marked.count() * 6 / 10);
  CHECK_FALSE(halves.has(25, 9, 4));
  voxel_mark_3d_triprism(to_voxel, other, &halves);
  CHECK(halves.count() == marked.count());
}

TEST_CASE("lines end where the mask does") {
  empty_mask marked;
  voxel_mark_3d_line_iv({2, 5, 5}, {7, 5, 5}, &marked);
  CHECK(marked.count() == 6);
  voxel_mark_3d_line_iv({-10, 5, 6}, {1000, 5, 6}, &marked);
  CHECK(marked.count() == 86);
}
