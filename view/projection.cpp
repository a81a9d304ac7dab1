#include "view/projection.h"

#include <algorithm>
#include <cmath>

#include "view/volumes_in_view.h"

static constexpr double half_degree = 0.008726646259971648;

eye view_eye(const view& where, int side) {
  if (where.stereo_mode == 0) return {};
  return {side * where.stereo_base * where.vright, side * where.stereo_deg,
          side * where.stereo_comp * where.width};
}

view_tile view_own_tile(const view& where) {
  if (where.camgeometry != CAMERA_FLAT) return {0, 0, where.width, where.height};  // bodies fill the picture
  const int width = where.width / std::max(where.mosaic_x, 1),
            height = where.height / std::max(where.mosaic_y, 1);
  return {where.mosaic_dx * width, where.mosaic_dy * height, width, height};
}

view_middle view_own_middle(const view& where) {
  const view_tile tile = view_own_tile(where);
  const bool flat = where.camgeometry == CAMERA_FLAT;
  return {tile.x + tile.width * (flat ? where.vwinorigin.x : 0.5),
          tile.y + tile.height * (flat ? where.vwinorigin.y : 0.5)};
}

int32_t view_half_slice(const view& where) {
  const renderer* const instance = where.current_renderer;
  const voxelfield* const volume = instance ? renderer_get_defaultfield(instance) : nullptr;
  if (where.camgeometry != CAMERA_FLAT || !volume) return 0;
  const double voxels = length(view_to_voxel(*volume, where).turn(where.vdir));
  constexpr double thickest_slab = 1000, deepest = 1 << 30;
  const bool looks_deeper = instance->rendermodenum > 0 && instance->maxdepth <= thickest_slab;
  const double thickness = 1 / voxels + (looks_deeper ? std::max(instance->maxdepth, 0.0) : 0);
  return static_cast<int32_t>(std::min(std::ceil(128 * thickness), deepest));
}

view_projection::view_projection(const view& where, int side)
    : geometry_(where.camgeometry), down_(where.vdown), nearer_(where.vwinorigin.z) {
  const eye from = view_eye(where, side);
  const double turn = 2 * half_degree * from.turn_degrees;
  position_ = where.vpos + from.offset;
  direction_ = std::cos(turn) * where.vdir + std::sin(turn) * where.vright;
  right_ = std::cos(turn) * where.vright - std::sin(turn) * where.vdir;

  double scale = where.height;
  if (geometry_ == CAMERA_CENTRAL) scale *= 0.5 / std::tan(std::min(where.zoom, 179.0) * half_degree);
  if (geometry_ == CAMERA_PARALLEL) scale /= where.zoom;
  scale_x_ = geometry_ == CAMERA_FLAT ? where.zoom * where.aspect.x : scale / where.aspect.x;
  scale_y_ = geometry_ == CAMERA_FLAT ? where.zoom * where.aspect.y : scale / where.aspect.y;

  const view_middle middle = view_own_middle(where);
  middle_x_ = std::floor(middle.x) + from.shift;
  middle_y_ = std::floor(middle.y);
  if (geometry_ == CAMERA_PARALLEL) middle_x_ -= 1;  // as its rays
}

screen_point view_projection::operator()(const vector3& point) const {
  if (geometry_ == CAMERA_SPHERIC || geometry_ == CAMERA_CYLINDRIC) return {};
  const vector3 way = point - position_;
  const double distance = dot(direction_, way);
  if (geometry_ == CAMERA_CENTRAL && distance <= 0) return {};
  const double shrink = geometry_ == CAMERA_CENTRAL ? 1 / distance : 1;
  const double x = std::floor(dot(right_, way) * scale_x_ * shrink + middle_x_ + 0.5);
  const double y = std::floor(dot(down_, way) * scale_y_ * shrink + middle_y_ + 0.5);
  constexpr double far_out = 8192, deepest = 2147483000;
  if (!(std::abs(x) <= far_out && std::abs(y) <= far_out)) return {};
  const double depth = std::clamp((distance + nearer_) * 256, -deepest, deepest);
  return {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(depth)};
}
