#include <doctest/doctest.h>

#include "gui/input_bindings.h"
#include "view/render_testing.h"
#include "volume/volume_object.h"
#include "volume/volume_testing.h"
#include "volume/voxels.h"

namespace {

class current_view : public test_view {
 public:
  current_view() : test_view(8, 8) {
    vdir = {0, 0, 1};
    vright = {1, 0, 0};
    vdown = {0, 1, 0};
    curview = this;
  }
  ~current_view() { curview = nullptr; }
};

}  // namespace

TEST_CASE("the voxel under the pointer") {
  const volume_world world;
  voxelfield* const volume = make_volume("head", sizes(4, 4, 4, 3));
  const ef_vector time = {{0, 0, 0, 2}};
  volume_block<uint16_t>(volume, "Norm", time)(1, 2, 3) = 700;
  volume_block<uint8_t>(volume, "Class", time)(1, 2, 3) = 5;
  current_view where;
  test_renderer& layer = where.add_layer();
  layer.selectedpoint = {{0, 0, 0, 7}};  // the last one shows
  layer.vobject = get_volume_object_void(volume);
  layer.hits()(3, 4) = {(1 << 16) + 0x8000, 2 << 16, 3 << 16};
  layer.pixels()(3, 4) = where.pixels()(3, 4) = {1, 2, 3, 0xffff, 512};

  CHECK(mouse_save_to_globvars(3, 4) == 0);
  const pointer_vars& shown = global_pointer;
  CHECK(shown.voxel.z == 3);
  CHECK(shown.voxel.norm == 700);
  CHECK(shown.voxel.class_value == 5);
  CHECK(std::string(shown.voxel.name) == "head");
  CHECK(shown.pixel.depth == 2);
  CHECK(shown.pixel.b == 3);
  CHECK(shown.coord[0] - shown.basecoord[0] == doctest::Approx(0.5 * volume->scale[0]));

  const screen_marker near_by = {5, 4, 512}, far_away = {14, 4, 512}, hidden = {3, 4, marker_hidden};
  CHECK(mouse_get_markerdistance(&near_by) == 4);
  CHECK(mouse_get_markerdistance(&far_away) == 1000121);
  CHECK(mouse_get_markerdistance(&hidden) == 0x7ffffff);

  // The renderer still points to the volume that it drew.
  voxelfield_destroy(volume);
  CHECK(mouse_save_to_globvars(3, 4) == 0);
  CHECK(shown.voxel.name[0] == 0);
  CHECK(shown.voxel.norm == -1);

  CHECK(mouse_save_to_globvars(8, 4) == 1);
  CHECK(shown.pixel.x == 8);
  CHECK(shown.voxel.x == -1);
}

TEST_CASE("the point in front of the view") {
  const volume_world world;
  current_view where;
  const auto at = [&](int x, int y) {
    mouse_save_to_globvars(x, y);
    return vector_of(global_pointer.glob01);
  };
  where.vwinorigin = {0.5, 0.5, 0};
  where.camgeometry = CAMERA_CENTRAL;
  where.zoom = 200;
  const vector3 widest = at(1, 1);
  where.zoom = 179;
  CHECK(widest == at(1, 1));
  CHECK(widest.x < 0);
  where.camgeometry = CAMERA_FLAT;
  where.zoom = 2;
  CHECK(at(6, 4).x == 0.75);
  where.camgeometry = CAMERA_SPHERIC;
  CHECK(at(6, 4) == vector3{});
}
