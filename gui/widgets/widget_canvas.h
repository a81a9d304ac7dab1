// What a widget paints on: its window's picture, cut to the part that needs painting.
#pragma once

#include <string_view>

#include "gui/font.h"
#include "gui/widgets/geometry.h"
#include "gui/widgets/palette.h"
#include "platform/ggi.h"

struct ggi_colorframe;

// Of labels, buttons and the like, unless they have their own.
ZT_API const font* widget_font();

class ZT_API_CLASS widget_canvas {
 public:
  widget_canvas(ggi_visual* visual, const widget_palette& palette, const widget_area& clip);

  const widget_area& clip() const { return clip_; }
  ggi_visual* visual() const { return visual_; }  // clipped as well
  ggi_pixel pixel(int color) const { return ggiMapColor(palette_.colors[color]); }
  const ggi_color& color(int color) const { return palette_.colors[color]; }

  void fill(const widget_area& area, int color) { fill(area, palette_.colors[color]); }
  void fill(const widget_area& area, const ggi_color& color);
  void frame(const widget_area& area, int color) { frame(area, palette_.colors[color]); }  // one pixel wide
  void frame(const widget_area& area, const ggi_color& color);
  // A face with rounded corners and an edge, for what can be pressed or typed into.
  void face(const widget_area& area, int color, int edge);
  void text(int x, int y, std::string_view text, int color, const font* which = widget_font());
  void text(int x, int y, std::string_view text, const ggi_color& color, const font* which = widget_font());
  // Over what is there, by its alpha. The part of the picture begins at (from_x, from_y).
  void picture(const widget_area& area, const ggi_colorframe& frame, int from_x = 0, int from_y = 0);

 private:
  ggi_visual* visual_;
  const widget_palette& palette_;
  widget_area clip_;
};
