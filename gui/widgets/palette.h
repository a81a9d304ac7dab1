// Colours of widgets. A palette is a constant record, made from one base colour and shared by whoever uses
// it.
#pragma once

#include "core/export.h"
#include "platform/ggi.h"

enum widget_color : int {  // 1 to 16 are the fixed colours that texts choose by number
  PAL_DARK_EDGE = 32,
  PAL_BACKGROUND = 33,
  PAL_DISABLED_TEXT = 34,
  PAL_EMPTY = 35,  // part of a meter
  PAL_LIGHT_EDGE = 36,
  PAL_MARK = 37,  // behind selected text, and around what has the focus
  PAL_TITLE_TEXT = 38,
  PAL_TEXT = 39,
  PAL_TITLE = 40,
  PAL_INACTIVE_TITLE = 41,
  PAL_FIELD = 42,  // where one can type
  PAL_DONE = 43,   // part of a progress bar
  PAL_HIGHLIGHT = 44,
  PAL_HIGHLIGHT_TEXT = 45,
  PAL_FACE = 46,  // of a button
};
constexpr int widget_palette_size = 65;

struct widget_palette {
  ggi_color colors[widget_palette_size];
};

ZT_API widget_palette ggiWidgetPalCreateRGB(uint16_t red, uint16_t green, uint16_t blue);

// Of whatever has no palette of its own and no parent with one.
ZT_API const widget_palette pal_standard;

// Black or white, whichever can be read on it.
ggi_color readable_on(const ggi_color& background);
// `part` of 256 of the second colour.
ggi_color mixed(const ggi_color& first, const ggi_color& second, int part);
