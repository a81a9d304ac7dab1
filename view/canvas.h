// Lines, rectangles, triangles and fills over a picture that is already drawn, hidden by what lies in front.
//
//   const canvas over(extrafield_get_byname(&where->fields, right_eye.pixels));
//   const pen red = {.front = ggi_color{0xffff, 0, 0, 0xffff}, .parts = DRAW_FRONT};
//   render_3dline(over, {10, 10, 256}, {50, 20, 512}, red);
//
// Points are columns and rows from the top left, with a depth as the pixels have it. They may lie anywhere:
// only the part inside the canvas costs time. Lines, rectangles and boxes leave a mark on the pixels they
// touch, bit 0 of their alpha, also where they are hidden. Fills end at marks.
//
// Functions that draw return nothing to tell: what has no colour or no canvas is left out.
#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>
#include <optional>

#include "core/export.h"
#include "platform/ggi.h"
#include "view/render_buffer.h"

struct screen_point {
  static constexpr int32_t missing = INT_MIN + 1;  // the depth of what cannot be shown
  int32_t x = 0, y = 0, depth = missing;

  explicit operator bool() const { return depth != missing; }
  bool operator==(const screen_point&) const = default;
};

// The pixels to draw on, and the part of them that may change.
struct ZT_API_CLASS canvas {
  picture<rpix> pixels;
  int left = 0, top = 0, right = 0, bottom = 0;  // the last two are outside
  // Half the thickness of a slice, which lies at depth 0 and hides all that is not in it, on both sides. 0
  // for bodies.
  int32_t half_slice = 0;

  canvas() = default;
  canvas(const extrafield* buffer);  // NOLINT: buffers are what is drawn on
  canvas within(int x0, int y0, int x1, int y1) const;
  bool holds(int x, int y) const { return x >= left && x < right && y >= top && y < bottom; }
  explicit operator bool() const { return left < right && top < bottom; }
  bool is_off_slice(int32_t depth) const {
    return half_slice > 0 && (depth > half_slice || depth < -half_slice);
  }
  // Of a triangle that lies on one side of it.
  bool is_off_slice(const screen_point (&corners)[3]) const {
    const auto [nearest, farthest] = std::minmax({corners[0].depth, corners[1].depth, corners[2].depth});
    return half_slice > 0 && (nearest > half_slice || farthest < -half_slice);
  }
  bool hides(const rpix& pixel, int32_t depth) const {
    return half_slice > 0 ? is_off_slice(depth) : depth > pixel.depth;
  }
};

enum line_parts : uint32_t {
  DRAW_FRONT = 0x1,   // what lies in front of the picture
  DRAW_HIDDEN = 0x2,  // what lies behind it
  DRAW_NEAR = 0x4,    // what lies within 255 units of it
};
struct pen {
  std::optional<ggi_color> front, hidden;
  uint32_t parts = DRAW_FRONT;
};

// c * (1 - alpha of the colour) + colour * alpha; the pixel keeps its own alpha and depth.
inline void blend_into(rpix& pixel, const ggi_color& color) {
  const uint32_t above = color.a, below = 0xffff - above;
  pixel.r = static_cast<uint16_t>((pixel.r * below + color.r * above) >> 16);
  pixel.g = static_cast<uint16_t>((pixel.g * below + color.g * above) >> 16);
  pixel.b = static_cast<uint16_t>((pixel.b * below + color.b * above) >> 16);
}

// Red, green and blue times the factor.
ZT_API ggi_color dimmed(const ggi_color& color, double factor);
// Readable beside the colour, for outlines of labels.
ZT_API ggi_color contrast_color(const ggi_color& color);

// Answers where the line last came out of hiding or went into it.
ZT_API std::optional<screen_point> render_3dline(const canvas& over, const screen_point& from,
                                                 const screen_point& to, const pen& with);
ZT_API void render_3drect(const canvas& over, const screen_point& corner, int width, int height,
                          const pen& with);
ZT_API void render_3drect_centered(const canvas& over, const screen_point& centre, int half_width,
                                   int half_height, const pen& with);
ZT_API void render_3dbox(const canvas& over, const screen_point& corner, int width, int height,
                         const pen& with);
ZT_API void render_3dbox_centered(const canvas& over, const screen_point& centre, int half_width,
                                  int half_height, const pen& with);

// A translucent triangle: hidden parts shine through what the picture's alpha leaves.
ZT_API void render_3dsurf(const canvas& over, const screen_point (&corners)[3],
                          const std::optional<ggi_color>& front, const std::optional<ggi_color>& hidden);
// A triangle that replaces what it covers, or is mixed with it when the opacity is below 100 percent.
struct surface_paint {
  std::optional<ggi_color> front, hidden;
  int opacity = 100;
};
ZT_API void view_draw_3dsurf(const canvas& over, const screen_point (&corners)[3], const surface_paint& with);
ZT_API void view_draw_3dsurf_gouraud(const canvas& over, const screen_point (&corners)[3],
                                     const ggi_color (&colors)[3], int opacity);

// Paints all that the neighbours of a pixel are connected to, as far as it has no mark and lies between the
// depths. It gets the mark and the nearest depth.
ZT_API void render_fill(const canvas& over, int x, int y, const ggi_color& color, int32_t nearest,
                        int32_t farthest);
// Marks it only, at any depth.
ZT_API void render_fillbit0a(const canvas& over, int x, int y);
// Paints all pixels with that mark, 0 or 1.
ZT_API void renderer_fill_if_bit0a(const canvas& over, int mark, const ggi_color& color);
