// Pictures in memory: rectangles of RGBA pixels with 16 bits a channel, and the picture files read into them.
#pragma once

#include <cstdio>

#include "core/export.h"
#include "platform/ggi.h"

struct ggi_colorframe {
  int32_t width;
  int32_t height;
  ggi_color* pixels;  // rows from the top
};

ZT_API ggi_colorframe* ggi_colorframe_alloc(int width, int height);  // pixels undefined
ZT_API void ggi_colorframe_free(ggi_colorframe* frame);
ZT_API ggi_colorframe* ggi_colorframe_clone(const ggi_colorframe* frame);
ZT_API int ggi_colorframe_fill(ggi_colorframe* frame, const ggi_color* color);
ZT_API int ggi_colorframe_blend_under(ggi_colorframe* frame, const ggi_color* background);
ZT_API ggi_colorframe* ggi_colorframe_resize(const ggi_colorframe* frame, int width, int height, int left,
                                             int top, int right, int bottom);
ZT_API ggi_colorframe* ggi_colorframe_compose(const ggi_colorframe* first, const ggi_colorframe* second,
                                              double x1, double y1, double x2, double y2, int dx, int dy,
                                              int mode, const ggi_color* background);
ZT_API ggi_colorframe* ggi_colorframe_tint(ggi_colorframe* frame, const ggi_color* tint,
                                           const ggi_color* modulation);
ZT_API void ggi_colorframe_emboss(ggi_colorframe* target, const ggi_colorframe* source, int x, int y);
ZT_API void ggi_colorframe_emboss_mouse_cursor(ggi_colorframe* target, int x, int y);
ZT_API int ggi_colorframe_put(ggi_visual* visual, int x, int y, const ggi_colorframe* frame);
ZT_API int ggi_colorframe_put_shaped(ggi_visual* visual, int x, int y, const ggi_colorframe* frame);
ZT_API ggi_colorframe* ggi_colorframe_get(ggi_visual* visual, int x, int y, int width, int height);

ZT_API ggi_colorframe* ggi_colorframe_read_ppm_fromfile(FILE* stream);
ZT_API ggi_colorframe* ggi_colorframe_read_ppm(const char* path);
ZT_API ggi_colorframe* ggi_colorframe_read_jpg(const char* path);
ZT_API ggi_colorframe* ggi_colorframe_read_png_fromfile_txt(FILE* stream, char** key, char** text);
ZT_API ggi_colorframe* ggi_colorframe_read_png_txt(const char* path, char** key, char** text);
ZT_API ggi_colorframe* ggi_colorframe_read_png_fromfile(FILE* stream);
ZT_API ggi_colorframe* ggi_colorframe_read_png(const char* path);

// Delivers the index-th comment; nonzero behind the last one.
using comment_source = int (*)(int index, const char** key, const char** value);
ZT_API int ggi_save_colorframe(const ggi_colorframe* frame, const char* path, comment_source comments);
ZT_API int ggi_save_box(ggi_visual* visual, int x, int y, int width, int height, const char* path,
                        comment_source comments);
ZT_API int ggi_save_visual(ggi_visual* visual, const char* path, comment_source comments);
