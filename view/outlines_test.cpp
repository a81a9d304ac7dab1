#include "view/outlines.h"

#include "core/global_state.h"
#include "objects/mesh.h"
#include "view/view_testing.h"

TEST_CASE("meshes show where a view looks") {
  view_world world;
  view& where = *world.add("Main");
  MirelMesh mesh;
  const vector3 corner = {0, 0, 0}, x = {1, 0, 0}, y = {0, 1, 0}, z = {0, 0, 1};
  mesh_SLICE_make(&mesh, &where, &corner, &x, &y, &z, nullptr);
  REQUIRE(mesh.vertices.size() == 8);
  for (int k = 0; k < 8; ++k)
    CHECK(mesh.vertices[k] == vector3{double(k & 1), double(k >> 1 & 1), double(k >> 2)});
  mesh.lines[0] = 7;  // a user's
  const auto changes = global_state.scene_changes;
  mesh_SLICE_make(&mesh, &where, &corner, &x, &y, &z, nullptr);
  CHECK(global_state.scene_changes == changes);
  mesh_SLICE_make(&mesh, &where, &corner, &y, &x, &z, nullptr);
  CHECK(global_state.scene_changes != changes);
  CHECK(mesh.lines[0] == 7);

  mesh_FRAME_make(&mesh, &where, &corner, &x, &y, nullptr, nullptr);
  CHECK(mesh.vertices == std::vector<vector3>{corner, x, x + y, y});
  CHECK(mesh.lines == std::vector<int32_t>{0, 1, 2, 3, 0});

  where.vpos = corner;
  where.vdir = z;
  where.vright = x;
  where.vdown = y;
  mesh_CAMPLANE_adjust_to_view(&mesh, &where);
  CHECK(
      mesh.vertices ==
      std::vector<vector3>{{0, 0, 0}, {15, 0, -40}, {-15, 0, -40}, {0, 0, -40}, {0, -10, -40}, {0, -5, -35}});
  CHECK(mesh.linecolors[1].g == 0xcccc);
}
