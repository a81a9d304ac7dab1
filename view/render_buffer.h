// What renderers draw into: pixels with colour, opacity and depth, and beside them the voxel that each one
// shows.
//
// Both kinds are two-dimensional private fields of a view or a renderer instance, a pair for each eye.
// Without stereo only the right one counts. Pixel (x, y) is element x + y * width.
#pragma once

#include <climits>
#include <cstdint>

#include "core/export.h"
#include "volume/extrafield.h"

struct ggi_colorframe;

struct rpix {
  uint16_t r, g, b, a;  // a: 0xffff is opaque
  int32_t depth;        // 24.8 fixed point from the eye; smaller is nearer

  bool operator==(const rpix&) const = default;
};
constexpr int32_t no_depth = INT_MAX;  // nothing was drawn there

// The voxel behind a pixel, 16.16 fixed point in the index space of the volume that was rendered.
struct rvox {
  int32_t x, y, z;

  bool operator==(const rvox&) const = default;
};
ZT_API const rpix rpix_nopix;
ZT_API const rvox rvox_novox;

using rasterbuf = extrafield;       // of rpix
using rendervoxfield = extrafield;  // of rvox

// The names of an eye's fields.
struct eye_buffers {
  const char* pixels;
  const char* hits;
};
constexpr eye_buffers right_eye = {"RB right", "RV right"}, left_eye = {"RB left", "RV left"};
constexpr char color_checksums[] = "ColorCRC";  // of a view only: a word per block of 256 x 256 pixels

// A buffer as loops see it. Empty when there is none of that name, or commands put something else in its
// place.
template <class T>
struct picture {
  T* data = nullptr;
  int width = 0, height = 0;

  picture() = default;
  explicit picture(const extrafield* buffer) {
    if (!buffer || buffer->dimensions != 2 || buffer->element_size != sizeof(T)) return;
    data = buffer->plane<T>();
    width = buffer->size[0];
    height = buffer->size[1];
  }
  picture(extrafield* fields, const char* name) : picture(extrafield_get_byname(&fields, name)) {}

  explicit operator bool() const { return data; }
  bool has_size(int x, int y) const { return data && width == x && height == y; }
  size_t size() const { return static_cast<size_t>(width) * height; }
  T* row(int y) const { return data + static_cast<size_t>(y) * width; }
  T& operator()(int x, int y) const { return row(y)[x]; }
};

ZT_API rasterbuf* rasterbuf_alloc(const char* name, int width, int height);
ZT_API rendervoxfield* rendervoxfield_alloc(const char* name, int width, int height);
ZT_API extrafield* crcf_alloc(int width, int height);
ZT_API void rasterbuf_free(rasterbuf* buffer);
ZT_API void rendervoxfield_free(rendervoxfield* buffer);
ZT_API void crcf_free(extrafield* field);
// Gives the buffers of both eyes this size, since whoever asks for the voxel behind a pixel reads as far as the
// picture goes. Makes those that are missing, as commands may delete them. False when memory is short.
ZT_API bool eye_buffers_fit(extrafield** fields, int width, int height);
ZT_API void eye_buffers_clear(extrafield* fields);
ZT_API int rasterbuf_fill_none(rasterbuf* buffer);
ZT_API int rendervoxfield_fill_none(rendervoxfield* buffer);
ZT_API void crcf_zero(extrafield* field);
ZT_API int rasterbuf_realloc(rasterbuf* buffer, int width, int height);
ZT_API int rendervoxfield_realloc(rendervoxfield* buffer, int width, int height);
ZT_API int crcf_realloc(extrafield* field, int width, int height);
// These clear the buffer when its size changes, and when it cannot change.
ZT_API int rasterbuf_resize_if_needed(rasterbuf* buffer, int width, int height);
ZT_API int rendervoxfield_resize_if_needed(rendervoxfield* buffer, int width, int height);
ZT_API int rasterbuf_makesamesize(rasterbuf* buffer, const extrafield* other);
ZT_API int rendervoxfield_makesamesize(rendervoxfield* buffer, const extrafield* other);
// Enlarges a picture that was drawn with 1/xfactor of the columns and 1/yfactor of the rows into the top left
// corner of the buffer, in place.
ZT_API int rasterbuf_blowup(rasterbuf* buffer, int width, int height, int xfactor, int yfactor);
ZT_API int rendervoxfield_blowup(rendervoxfield* buffer, int width, int height, int xfactor, int yfactor);
ZT_API ggi_colorframe* colorframe_from_rasterbuf(const rasterbuf* buffer);
// Read dumps: a line "MIREL_RBD", the size, 20 bytes for each pixel. Null when one is broken or not complete.
ZT_API rasterbuf* rasterbuf_load(const char* name, const char* path);
ZT_API rendervoxfield* rendervox_load(const char* name, const char* path);
