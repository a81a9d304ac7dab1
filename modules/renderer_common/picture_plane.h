// Pictures that lie on the x-y plane of the volume that a renderer shows, as large as the volume allows, so
// that the camera moves over them as over slices.
#pragma once

#include "modules/renderer_common/slice.h"

class picture_plane {
 public:
  explicit picture_plane(frame* next);

  // How much of a picture of that size a pixel of the view covers, in pixels along its longer side.
  double pixels_covered(int width, int height) const;

  // Draws a picture of that size. make_reader() is called for each row, by any worker; what it returns gives
  // the colour of the picture at a pixel, or null.
  template <class MakeReader>
  void draw(int width, int height, MakeReader&& make_reader) {
    constexpr double farthest = 32767;  // of positions
    const double scale = scale_of(width, height);
    next_.draw_flat([&](int y, int step, rpix* pixels, rvox* hits) {
      auto color_at = make_reader();
      const pixel_line line = layout_.line_of({0, 0, y + 1, 0});
      for (int x = 0; x < next_.what().where->width; x += step) {
        const vector3 at = line.start + x * line.step;
        if (!(std::abs(at.x) < farthest && std::abs(at.y) < farthest)) continue;
        hits[x] = {to_fixed(at.x), to_fixed(at.y), 0};
        const double column = at.x * scale, row = at.y * scale;
        if (column <= -1 || row <= -1 || column >= width || row >= height) continue;
        if (const ggi_color* const color = color_at(static_cast<int>(column), static_cast<int>(row))) {
          pixels[x] = {color->r, color->g, color->b, 0xffff, drawn_depth};
        }
      }
    });
  }

 private:
  double scale_of(int width, int height) const;  // pixels of the picture for a voxel

  frame& next_;
  const slice_layout layout_;
};
