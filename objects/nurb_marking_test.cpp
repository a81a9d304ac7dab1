#include "objects/nurb_marking.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "objects/spline.h"
#include "objects/tristrip.h"
#include "volume/field_testing.h"

namespace {

const affine_map twice_as_fine = {{2, 0, 0, 0, 2, 0, 0, 0, 2}, {1, 1, 1}};

// Straight, with corners at 0 and `size` along each dimension.
std::unique_ptr<nurb> make_block(int dims, double size) {
  const int counts[] = {3, 3, 3}, lengths[] = {6, 6, 6};
  std::unique_ptr<nurb> object(nurb_alloc(dims, lengths, counts));
  REQUIRE(object);
  const double scale = size / 100;
  nurb_transform(object.get(), {{scale, 0, 0, 0, scale, 0, 0, 0, scale}, {0, 0, 0}});
  return object;
}

struct marks : voxel_mask {
  marks() : voxel_mask(70, 60, 50) { clear(); }
  int64_t count_where(bool (*where)(int x, int y, int z)) const {
    int64_t sum = 0;
    each([&](const voxel_position& at) { sum += where(at.x, at.y, at.z); });
    return sum;
  }
};

}  // namespace

TEST_CASE("solids are filled without gaps") {
  const auto block = make_block(3, 20.3);
  with_workers([&] {
    marks found;
    nurb_mark_volume(*block, twice_as_fine, &found);
    CHECK(found.count() == 41 * 41 * 41);  // 1 to 41.6
    CHECK(found.has(1, 1, 1));
    CHECK(found.has(41, 41, 41));
  });
  std::ranges::fill(block->grid, 70);  // too many samples to have them all at once
  marks found;
  nurb_mark_volume(*block, twice_as_fine, &found);
  CHECK(found.count() == 41 * 41 * 41);
  found.clear();
  nurb_mark_surfaces(*block, twice_as_fine, NURB_OUTER_SHEETS, -0.5, 0.5, &found);
  // Across an axis the faces take the voxels 0 to 2, 41 and 42. Three of these belong to other faces, too.
  CHECK(found.count() == 3 * 5 * 41 * 41 - 3 * 3 * 3 * 41 + 3 * 3 * 3);
  found.clear();
  nurb_mark_volume(*make_block(2, 20), twice_as_fine, &found);
  CHECK(found.count() == 0);
}

TEST_CASE("sheets are as thick as they are told") {
  const auto sheet = make_block(2, 20.3);
  with_workers([&] {
    marks found;
    nurb_mark_surfaces(*sheet, twice_as_fine, NURB_INNER_SHEETS, -1, 1, &found);
    CHECK(found.count() == 0);  // a surface is its own outer sheet
    nurb_mark_surfaces(*sheet, twice_as_fine, NURB_OUTER_SHEETS, 0.6, 2.1, &found);
    CHECK(found.count() == 41 * 41 * 3);  // from 2.2 to 5.2
    CHECK(found.has(20, 20, 3));
    CHECK(found.has(20, 20, 5));
  });
}

TEST_CASE("strips are sheets without gaps at their folds") {
  tristrip folded;  // a flat half and an upright one, with the edge at y = z = 10
  folded.vertices = {{10, 30, 10}, {30, 30, 10}, {10, 10, 10}, {30, 10, 10}, {10, 10, 30}, {30, 10, 30}};
  folded.strip = {0, 1, 2, 3, 4, 5};
  with_workers([&] {
    marks found;
    tristrip_mark(folded, moved_by({}), 0, 2, &found);
    CHECK(found.has(20, 25, 9));  // on the outer side
    CHECK(found.has(20, 9, 25));
    CHECK(found.has(20, 9, 9));
    CHECK_FALSE(found.has(20, 25, 11));
    CHECK_FALSE(found.has(20, 25, 7));
  });
}

TEST_CASE("a patch has the shape of its NURBS object") {
  spline patch;
  patch.points[1][2].z = 90;
  const nurb same = nurb_of(patch);
  for (const double u : {0.0, 0.3, 0.9}) {
    CHECK(length(nurb_get_point(same, {u, 0.7, 0}) - spline_get_cubic_3d(patch, u, 0.7)) < 1e-9);
  }
}

TEST_CASE("lines lie where the flags say") {
  const auto sheet = make_block(2, 20.3);
  marks edges, all;
  nurb_mark_lines(*sheet, twice_as_fine, NURB_EDGE_LINES, &edges);
  CHECK(edges.count() == 160);
  const auto on_edge = [](int x, int y, int z) { return z == 1 && (x == 1 || x == 41 || y == 1 || y == 41); };
  CHECK(edges.count_where(on_edge) == 160);
  nurb_mark_lines(*sheet, twice_as_fine, NURB_EDGE_LINES | NURB_FACE_LINES, &all);
  CHECK(all.count() > 700);
  CHECK(all.count_where([](int, int, int z) { return z == 1; }) == all.count());

  marks inside;  // what has an end outside is left out as a whole
  nurb_mark_lines(*make_block(1, 50), twice_as_fine, NURB_EDGE_LINES, &inside);
  CHECK(inside.count() > 50);
  CHECK(inside.count() < 69);
}
