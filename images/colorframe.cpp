#include "images/colorframe.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>
#include <vector>

#include "core/big_memory.h"

namespace {

constexpr int64_t most_pixels = int64_t{1} << 30;  // so that their number fits into an int everywhere
constexpr uint32_t opaque = 0xffff;

int64_t pixel_count(const ggi_colorframe* frame) { return int64_t{frame->width} * frame->height; }

ggi_color* row(const ggi_colorframe* frame, int64_t y) { return frame->pixels + y * frame->width; }

// Laid over another colour by its share of 65535. The products of two 16-bit numbers need 32 bits, their sum
// does not overflow.
uint32_t weighted(uint16_t below, uint16_t above, uint16_t alpha) {
  return uint32_t{below} * static_cast<uint16_t>(opaque - alpha) + uint32_t{above} * alpha;
}

uint16_t blend(uint16_t below, uint16_t above, uint16_t alpha) {
  return static_cast<uint16_t>(weighted(below, above, alpha) >> 16);
}

// Divides by 65535 exactly, for all that weighted() can give.
uint16_t blend_exact(uint16_t below, uint16_t above, uint16_t alpha) {
  const uint32_t sum = weighted(below, above, alpha);
  return static_cast<uint16_t>((sum + 1 + (sum >> 16)) >> 16);
}

// Which source line (column or row) each line of a scaled picture shows; -1 for none. The bands at both ends
// keep their size.
std::vector<int> scaled_lines(int source, int target, int first_band, int last_band) {
  int64_t first = std::max(first_band, 0), last = std::max(last_band, 0);
  if (first + last > target) {
    const int64_t both = std::min({(first + last - target + 1) / 2, first, last});
    first -= both;
    last -= both;
    int64_t& left_over = first > 0 ? first : last;
    left_over = std::min<int64_t>(left_over, target);
  }
  std::vector<int> lines(target);
  for (int64_t i = 0; i < target; ++i) {
    int64_t line = first;
    if (i < first) {
      line = i;
    } else if (i > target - last) {
      line = i + source - target;
    } else if (target != first + last) {
      line += (source - last - first) * (i - first) / (target - last - first);
    }
    lines[i] = line >= 0 && line < source ? static_cast<int>(line) : -1;
  }
  return lines;
}

// A frame's place in a composition, on one axis.
struct placement {
  int size;
  double offset;  // from a coordinate of the result to one of the frame

  // As in scaled_lines.
  std::vector<int> lines(int count) const {
    std::vector<int> found(count);
    for (int i = 0; i < count; ++i) {
      const double line = i + offset;
      found[i] = line > -1 && line < size ? static_cast<int>(line) : -1;
    }
    return found;
  }
};

struct composed_axis {
  int size = 0;
  placement first, second;
};

enum compose_mode { size_of_first = 1, size_of_second = 2, intersection = 3, size_of_both = 4 };

// The anchors of both frames meet.
composed_axis compose_axis(int mode, int size1, double anchor1, int size2, double anchor2) {
  const double shift = anchor2 - anchor1;
  composed_axis axis{size1, {size1, 0}, {size2, shift}};
  if (mode == size_of_second || (mode == size_of_both && shift > 0)) {
    axis.first.offset = -shift;
    axis.second.offset = 0;
  }
  if (mode == size_of_second) axis.size = size2;
  if (mode == size_of_both) {
    const double size = std::max(size1 - axis.first.offset, size2 - axis.second.offset);
    axis.size = size < most_pixels ? static_cast<int>(size) : -1;
  }
  return axis;
}

constexpr int cursor_width = 10, cursor_height = 16;
constexpr char cursor_picture[cursor_height][cursor_width + 1] = {
    "BB........", "BWB.......", "BWWB......", "BWWWB.....", "BWWWWB....", "BWWWWWB...",
    "BWWWWWWB..", "BWWWWWWWB.", "BWWWWWWWWB", "BWWWWWBBBB", "BWWBWWB...", "BWB.BWWB..",
    "BB..BWWB..", ".....BWWB.", ".....BWWB.", "......BB..",
};

}  // namespace

ggi_colorframe* ggi_colorframe_alloc(int width, int height) {
  if (width < 0 || height < 0 || int64_t{width} * height > most_pixels) return nullptr;
  const size_t bytes = std::max<size_t>(size_t(width) * height, 1) * sizeof(ggi_color);
  auto* const pixels = big_fits(bytes) ? static_cast<ggi_color*>(malloc(bytes)) : nullptr;
  auto* const frame = pixels ? new (std::nothrow) ggi_colorframe{width, height, pixels} : nullptr;
  if (!frame) free(pixels);
  return frame;
}

void ggi_colorframe_free(ggi_colorframe* frame) {
  if (!frame) return;
  free(frame->pixels);
  delete frame;
}

ggi_colorframe* ggi_colorframe_clone(const ggi_colorframe* frame) {
  ggi_colorframe* const copy = frame ? ggi_colorframe_alloc(frame->width, frame->height) : nullptr;
  if (copy) std::copy_n(frame->pixels, pixel_count(frame), copy->pixels);
  return copy;
}

int ggi_colorframe_fill(ggi_colorframe* frame, const ggi_color* color) {
  const auto count = static_cast<int>(pixel_count(frame));
  std::fill_n(frame->pixels, count, *color);
  return count;
}

int ggi_colorframe_blend_under(ggi_colorframe* frame, const ggi_color* background) {
  const ggi_color below = *background;
  const auto count = static_cast<int>(pixel_count(frame));
  ggi_color* const pixels = frame->pixels;
  for (int i = 0; i < count; ++i) {
    ggi_color& pixel = pixels[i];
    const uint16_t alpha = pixel.a;
    pixel = {blend(below.r, pixel.r, alpha), blend(below.g, pixel.g, alpha), blend(below.b, pixel.b, alpha),
             alpha};
  }
  return count;
}

ggi_colorframe* ggi_colorframe_resize(const ggi_colorframe* frame, int width, int height, int left, int top,
                                      int right, int bottom) {
  ggi_colorframe* const result = ggi_colorframe_alloc(width, height);
  if (!result) return nullptr;
  const std::vector<int> columns = scaled_lines(frame->width, width, left, right);
  const std::vector<int> rows = scaled_lines(frame->height, height, top, bottom);
  for (int y = 0; y < height; ++y) {
    ggi_color* const target = row(result, y);
    if (rows[y] < 0) {
      std::fill_n(target, width, ggi_color());
    } else if (y > 0 && rows[y] == rows[y - 1]) {
      std::copy_n(row(result, y - 1), width, target);
    } else {
      const ggi_color* const source = row(frame, rows[y]);
      for (int x = 0; x < width; ++x) target[x] = columns[x] < 0 ? ggi_color() : source[columns[x]];
    }
  }
  return result;
}

ggi_colorframe* ggi_colorframe_compose(const ggi_colorframe* first, const ggi_colorframe* second, double x1,
                                       double y1, double x2, double y2, int dx, int dy, int mode,
                                       const ggi_color* background) {
  if (mode == intersection) {
    fputs("AIEE - Intersect not implemented.\n", stderr);
    return ggi_colorframe_clone(second);
  }
  if (mode < size_of_first || mode > size_of_both) return nullptr;
  const composed_axis across =
      compose_axis(mode, first->width, x1 * first->width, second->width, x2 * second->width + dx);
  const composed_axis down =
      compose_axis(mode, first->height, y1 * first->height, second->height, y2 * second->height + dy);
  ggi_colorframe* const result = ggi_colorframe_alloc(across.size, down.size);
  if (!result) return nullptr;
  const std::vector<int> columns1 = across.first.lines(across.size), rows1 = down.first.lines(down.size);
  const std::vector<int> columns2 = across.second.lines(across.size), rows2 = down.second.lines(down.size);
  for (int y = 0; y < result->height; ++y) {
    ggi_color* const target = row(result, y);
    for (int x = 0; x < result->width; ++x) {
      ggi_color color = *background;
      if (rows1[y] >= 0 && columns1[x] >= 0) color = row(first, rows1[y])[columns1[x]];
      if (rows2[y] >= 0 && columns2[x] >= 0) {
        const ggi_color over = row(second, rows2[y])[columns2[x]];
        const uint32_t uncovered = (opaque - over.a) * (opaque - color.a) >> 16;
        color = {blend(color.r, over.r, over.a), blend(color.g, over.g, over.a),
                 blend(color.b, over.b, over.a), static_cast<uint16_t>(opaque - uncovered)};
      }
      target[x] = color;
    }
  }
  return result;
}

ggi_colorframe* ggi_colorframe_tint(ggi_colorframe* frame, const ggi_color* tint,
                                    const ggi_color* modulation) {
  constexpr double full = opaque;
  const double tint_alpha = tint->a;
  const double below[3] = {tint_alpha * tint->r / full, tint_alpha * tint->g / full,
                           tint_alpha * tint->b / full};
  const ggi_color factor = *modulation;
  const auto modulated = [](uint16_t value, uint16_t by) {
    return static_cast<double>(static_cast<uint16_t>(value * double(by) / full));
  };
  const int64_t count = pixel_count(frame);
  for (int64_t i = 0; i < count; ++i) {
    ggi_color& pixel = frame->pixels[i];
    const double alpha = modulated(pixel.a, factor.a);
    const double rest = full - alpha;
    const auto over = [&](uint16_t value, uint16_t by, double under) {
      return static_cast<uint16_t>((under * rest + alpha * modulated(value, by)) / full);
    };
    const double cover = (alpha * alpha + tint_alpha * tint_alpha * rest / full) / full;
    pixel = {over(pixel.r, factor.r, below[0]), over(pixel.g, factor.g, below[1]),
             over(pixel.b, factor.b, below[2]), static_cast<uint16_t>(cover)};
  }
  return frame;
}

void ggi_colorframe_emboss(ggi_colorframe* target, const ggi_colorframe* source, int x, int y) {
  const int64_t left = std::max(x, 0), right = std::min<int64_t>(int64_t{x} + source->width, target->width);
  const int64_t top = std::max(y, 0), bottom = std::min<int64_t>(int64_t{y} + source->height, target->height);
  for (int64_t line = top; line < bottom; ++line) {
    ggi_color* const below = row(target, line) + left;
    const ggi_color* const above = row(source, line - y) + (left - x);
    for (int64_t i = 0; i < right - left; ++i) {
      const ggi_color over = above[i], under = below[i];
      below[i] = {blend_exact(under.r, over.r, over.a), blend_exact(under.g, over.g, over.a),
                  blend_exact(under.b, over.b, over.a), over.a == opaque ? over.a : under.a};
    }
  }
}

void ggi_colorframe_emboss_mouse_cursor(ggi_colorframe* target, int x, int y) {
  ggi_color pixels[cursor_width * cursor_height];
  for (int i = 0; i < cursor_width * cursor_height; ++i) {
    const char kind = cursor_picture[i / cursor_width][i % cursor_width];
    if (kind == 'B') pixels[i] = {0, 0, 0, opaque};
    if (kind == 'W') pixels[i] = {opaque, opaque, opaque, opaque};
  }
  const ggi_colorframe cursor = {cursor_width, cursor_height, pixels};
  ggi_colorframe_emboss(target, &cursor, x - 1, y - 1);
}

int ggi_colorframe_put(ggi_visual* visual, int x, int y, const ggi_colorframe* frame) {
  if (!visual || !frame) return 1;
  const int64_t count = pixel_count(frame);
  const std::unique_ptr<ggi_pixel[]> pixels(new (std::nothrow) ggi_pixel[count]);
  if (!pixels) return 1;
  ggiPackColors(pixels.get(), frame->pixels, static_cast<int>(count));
  ggiPutBox(visual, x, y, frame->width, frame->height, pixels.get());
  return 0;
}

int ggi_colorframe_put_shaped(ggi_visual* visual, int x, int y, const ggi_colorframe* frame) {
  if (!visual || !frame) return 1;
  const std::unique_ptr<ggi_pixel[]> pixels(new (std::nothrow) ggi_pixel[frame->width]);
  if (!pixels) return 1;
  const auto shows = [](const ggi_color& color) { return color.a >= 0x8000; };
  for (int line = 0; line < frame->height; ++line) {
    const ggi_color* const begin = row(frame, line);
    const ggi_color* const end = begin + frame->width;
    for (const ggi_color* from = std::find_if(begin, end, shows); from != end;) {
      const ggi_color* const to = std::find_if_not(from, end, shows);
      const auto length = static_cast<int>(to - from);
      ggiPackColors(pixels.get(), from, length);
      ggiPutHLine(visual, x + static_cast<int>(from - begin), y + line, length, pixels.get());
      from = std::find_if(to, end, shows);
    }
  }
  return 0;
}

ggi_colorframe* ggi_colorframe_get(ggi_visual* visual, int x, int y, int width, int height) {
  ggi_colorframe* const frame = ggi_colorframe_alloc(width, height);
  if (!frame) return nullptr;
  const std::unique_ptr<ggi_pixel[]> pixels(new (std::nothrow) ggi_pixel[width]);
  if (!pixels) {
    ggi_colorframe_free(frame);
    return nullptr;
  }
  for (int line = 0; line < height; ++line) {
    ggiGetBox(visual, x, y + line, width, 1, pixels.get());
    ggiUnpackPixels(row(frame, line), pixels.get(), width);
  }
  return frame;
}
