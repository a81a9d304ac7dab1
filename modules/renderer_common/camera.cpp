#include "modules/renderer_common/camera.h"

#include <cmath>

enum camera_geometry : int { CENTRAL, SPHERIC, PARALLEL, CYLINDRIC };  // the others draw like the first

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
  if (geometry_ == CENTRAL) pixel = field_size(where.zoom) / where.height;
  pixel_x_ = pixel * where.aspect.x;
  pixel_y_ = pixel * where.aspect.y;
  if (geometry_ == CYLINDRIC) {
    pixel_x_ = field_size(where.aspect.x * where.zoom) / where.width;
    pixel_y_ = angular * where.aspect.y;
  }
  column_step_ = pixel_x_ * turned_right_;
  middle_column_ = where.width / 2;
  middle_row_ = where.height / 2;
  middle_x_ = middle_column_ + from.shift;
}

camera::row camera::at(int number) const {
  row result;
  result.from_ = this;
  result.number_ = number;
  const double up = (number - middle_row_) * pixel_y_;
  if (geometry_ == SPHERIC || geometry_ == CYLINDRIC) {
    result.first_ = std::cos(up * degree) * turned_direction + std::sin(up * degree) * down;
  } else {
    result.first_ = turned_direction + up * down;
  }
  return result;
}

// Moves a ray that comes from outside just behind the faces of the box that it looks at.
static void enter(const scene& what, vector3* at, const vector3& direction) {
  double vector3::*const axes[] = {&vector3::x, &vector3::y, &vector3::z};
  for (int i = 0; i < 3; ++i) {
    constexpr double behind = 0.01;
    const double place = at->*axes[i], speed = direction.*axes[i];
    if (place < what.min[i] && speed > 0) *at = *at + ((what.min[i] - place) / speed + behind) * direction;
    const double now = at->*axes[i];
    if (now >= what.max[i] && speed < 0) *at = *at + ((what.max[i] - now) / speed + behind) * direction;
  }
}

bool camera::row::start(int column, ray* result) const {
  const camera& c = *from_;
  const scene& what = c.scene_;
  vector3 direction = first_;
  result->origin = c.position;
  if (c.geometry_ == SPHERIC) {
    const double a = (column - c.middle_column_) * c.pixel_x_ * degree;
    direction = std::cos(a) * first_ + std::sin(a) * c.turned_right_;
  } else if (c.geometry_ == PARALLEL) {
    result->origin = c.position + first_ + (column + 1 - c.middle_x_) * c.column_step_;
    direction = c.turned_direction;
  } else {
    direction = first_ + (column - c.middle_x_) * c.column_step_;
  }
  vector3 at = result->origin;
  if (what.instance->frontcut > 0.1) at = at + what.instance->frontcut * direction;
  enter(what, &at, direction);
  const auto representable = [](double place) { return std::abs(place) < 32767; };
  if (!representable(at.x) || !representable(at.y) || !representable(at.z)) return false;
  result->position = to_fixed(at);
  if (!what.holds(result->position)) return false;
  result->direction = normalized(direction);
  // A direction too long or too short to have a unit vector would never arrive anywhere.
  const vector3& unit = result->direction;
  const double length = unit.x * unit.x + unit.y * unit.y + unit.z * unit.z;
  if (!(length > 0.5 && length < 2)) return false;
  result->step = to_fixed(unit);
  result->leapt = false;
  result->column = column;
  result->row = number_;
  return true;
}

void leap_together(const scene& what, std::span<ray> rays, const leap_rule& rule) {
  // That table does not know which depths are no distances.
  const leap_table* const coarse = rule.farthest == 255 ? what.by_depth : nullptr;
  ray* moving[rays_together];
  size_t count = 0;
  for (ray& each : rays) {
    moving[count] = &each;
    count += what.holds(each.position);
  }
  while (count > 0) {
    size_t left = 0;
    for (size_t i = 0; i < count; ++i) {
      ray* const each = moving[i];
      int distance = coarse ? coarse->at(each->position) : 0;
      if (distance <= rule.short_of) distance = what.distances[what.element(each->position)];
      const int steps = distance - rule.short_of;
      if (steps <= 0 || distance > rule.farthest) continue;
      each->position = moved(each->position, each->step, steps);
      each->leapt = true;
      moving[left] = each;
      left += what.holds(each->position);
    }
    count = left;
  }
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
