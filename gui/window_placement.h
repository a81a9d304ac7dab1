// Windows next to each other on the screen, and widgets next to each other in a window.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "gui/widgets/geometry.h"

class ggi_widget;
struct window;

// A window's `orient`: on which side of its reference window it lies, and which edges are in line.
enum window_orient : uint32_t {
  ORIENT_WEST = 0x1,
  ORIENT_EAST = 0x2,
  ORIENT_NORTH = 0x4,
  ORIENT_SOUTH = 0x8,
  ORIENT_ABOVE = 0x10,
  ORIENT_BELOW = 0x20,  // in the stack of windows: lowered after placing
  ALIGN_WEST = 0x100,
  ALIGN_EAST = 0x200,
  ALIGN_NORTH = 0x400,
  ALIGN_SOUTH = 0x800,
};

// From compass letters, with A and B for above and below; for alignment "-" alone is centred, "" top left. -1
// for any other letter.
ZT_API int window_relorient_parse_pos_string(const char* text);
ZT_API int window_relorient_parse_align_string(const char* text);
ZT_API void window_relorient_get_pos_string(uint32_t bits, char* text);    // 7 characters
ZT_API void window_relorient_get_align_string(uint32_t bits, char* text);  // 5 characters

// Where a window of that size goes beside the reference. `inverse`: the bits are those of the reference,
// which lies beside the window.
struct window_gap {
  int x, y;
};
widget_area window_geometry_align(const widget_area& reference, const widget_area& own, uint32_t bits,
                                  bool inverse, const window_gap& gap);
// Places the window and, beside it, all that are linked to it; null: the newest one.
ZT_API void window_reorient(window* which);

// A widget at a place in a window, on top of the others. The name is found by the two below; a width or
// height below 1 is the optimal one. 1 without a window to show it in.
ZT_API int window_attach_widget(window* which, const char* name, ggi_widget* widget, int x, int y, int width,
                                int height, int focus);
ZT_API int window_detach_widget(window* which, ggi_widget* widget);  // 1 when it is not there
ZT_API ggi_widget* window_subarea_find_by_name(const window* which, const char* name);
ZT_API ggi_widget* window_subarea_find_by_position(const window* which, int x, int y);
// 0 is on top. 1 when it is not there.
ZT_API int window_subarea_zmove(window* which, ggi_widget* widget, int depth);
