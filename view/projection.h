// Where points of the world lie in a view's picture: the way back from what the renderers do.
#pragma once

#include "core/export.h"
#include "view/canvas.h"
#include "view/view.h"

// Where an eye is, seen from the view's position.
struct eye {
  vector3 offset = {};      // in the world
  double turn_degrees = 0;  // to the right
  double shift = 0;         // of the picture's middle, in pixels
};
// 1: of the right eye, -1: of the left one. Without stereo both are in the view's position.
ZT_API eye view_eye(const view& where, int side);

// The part of the picture that shows the view's own position: one of several slices, or all of it.
struct view_tile {
  int x, y, width, height;
};
ZT_API view_tile view_own_tile(const view& where);
// Where the view's position lies in the picture, in pixels. Bodies are always seen in the middle.
struct view_middle {
  double x, y;
};
ZT_API view_middle view_own_middle(const view& where);
// How much of the world a slice shows before and behind its plane, as a depth: half a voxel, or half of the
// slab that it looks through. 0 in a view of bodies.
int32_t view_half_slice(const view& where);

class ZT_API_CLASS view_projection {
 public:
  explicit view_projection(const view& where, int side = 1);
  // A missing point where the picture cannot show it, or far outside of it.
  screen_point operator()(const vector3& point) const;

 private:
  int geometry_;
  vector3 position_, direction_, right_, down_;
  double scale_x_, scale_y_;  // pixels for a world unit; in a central projection at distance 1
  double middle_x_, middle_y_, nearer_;
};

inline screen_point view_project_point(const view& where, const vector3& point) {
  return view_projection(where)(point);
}

// Calls draw(canvas, side) for the finished picture of each eye that the view shows.
template <class Draw>
void for_each_eye(view* where, Draw&& draw) {
  for (const int side : {1, -1}) {
    if (side < 0 && where->stereo_mode == 0) return;
    const canvas over(extrafield_get_byname(&where->fields, (side > 0 ? right_eye : left_eye).pixels));
    if (over) draw(over, side);
  }
}
