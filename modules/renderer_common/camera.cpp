#include "modules/renderer_common/camera.h"

#include <array>
#include <cmath>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/renderer_common/camera.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_RENDERER_CAMERA_SHARED
#define ZEMTAL_RENDERER_CAMERA_SHARED
namespace rays_side_by_side {

constexpr int lanes = tile_edge;

// Along each axis.
struct ray_lanes {
  alignas(64) double origin[3][lanes], direction[3][lanes];  // in voxels; then of length 1
  alignas(64) int32_t position[3][lanes], step[3][lanes];
};

}  // namespace rays_side_by_side
#endif

HWY_BEFORE_NAMESPACE();
namespace rays_side_by_side::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::CappedTag<double, 8> tag;
const hn::Rebind<int32_t, decltype(tag)> int_tag;
using numbers = hn::Vec<decltype(tag)>;
using choice = hn::Mask<decltype(tag)>;

// Moves rays that come from outside just behind the faces of the box that they look at. What is rounded to a
// far face lies on it, and that is outside.
static HWY_INLINE void enter(const scene& what, numbers* at, const numbers* direction) {
  constexpr double behind = 0.01, rounding = 0.5 / 65536;
  const numbers none = hn::Zero(tag);
  for (int axis = 0; axis < 3; ++axis) {
    const numbers first = hn::Set(tag, what.min[axis]), end = hn::Set(tag, what.max[axis]);
    const numbers place = at[axis], speed = direction[axis];
    const choice rises = hn::And(hn::Lt(place, first), hn::Gt(speed, none));
    const choice falls = hn::And(hn::Ge(place, hn::Sub(end, hn::Set(tag, rounding))), hn::Lt(speed, none));
    const choice enters = hn::Or(rises, falls);
    if (hn::AllFalse(tag, enters)) continue;
    const numbers way = hn::Div(hn::Sub(hn::IfThenElse(rises, first, end), place), speed);
    const numbers distance = hn::IfThenElseZero(enters, hn::Add(way, hn::Set(tag, behind)));
    for (int i = 0; i < 3; ++i) at[i] = hn::Add(at[i], hn::Mul(distance, direction[i]));
    // In micrometres that may be less than places can tell apart.
    const numbers inside = hn::Sub(end, hn::Set(tag, 1.0 / 65536));
    at[axis] = hn::IfThenElse(falls, hn::Min(at[axis], inside), at[axis]);
  }
}

static HWY_INLINE void store_fixed(numbers value, int32_t* to) {
  const numbers parts = hn::Round(hn::Mul(value, hn::Set(tag, 65536)));
  hn::Store(hn::DemoteTo(int_tag, parts), int_tag, to);
}

// Returns a bit for each ray that has a place and a direction.
static uint32_t start(const scene& what, ray_lanes& rays) {
  const double front = what.instance->frontcut;
  uint32_t result = 0;
  for (int i = 0; i < lanes; i += static_cast<int>(hn::Lanes(tag))) {
    numbers at[3], direction[3];
    for (int axis = 0; axis < 3; ++axis) {
      at[axis] = hn::Load(tag, rays.origin[axis] + i);
      direction[axis] = hn::Load(tag, rays.direction[axis] + i);
      if (front > 0.1) at[axis] = hn::Add(at[axis], hn::Mul(hn::Set(tag, front), direction[axis]));
    }
    enter(what, at, direction);
    const auto square = [](const numbers* v) HWY_ATTR {
      return hn::Add(hn::Add(hn::Mul(v[0], v[0]), hn::Mul(v[1], v[1])), hn::Mul(v[2], v[2]));
    };
    const numbers size = hn::Sqrt(square(direction));
    const choice has_size = hn::Gt(size, hn::Zero(tag));
    choice fits = hn::Eq(size, size);
    for (int axis = 0; axis < 3; ++axis) {
      fits = hn::And(fits, hn::Lt(hn::Abs(at[axis]), hn::Set(tag, 32767)));
      direction[axis] =
          hn::IfThenElse(has_size, hn::Div(direction[axis], size), hn::Set(tag, axis == 0 ? 1 : 0));
      hn::Store(direction[axis], tag, rays.direction[axis] + i);
      store_fixed(at[axis], rays.position[axis] + i);
      store_fixed(direction[axis], rays.step[axis] + i);
    }
    // A direction too long or too short to have a unit vector would never arrive anywhere.
    const numbers unit = square(direction);
    fits = hn::And(fits, hn::And(hn::Gt(unit, hn::Set(tag, 0.5)), hn::Lt(unit, hn::Set(tag, 2))));
    uint8_t bits[8] = {};  // as many as are written at least
    hn::StoreMaskBits(tag, fits, bits);
    result |= static_cast<uint32_t>(bits[0]) << i;
  }
  return result;
}

}  // namespace rays_side_by_side::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace rays_side_by_side {
HWY_EXPORT(start);
}

static constexpr double degree = 0.017453292519943295;

// What a field of view covers at distance 1. No picture is wider than 179 degrees.
static double field_size(double degrees) {
  constexpr double half_degree = 0.00872663888888889, widest = 229.14265331429763;
  return degrees > 179 || degrees < 0 ? widest : 2 * std::tan(degrees * half_degree);
}

camera::camera(const scene& what, const eye& from) : scene_(what), geometry_(what.where->camgeometry) {
  const view& where = *what.where;
  const double a = from.turn_degrees * degree;
  const affine_map& map = what.to_voxel;
  direction = map.turn(where.vdir);
  right = map.turn(where.vright);
  down = map.turn(where.vdown);
  turned_direction = map.turn(std::cos(a) * where.vdir + std::sin(a) * where.vright);
  turned_right_ = map.turn(std::cos(a) * where.vright - std::sin(a) * where.vdir);
  position = map(where.vpos + from.offset);

  const auto along_axis = [&](size_t axis) {
    const vector3 out = vector_of(&map.matrix[3 * axis]);
    return dot(out, where.vdir) / dot(out, out);
  };
  depth_of_step = {along_axis(0), along_axis(1), along_axis(2)};

  const double angular = where.zoom / where.height;
  double pixel = angular;
  if (geometry_ == CAMERA_CENTRAL) pixel = field_size(where.zoom) / where.height;
  pixel_x_ = pixel * where.aspect.x;
  pixel_y_ = pixel * where.aspect.y;
  if (geometry_ == CAMERA_CYLINDRIC) {
    pixel_x_ = field_size(where.aspect.x * where.zoom) / where.width;
    pixel_y_ = angular * where.aspect.y;
  }
  column_step_ = pixel_x_ * turned_right_;
  middle_column_ = where.width / 2;
  middle_row_ = where.height / 2;
  middle_x_ = middle_column_ + from.shift;
}

camera::row camera::at(int number, bool is_odd) const {
  row result;
  result.from_ = this;
  result.number_ = number;
  result.is_odd_ = is_odd;
  const double up = (number - middle_row_) * pixel_y_;
  if (geometry_ == CAMERA_SPHERIC || geometry_ == CAMERA_CYLINDRIC) {
    result.first_ = std::cos(up * degree) * turned_direction + std::sin(up * degree) * down;
  } else {  // also for slices
    result.first_ = turned_direction + up * down;
  }
  return result;
}

int camera::row::start(int first, int step, int columns, ray* rays) const {
  const camera& c = *from_;
  const bool spheric = c.geometry_ == CAMERA_SPHERIC, parallel = c.geometry_ == CAMERA_PARALLEL;
  rays_side_by_side::ray_lanes lanes = {};
  double ahead[tile_edge], aside[tile_edge];
  for (int i = 0; i < columns; ++i) {
    const int column = first + i * step;
    const double angle = (column - c.middle_column_) * c.pixel_x_ * degree;
    ahead[i] = spheric ? std::cos(angle) : 1;
    aside[i] = spheric ? std::sin(angle) : column + (parallel ? 1 : 0) - c.middle_x_;
  }
  const vector3& right = spheric ? c.turned_right_ : c.column_step_;
  const auto parts = [](const vector3& v) { return std::array{v.x, v.y, v.z}; };
  const auto eye = parts(c.position), middle = parts(first_), across = parts(right);
  const auto straight = parts(c.turned_direction);
  for (int axis = 0; axis < 3; ++axis) {
    for (int i = 0; i < columns; ++i) {
      const double there = aside[i] * across[axis];
      lanes.origin[axis][i] = parallel ? eye[axis] + middle[axis] + there : eye[axis];
      lanes.direction[axis][i] = parallel ? straight[axis] : ahead[i] * middle[axis] + there;
    }
  }
  const uint32_t good = HWY_DYNAMIC_DISPATCH(rays_side_by_side::start)(c.scene_, lanes);
  int count = 0;
  for (int i = 0; i < columns; ++i) {
    const auto at = [i](const auto& values) { return std::array{values[0][i], values[1][i], values[2][i]}; };
    const auto [x, y, z] = at(lanes.position);
    if (!(good >> i & 1) || !c.scene_.holds({x, y, z})) continue;
    const auto [step_x, step_y, step_z] = at(lanes.step);
    const auto [origin_x, origin_y, origin_z] = at(lanes.origin);
    const auto [direction_x, direction_y, direction_z] = at(lanes.direction);
    rays[count++] = {{origin_x, origin_y, origin_z},
                     {direction_x, direction_y, direction_z},
                     {x, y, z},
                     {step_x, step_y, step_z},
                     number_ * c.scene_.where->width + first + i * step,
                     i % 2 + 2 * is_odd_,
                     false};
  }
  return count;
}

// Products of positions with steps up to `largest` fit 64 bits, whatever the volume's scale.
depth_gauge::depth_gauge(const camera& from, bool whole_voxels) {
  constexpr double largest = 1 << 28, farthest = 1LL << 61;
  const auto within = [](double value, double limit) { return std::fmin(std::fmax(value, -limit), limit); };
  const vector3& length = from.depth_of_step;
  const auto fixed = [&](double value) {
    return static_cast<int32_t>(std::lrint(within(value * 65536, largest)));
  };
  step_ = {fixed(length.x), fixed(length.y), fixed(length.z)};
  const auto place = [=](double value) {
    return whole_voxels ? std::trunc(value) * 65536 : std::nearbyint(value * 65536);
  };
  const vector3& eye = from.position;
  eye_ =
      std::llrint(within(place(eye.x) * step_.x + place(eye.y) * step_.y + place(eye.z) * step_.z, farthest));
}

int32_t farthest_depth(const scene& what, const depth_gauge& depth_of) {
  int32_t farthest = 0;
  for (int corner = 0; corner < 8; ++corner) {
    const auto place = [&](int axis) { return (corner >> axis & 1 ? what.max[axis] : what.min[axis]) << 16; };
    const int32_t depth = depth_of({place(0), place(1), place(2)});
    farthest = std::max({farthest, depth, depth == INT_MIN ? INT_MAX : -depth});
  }
  return farthest;
}

int32_t depth_limit(double length) {
  const double limit = std::trunc(length * 256);
  return limit < INT_MAX ? static_cast<int32_t>(std::max<double>(limit, INT_MIN)) : INT_MAX;
}
#endif
