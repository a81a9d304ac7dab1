// What the drawing of scene objects shares: the finished picture of an eye, and the way into it.
#pragma once

#include "core/parallel.h"
#include "view/projection.h"

class MirelMesh;

struct scene_canvas {
  view& where;
  canvas over;
  view_projection project;

  // Lines of an object: the parts that the view shows, as far as the object has them.
  uint32_t line_parts(bool front, bool hidden) const {
    uint32_t parts = DRAW_NEAR;
    if (front) parts |= DRAW_FRONT;
    if (hidden) parts |= DRAW_HIDDEN;
    return where.markervf & parts;
  }
  void label(const screen_point& at, const char* text, const ggi_color& color) const;
  // The way from an object's frame of reference into that of the view, if a registration knows one.
  affine_map way_from(const char* frame) const;
  // Calls draw(part) for bands of rows on the workers. Each goes through the object in the same order, so
  // that the result does not depend on their number.
  template <class Draw>
  void in_bands(Draw&& draw) const {
    if (over.half_slice > 0)
      return draw(over);  // few parts of an object lie in a slice: going through it is the work
    parallel_slabs(over.bottom - over.top, [&](int64_t first, int64_t last, int) {
      const int top = over.top + static_cast<int>(first), bottom = over.top + static_cast<int>(last);
      draw(over.within(over.left, top, over.right, bottom));
    });
  }
};

void draw_nurbs(const scene_canvas& scene);
void draw_patches(const scene_canvas& scene);
void draw_strips(const scene_canvas& scene);
void draw_meshes(const scene_canvas& scene, const MirelMesh* only);
