// The rays of one eye.
#pragma once

#include <algorithm>
#include <bit>
#include <climits>
#include <span>

#include "modules/renderer_common/scene.h"
#include "view/projection.h"

struct ray {
  vector3 origin;     // all in voxels
  vector3 direction;  // of length 1
  rvox position, step;
  int pixel;   // of the picture
  int phase;   // 0 to 3, different from those beside, above and below it
  bool leapt;  // the position is not where it came in
};
// Neighbours are drawn together.
constexpr int tile_edge = 8, rays_of_tile = tile_edge * tile_edge;

// For loops that take so many rays at once.
constexpr int rays_together = 16;
template <class Trace>
void some_at_once(std::span<const ray> rays, Trace&& trace) {
  for (size_t i = 0; i < rays.size(); i += rays_together) {
    trace(rays.subspan(i, std::min<size_t>(rays.size() - i, rays_together)));
  }
}

// A length of 0 gives the x axis.
inline vector3 normalized(const vector3& v) {
  const double size = length(v);
  return size > 0 ? vector3{v.x / size, v.y / size, v.z / size} : vector3{1, 0, 0};
}

// 16.16 fixed point, rounded to nearest. The sum has its last bit at 1/65536.
inline int32_t to_fixed(double value) {
  constexpr double one_and_a_half = 1.5 * (1LL << 36);
  return static_cast<int32_t>(std::bit_cast<int64_t>(value + one_and_a_half));
}
inline rvox to_fixed(const vector3& v) { return {to_fixed(v.x), to_fixed(v.y), to_fixed(v.z)}; }

class camera {
 public:
  camera(const scene& what, const eye& from);

  // The rays of a row of pixels.
  class row {
   public:
    // The rays through up to `tile_edge` columns, every `step`th from the first one, each from where it
    // enters the volume's box. Returns how many there are: those that miss the box are left out.
    int start(int first, int step, int columns, ray* rays) const;

   private:
    friend camera;
    const camera* from_;
    int number_;
    bool is_odd_;
    vector3 first_;  // direction to the middle column, and in parallel projection the place
  };
  row at(int number, bool is_odd) const;  // of those that are drawn

  // Of the view, turned into voxels.
  vector3 direction, right, down;
  vector3 turned_direction;
  vector3 position;  // of the eye
  // World length along the view's direction of a step of one voxel along each axis.
  vector3 depth_of_step;

 private:
  const scene& scene_;
  int geometry_;
  double pixel_x_, pixel_y_;  // size: world units at distance 1, or degrees
  vector3 column_step_;
  vector3 turned_right_;
  int middle_column_, middle_row_;
  double middle_x_;  // of the picture that is moved for an eye
};

// How far a position lies from the eye, along the view's direction: 24.8 fixed point, as pixels keep it.
class depth_gauge {
 public:
  // From the eye itself, or from the corner of its voxel.
  depth_gauge(const camera& from, bool whole_voxels);

  int32_t operator()(const rvox& place) const {
    const int64_t depth =
        int64_t{place.x} * step_.x + int64_t{place.y} * step_.y + int64_t{place.z} * step_.z - eye_;
    return static_cast<int32_t>(std::clamp<int64_t>(depth >> 24, -INT_MAX, INT_MAX - 1));
  }
  const rvox& step() const { return step_; }
  int64_t eye() const { return eye_; }

 private:
  rvox step_;  // of one voxel along each axis, 16.16
  int64_t eye_;
};

// The largest depth in the box of the scene, before and behind the eye.
int32_t farthest_depth(const scene& what, const depth_gauge& depth_of);

// The same form of a length; what is too long never ends.
int32_t depth_limit(double length);
