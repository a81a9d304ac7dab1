// The graphics records and calls that the program draws with.
//
// Every visual is a picture in memory: 32 bits a pixel, in memory blue, green, red, 0. Drawing is cut to the
// clip rectangle and to the picture, whatever the coordinates. A picture that somebody looks at, be it in a
// window on the screen or elsewhere, shows what was flushed. Whoever draws, reads or changes a visual holds
// the command lock.
#pragma once

#include <cstdint>

#include "core/export.h"

struct gg_stem;
struct ggi_visual;
struct gii_source;

// 16 bits a channel; alpha 0xffff is opaque.
struct ggi_color {
  uint16_t r = 0, g = 0, b = 0, a = 0;

  bool operator==(const ggi_color&) const = default;
};

using ggi_pixel = uint32_t;  // 0x00rrggbb

constexpr ggi_pixel ggiMapColor(ggi_color color) {
  return static_cast<ggi_pixel>(color.r >> 8 << 16 | (color.g & 0xff00) | color.b >> 8);
}
constexpr ggi_color ggiUnmapPixel(ggi_pixel pixel) {
  const auto wide = [](uint32_t channel) { return static_cast<uint16_t>((channel & 0xff) * 257); };
  return {wide(pixel >> 16), wide(pixel >> 8), wide(pixel), 0xffff};
}
ZT_API void ggiPackColors(ggi_pixel* pixels, const ggi_color* colors, int count);
ZT_API void ggiUnpackPixels(ggi_color* colors, const ggi_pixel* pixels, int count);

constexpr int ggi_largest_size = 16384;

// Its keyboard and pointer are a source of the stem. "memory" is a display, so is "X"; null takes what
// GGI_DISPLAY names, else the screen if there is one. Null when there is no such display.
ZT_API ggi_visual* ggiOpen(gg_stem* stem, const char* display);
ZT_API void ggiClose(ggi_visual* visual);
ZT_API gii_source* ggiGetInput(const ggi_visual* visual);
// Keeps the common part of the old picture, the rest is black. A size of 0 is chosen: 640 x 480. 0, or -1 for
// a size that is not possible.
ZT_API int ggiSetMode(ggi_visual* visual, int width, int height);
ZT_API void ggiGetMode(const ggi_visual* visual, int* width, int* height);

ZT_API void ggiSetGCForeground(ggi_visual* visual, ggi_pixel pixel);
ZT_API ggi_pixel ggiGetGCForeground(const ggi_visual* visual);
// Right and bottom lie outside. A new mode opens the clip to the whole picture.
ZT_API void ggiSetGCClipping(ggi_visual* visual, int left, int top, int right, int bottom);

ZT_API void ggiDrawPixel(ggi_visual* visual, int x, int y);
ZT_API void ggiPutPixel(ggi_visual* visual, int x, int y, ggi_pixel pixel);
ZT_API ggi_pixel ggiGetPixel(const ggi_visual* visual, int x, int y);
ZT_API void ggiDrawLine(ggi_visual* visual, int x1, int y1, int x2, int y2);  // with both ends
ZT_API void ggiDrawBox(ggi_visual* visual, int x, int y, int width, int height);
ZT_API void ggiFillscreen(ggi_visual* visual);
ZT_API void ggiPutHLine(ggi_visual* visual, int x, int y, int width, const ggi_pixel* pixels);
ZT_API void ggiPutBox(ggi_visual* visual, int x, int y, int width, int height, const ggi_pixel* pixels);
// Reads black outside the picture.
ZT_API void ggiGetBox(const ggi_visual* visual, int x, int y, int width, int height, ggi_pixel* pixels);

ZT_API void ggiFlush(ggi_visual* visual);
ZT_API void ggiFlushRegion(ggi_visual* visual, int x, int y, int width, int height);
