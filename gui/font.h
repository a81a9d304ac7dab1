// Bitmap fonts of 256 characters, one a byte, and text on everything that the program draws on.
//
// A font has a second set of glyphs, the outline: the ring of pixels around each character, which keeps text
// readable on any background. Outlined text advances by the outline's spacing. x, y is the top left corner of
// the first character's cell, unless it is said otherwise; what lies outside the target is left out.
#pragma once

#include <cstdint>
#include <vector>

#include "core/export.h"
#include "platform/ggi.h"
#include "view/canvas.h"

struct ggi_colorframe;
struct view;

struct font_glyphs {
  int32_t width = 0, height = 0;       // of a cell
  int32_t xspacing = 0, yspacing = 0;  // to the next character and the next line
  int32_t glyph_bytes = 0, row_bytes = 0;
  std::vector<uint8_t> bits;  // rows from the top, the leftmost pixel in the highest bit; set is ink
};

struct font {
  font* next = nullptr;
  char name[32] = "";
  font_glyphs glyphs, outline;
};

// The list of fonts; its first one is the default. Views and widgets point to listed fonts.
ZT_API font* font_alloc();
ZT_API void font_free(font* which);
ZT_API int font_register(font* which);    // becomes the default
ZT_API int font_unregister(font* which);  // 1 when it is not listed, as the next
ZT_API int font_make_default(font* which);
ZT_API font* font_getdefault();
ZT_API font* font_find_bynumber(int n);
ZT_API font* font_find_byname(const char* name);
ZT_API int font_init();  // loads the files in images/fonts; 0 when there was a font
ZT_API int font_exit();

// New fonts, not yet listed.
ZT_API font* font_load(const char* path);
ZT_API font* font_load_ttf(const char* name, const char* path, int width, int height);
ZT_API void font_mkoutline(font* which);

// On a visual. `spacing` gives the advance.
ZT_API void font_draw(const font_glyphs* glyphs, const font_glyphs* spacing, ggi_visual* visual, int x, int y,
                      const char* text);
ZT_API void font_draw_pixcol(const font_glyphs* glyphs, const font_glyphs* spacing, ggi_visual* visual, int x,
                             int y, const char* text, ggi_pixel pixel);
ZT_API void font_draw_o_pixcol(const font* which, ggi_visual* visual, int x, int y, const char* text,
                               ggi_pixel text_pixel, ggi_pixel outline_pixel);

// In a render buffer. Parts behind the picture get the second colour, or the first one at half its alpha.
ZT_API void font_draw_rasterbuf(const font_glyphs* glyphs, const font_glyphs* spacing, const canvas& over,
                                int x, int y, int depth, const char* text, const ggi_color* color,
                                const ggi_color* hidden);
// Around an anchor: moved by half characters and half lines, so that (-length, -1) centres a line. Without a
// font the default one; -1 when there is none.
ZT_API int render_text_color(const canvas& over, const font* which, int x, int y, int half_columns,
                             int half_lines, int depth, const char* text, const ggi_color* color,
                             const ggi_color* hidden);
ZT_API int render_text_color_o(const canvas& over, const font* which, int x, int y, int half_columns,
                               int half_lines, int depth, const char* text, const ggi_color* color,
                               const ggi_color* outline, const ggi_color* hidden,
                               const ggi_color* hidden_outline);
// Lines in the lower part of a view's picture.
ZT_API int show_caption(view* where, const char* text);

// In a colour frame.
struct text_colors {
  ggi_color text, outline, background;
};
ZT_API void font_draw_colorframe(const font_glyphs* glyphs, const font_glyphs* spacing, ggi_colorframe* frame,
                                 int x, int y, const char* text, const ggi_color* color);
// A new frame that the lines of the text fit into.
ZT_API ggi_colorframe* font_draw_o_new_colorframe(const font* which, const char* text,
                                                  const text_colors* colors);
