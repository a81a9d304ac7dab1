#include "view/render_buffer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "core/file_access.h"
#include "core/parallel.h"
#include "images/colorframe.h"
#include "volume/field_storage.h"

static_assert(sizeof(rpix) == 12 && sizeof(rvox) == 12);

const rpix rpix_nopix = {0, 0, 0, 0, no_depth};
const rvox rvox_novox = {-9999, -9999, -9999};

// ---- Life and size ----

rasterbuf* rasterbuf_alloc(const char* name, int width, int height) {
  return extrafield_alloc_2d_private(name, sizeof(rpix), width, height);
}

rendervoxfield* rendervoxfield_alloc(const char* name, int width, int height) {
  return extrafield_alloc_2d_private(name, sizeof(rvox), width, height);
}

extrafield* crcf_alloc(int width, int height) {
  const int32_t sizes[] = {width, height};
  return extrafield_alloc_dim(color_checksums, EF_U32, 2, 2, sizes);
}

void rasterbuf_free(rasterbuf* buffer) { extrafield_free(buffer); }
void rendervoxfield_free(rendervoxfield* buffer) { extrafield_free(buffer); }
void crcf_free(extrafield* field) { extrafield_free(field); }

template <class T>
static int fill(extrafield* buffer, const T& value) {
  if (!picture<T>(buffer)) return 1;
  for_each_run(*buffer, [&](size_t plane, size_t first, size_t count) {
    std::fill_n(buffer->plane<T>(plane) + first, count, value);
  });
  return 0;
}

int rasterbuf_fill_none(rasterbuf* buffer) { return fill(buffer, rpix_nopix); }
int rendervoxfield_fill_none(rendervoxfield* buffer) { return fill(buffer, rvox_novox); }
void crcf_zero(extrafield* field) { fill(field, uint32_t{0}); }

void eye_buffers_clear(extrafield* fields) {
  for (const eye_buffers& eye : {right_eye, left_eye}) {
    rasterbuf_fill_none(extrafield_get_byname(&fields, eye.pixels));
    rendervoxfield_fill_none(extrafield_get_byname(&fields, eye.hits));
  }
}

static int resize(extrafield* buffer, int width, int height) {
  const ef_vector size = {{width, height, 1, 1, 1, 1, 1, 1}};
  return extrafield_realloc(buffer, &size);
}

int rasterbuf_realloc(rasterbuf* buffer, int width, int height) { return resize(buffer, width, height); }
int rendervoxfield_realloc(rendervoxfield* buffer, int width, int height) {
  return resize(buffer, width, height);
}
int crcf_realloc(extrafield* field, int width, int height) { return resize(field, width, height); }

template <class T>
static int resize_and_clear(extrafield* buffer, int width, int height, const T& none) {
  if (picture<T>(buffer).has_size(width, height)) return 0;
  const int result = resize(buffer, width, height);
  fill(buffer, none);
  return result;
}

int rasterbuf_resize_if_needed(rasterbuf* buffer, int width, int height) {
  return resize_and_clear(buffer, width, height, rpix_nopix);
}

int rendervoxfield_resize_if_needed(rendervoxfield* buffer, int width, int height) {
  return resize_and_clear(buffer, width, height, rvox_novox);
}

bool eye_buffers_fit(extrafield** fields, int width, int height) {
  constexpr struct {
    const char* name;
    extrafield* (*make)(const char*, int, int);
    int (*resize)(extrafield*, int, int);
  } buffers[] = {{right_eye.pixels, rasterbuf_alloc, rasterbuf_resize_if_needed},
                 {left_eye.pixels, rasterbuf_alloc, rasterbuf_resize_if_needed},
                 {right_eye.hits, rendervoxfield_alloc, rendervoxfield_resize_if_needed},
                 {left_eye.hits, rendervoxfield_alloc, rendervoxfield_resize_if_needed}};
  return std::ranges::all_of(buffers, [=](const auto& buffer) {
    if (extrafield* const field = extrafield_get_byname(fields, buffer.name))
      return buffer.resize(field, width, height) == 0;
    extrafield* const made = buffer.make(buffer.name, width, height);
    if (made) extrafield_add(fields, made);
    return made != nullptr;
  });
}

int rasterbuf_makesamesize(rasterbuf* buffer, const extrafield* other) {
  return rasterbuf_resize_if_needed(buffer, other->size[0], other->size[1]);
}

int rendervoxfield_makesamesize(rendervoxfield* buffer, const extrafield* other) {
  return rendervoxfield_resize_if_needed(buffer, other->size[0], other->size[1]);
}

// ---- Enlargement ----

namespace {

template <class T>
class enlargement {
 public:
  enlargement(const picture<T>& pixels, int width, int height, int xfactor, int yfactor)
      : pixels_(pixels),
        width_(std::min(width, pixels.width)),
        height_(std::min(height, pixels.height)),
        xfactor_(std::max(xfactor, 1)),
        yfactor_(std::max(yfactor, 1)),
        columns_(width_ / xfactor_),
        rows_(height_ / yfactor_) {}

  // What one round writes lies below all that is still to be read, so its rows do not depend on each other.
  void run() const {
    if (columns_ <= 0 || rows_ <= 0) return;
    for (int end = rows_, first; end > 0; end = first) {
      first = yfactor_ == 1 ? 0 : std::min((end + yfactor_ - 1) / yfactor_, end - 1);
      const size_t bytes = sizeof(T) * width_ * (end - first) * yfactor_;
      const int workers = workers_for(bytes / 4);  // a round is soon over
      parallel_slabs(workers, end - first, [&](int64_t from, int64_t to, int) {
        for (int64_t row = to; row-- > from;) enlarge_row(first + static_cast<int>(row));
      });
    }
  }

 private:
  // The last row and column take what the division left over.
  void enlarge_row(int row) const {
    const int top = row * yfactor_;
    const int bottom = (row == rows_ - 1 ? height_ : top + yfactor_) - 1;
    const T* const source = pixels_.row(row);
    T* const target = pixels_.row(bottom);
    if (xfactor_ == 1) {
      memmove(target, source, sizeof(T) * width_);
    } else {
      stretch_row(source, target);
    }
    for (int y = top; y < bottom; ++y) memcpy(pixels_.row(y), target, sizeof(T) * width_);
  }

  // From the right, since the source may lie in the target.
  void stretch_row(const T* source, T* target) const {
    int end = width_;
    for (int column = columns_; column-- > 0;) {
      const T pixel = source[column];
      const int begin = column * xfactor_;
      std::fill(target + begin, target + end, pixel);
      end = begin;
    }
  }

  picture<T> pixels_;
  int width_, height_, xfactor_, yfactor_;
  int columns_, rows_;  // of the reduced picture
};

}  // namespace

int rasterbuf_blowup(rasterbuf* buffer, int width, int height, int xfactor, int yfactor) {
  enlargement(picture<rpix>(buffer), width, height, xfactor, yfactor).run();
  return 0;
}

int rendervoxfield_blowup(rendervoxfield* buffer, int width, int height, int xfactor, int yfactor) {
  enlargement(picture<rvox>(buffer), width, height, xfactor, yfactor).run();
  return 0;
}

// ---- Pictures and dumps ----

ggi_colorframe* colorframe_from_rasterbuf(const rasterbuf* buffer) {
  const picture<rpix> pixels(buffer);
  ggi_colorframe* const frame = pixels ? ggi_colorframe_alloc(pixels.width, pixels.height) : nullptr;
  if (!frame) return nullptr;
  parallel_slabs(workers_for(pixels.size() * sizeof(rpix)), static_cast<int64_t>(pixels.size()),
                 [&](int64_t first, int64_t last, int) {
                   std::transform(pixels.data + first, pixels.data + last, frame->pixels + first,
                                  [](const rpix& pixel) -> ggi_color {
                                    return {pixel.r, pixel.g, pixel.b, pixel.a};
                                  });
                 });
  return frame;
}

namespace {

constexpr int record_bytes = 20;

template <class Number>
Number big_endian(const unsigned char* bytes) {
  uint32_t value = 0;
  for (size_t i = 0; i < sizeof(Number); ++i) value = value << 8 | bytes[i];
  return static_cast<Number>(value);
}

rpix read_pixel(const unsigned char* record) {
  return {big_endian<uint16_t>(record), big_endian<uint16_t>(record + 2), big_endian<uint16_t>(record + 4), 0,
          big_endian<int32_t>(record + 6)};
}

rvox read_voxel(const unsigned char* record) {
  return {big_endian<int16_t>(record + 10) * 65536, big_endian<int16_t>(record + 12) * 65536,
          big_endian<int16_t>(record + 14) * 65536};
}

struct stream_close {
  void operator()(FILE* stream) const { fclose(stream); }
};
struct field_delete {
  void operator()(extrafield* field) const { extrafield_free(field); }
};

template <class T>
extrafield* load_dump(const char* name, const char* path, T (*read)(const unsigned char*)) {
  const std::unique_ptr<FILE, stream_close> stream(open_file_for_load(path, MAGIC_RBD));
  char line[2048];
  for (int i = 0; i < 2; ++i) {
    if (!stream || !fgets_nocomment_noempty_killcrnl(line, sizeof line, stream.get())) return nullptr;
  }
  char* rest;
  const long width = strtol(line, &rest, 10), height = strtol(rest, nullptr, 10);
  if (width < 1 || height < 1 || width > INT_MAX || height > INT_MAX) return nullptr;
  std::unique_ptr<extrafield, field_delete> buffer(
      extrafield_alloc_2d_private(name, sizeof(T), static_cast<int>(width), static_cast<int>(height)));
  if (!buffer) return nullptr;
  const std::unique_ptr<unsigned char[]> records(new unsigned char[record_bytes * size_t(width)]);
  for (int y = 0; y < height; ++y) {
    if (fread(records.get(), record_bytes, width, stream.get()) != static_cast<size_t>(width)) return nullptr;
    T* const row = picture<T>(buffer.get()).row(y);
    for (long x = 0; x < width; ++x) row[x] = read(&records[x * record_bytes]);
  }
  return buffer.release();
}

}  // namespace

rasterbuf* rasterbuf_load(const char* name, const char* path) { return load_dump(name, path, read_pixel); }
rendervoxfield* rendervox_load(const char* name, const char* path) {
  return load_dump(name, path, read_voxel);
}
