// What is drawn over a picture lies where the rays found it.
#include "view/projection.h"
#include "modules/renderer_common/plain_rays_testing.h"

TEST_CASE("points on a ray are projected to its pixel") {
  view_world world;
  const staged_module module("renderer", "class");
  voxelfield* const volume = make_volume("v", sizes(20, 30, 10));
  volume->scale[2] = 2.5;
  voxel_make_matrix(volume);
  view* const where = world.add_current("Main");
  where->vpos = {10, -60, 12};
  where->vdir = unit_or_x({0.1, 1, 0.2});
  where->vright = unit_or_x(cross({0, 0, 1}, where->vdir));
  where->vdown = cross(where->vdir, where->vright);
  where->stereo_base = 3;
  where->stereo_deg = 2;
  where->stereo_comp = 0.02;
  where->mosaic_x = 3;  // for slices, as the next
  where->vwinorigin = {0.8, 0.3, 0};
  for (const int geometry : {0, 2}) {
    for (const auto& [width, height] : {std::pair(64, 48), std::pair(65, 49)}) {
      for (const int side : {0, 1, -1}) {
        where->camgeometry = geometry;
        where->width = width;
        where->height = height;
        where->stereo_mode = side != 0;
        const plain_scene scene(where, side);
        const view_projection project(*where, side == 0 ? 1 : side);
        for (int row = 0; row < height; row += 7) {
          for (int column = 0; column < width; column += 5) {
            plain_ray ray;
            if (!make_plain_ray(scene, column, row, &ray)) continue;
            const vector3 voxel = ray.origin + 70 * ray.direction;
            const vector3 point = matrix_times(scene.to_view, voxel - scene.offset);
            const screen_point found = project(point);
            CAPTURE(geometry);
            CAPTURE(side);
            CHECK(found.x == column);
            CHECK(found.y == row);
          }
        }
      }
    }
  }
  where->camgeometry = CAMERA_CENTRAL;
  CHECK_FALSE(view_project_point(*where, where->vpos - where->vdir));  // behind the eye
}
