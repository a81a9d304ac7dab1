#include "modules/renderer_common/picture_plane.h"

picture_plane::picture_plane(frame* next) : next_(*next), layout_(*next) {
  layout_.outline(next->what().to_view);
}

double picture_plane::scale_of(int width, int height) const {
  const ef_vector& size = next_.what().volume->size;
  return std::max(static_cast<double>(width) / size[0], static_cast<double>(height) / size[1]);
}

double picture_plane::pixels_covered(int width, int height) const {
  const view& where = *next_.what().where;
  const auto voxels_along = [&](const vector3& axis, double aspect) {
    return length(next_.what().to_voxel.turn(1 / (where.zoom * aspect) * axis));
  };
  return scale_of(width, height) *
         std::max(voxels_along(where.vright, where.aspect.x), voxels_along(where.vdown, where.aspect.y));
}
