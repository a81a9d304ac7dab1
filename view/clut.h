// Colour tables: how a renderer instance turns classes and grey values into colours.
#pragma once

#include <cstdint>

#include "core/export.h"

struct renderer;

struct clut_color {
  uint16_t r, g, b, a;
};

// One of 512 class rows.
struct clut_class {
  char name[32] = "";
  uint32_t options = 0;        // bit 16 + k: cut plane k acts on this class
  uint32_t opacity = 0xffff;   // scales the colour's alpha
  uint32_t specular = 0xffff;  // for lit renderers
};

ZT_API int32_t gammatable[65536];
ZT_API void clut_gamma_reset(double gamma);
ZT_API void clut_reset(renderer* instance);
// 0, -1 no renderer, 1 not found, 2 no binary PPM, 3 wrong size or depth. `difference` receives the largest
// change of each channel.
ZT_API int clut_load(renderer* instance, const char* path, clut_color* difference);
// For each raw grey value the column of the colour table, from the grey window.
ZT_API uint16_t* clut2d_get(renderer* instance);
ZT_API void clut2d_reset(renderer* instance);
// For each raw grey value a class row that replaces the voxel's own, or 0xff, from the grey marks.
ZT_API uint8_t* ovllut_get(renderer* instance);
ZT_API void ovlclut_recalc(renderer* instance);
