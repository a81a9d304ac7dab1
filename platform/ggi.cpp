#include "platform/ggi.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "platform/shown_picture.h"
#include "platform/stem.h"
#include "platform/visual.h"

namespace {

constexpr int default_width = 640, default_height = 480;

// The part of a box that lies inside an area. Sums of coordinates do not fit into an int.
ggi_rectangle cut(const ggi_rectangle& area, int x, int y, int width, int height) {
  const auto end = [](int start, int size, int limit) {
    return static_cast<int>(std::min<int64_t>(int64_t{start} + size, limit));
  };
  return {std::max(x, area.left), std::max(y, area.top), end(x, width, area.right),
          end(y, height, area.bottom)};
}

bool inside(const ggi_rectangle& area, int x, int y) {
  return x >= area.left && x < area.right && y >= area.top && y < area.bottom;
}

void fill(ggi_visual* visual, const ggi_rectangle& box) {
  if (box.left >= box.right) return;
  for (int y = box.top; y < box.bottom; ++y) {
    std::fill_n(visual->at(box.left, y), box.right - box.left, visual->foreground);
  }
}

}  // namespace

void ggiPackColors(ggi_pixel* pixels, const ggi_color* colors, int count) {
  for (int i = 0; i < count; ++i) pixels[i] = ggiMapColor(colors[i]);
}

void ggiUnpackPixels(ggi_color* colors, const ggi_pixel* pixels, int count) {
  for (int i = 0; i < count; ++i) colors[i] = ggiUnmapPixel(pixels[i]);
}

ggi_visual* ggiOpen(gg_stem* stem, const char* display) {
  screen_display* screen;
  if (!choose_screen(display, &screen)) return nullptr;
  auto* const visual = new ggi_visual;
  constexpr uint32_t events = gii_mask(evKeyPress) | gii_mask(evKeyRelease) | gii_mask(evKeyRepeat) |
                              gii_mask(evPtrRelative) | gii_mask(evPtrAbsolute) | gii_mask(evPtrButtonPress) |
                              gii_mask(evPtrButtonRelease);
  visual->input = gii_add_source(stem, {"injected", 0, 0, events, 0, 0, 5});
  ggiSetMode(visual, 0, 0);
  if (screen) visual->screen = screen->open(visual->input, ggi_shown_picture(visual));
  return visual;
}

void ggiClose(ggi_visual* visual) {
  visual->screen.reset();
  giiClose(visual->input);
  delete visual;
}

gii_source* ggiGetInput(const ggi_visual* visual) { return visual->input; }

int ggiSetMode(ggi_visual* visual, int width, int height) {
  if (width == 0) width = default_width;
  if (height == 0) height = default_height;
  if (std::min(width, height) < 1 || std::max(width, height) > ggi_largest_size) return -1;
  std::vector<ggi_pixel> pixels(size_t(width) * height);
  ggiGetBox(visual, 0, 0, width, height, pixels.data());
  visual->pixels.swap(pixels);
  visual->width = width;
  visual->height = height;
  visual->clip = {0, 0, width, height};
  if (visual->screen) visual->screen->resize(width, height);
  return 0;
}

void ggiGetMode(const ggi_visual* visual, int* width, int* height) {
  *width = visual->width;
  *height = visual->height;
}

void ggiSetGCForeground(ggi_visual* visual, ggi_pixel pixel) { visual->foreground = pixel; }

ggi_pixel ggiGetGCForeground(const ggi_visual* visual) { return visual->foreground; }

void ggiSetGCClipping(ggi_visual* visual, int left, int top, int right, int bottom) {
  visual->clip = {std::max(left, 0), std::max(top, 0), std::min(right, visual->width),
                  std::min(bottom, visual->height)};
}

void ggiDrawPixel(ggi_visual* visual, int x, int y) { ggiPutPixel(visual, x, y, visual->foreground); }

void ggiPutPixel(ggi_visual* visual, int x, int y, ggi_pixel pixel) {
  if (inside(visual->clip, x, y)) *visual->at(x, y) = pixel;
}

ggi_pixel ggiGetPixel(const ggi_visual* visual, int x, int y) {
  return inside({0, 0, visual->width, visual->height}, x, y) ? *visual->at(x, y) : 0;
}

// One pixel for each step along the longer side. Only the steps that can meet the clip rectangle are made, so
// that a line to far away costs no more than what is seen of it.
void ggiDrawLine(ggi_visual* visual, int x1, int y1, int x2, int y2) {
  const int64_t dx = int64_t{x2} - x1, dy = int64_t{y2} - y1;
  const bool steep = std::abs(dy) > std::abs(dx);
  const int64_t steps = std::max(std::abs(dx), std::abs(dy));
  const int64_t start = steep ? y1 : x1;
  const bool backwards = (steep ? dy : dx) < 0;
  const int low = steep ? visual->clip.top : visual->clip.left;
  const int high = (steep ? visual->clip.bottom : visual->clip.right) - 1;
  const int64_t first = backwards ? start - high : low - start;
  const int64_t last = backwards ? start - low : high - start;
  const double slope_x = double(dx) / double(std::max<int64_t>(steps, 1));
  const double slope_y = double(dy) / double(std::max<int64_t>(steps, 1));
  for (int64_t i = std::max<int64_t>(first, 0); i <= std::min(last, steps); ++i) {
    const double step = double(i);
    ggiDrawPixel(visual, int(x1 + std::llround(slope_x * step)), int(y1 + std::llround(slope_y * step)));
  }
}

void ggiDrawBox(ggi_visual* visual, int x, int y, int width, int height) {
  fill(visual, cut(visual->clip, x, y, width, height));
}

void ggiFillscreen(ggi_visual* visual) { fill(visual, visual->clip); }

void ggiPutHLine(ggi_visual* visual, int x, int y, int width, const ggi_pixel* pixels) {
  ggiPutBox(visual, x, y, width, 1, pixels);
}

void ggiPutBox(ggi_visual* visual, int x, int y, int width, int height, const ggi_pixel* pixels) {
  const ggi_rectangle part = cut(visual->clip, x, y, width, height);
  if (part.left >= part.right) return;
  for (int row = part.top; row < part.bottom; ++row) {
    const ggi_pixel* const source = pixels + (int64_t{row} - y) * width + (int64_t{part.left} - x);
    std::copy_n(source, part.right - part.left, visual->at(part.left, row));
  }
}

void ggiGetBox(const ggi_visual* visual, int x, int y, int width, int height, ggi_pixel* pixels) {
  if (width < 1 || height < 1) return;
  const ggi_rectangle part = cut({0, 0, visual->width, visual->height}, x, y, width, height);
  if (part.right - part.left < width || part.bottom - part.top < height) {
    std::fill_n(pixels, int64_t{width} * height, 0);
  }
  if (part.left >= part.right) return;
  for (int row = part.top; row < part.bottom; ++row) {
    ggi_pixel* const target = pixels + (int64_t{row} - y) * width + (int64_t{part.left} - x);
    std::copy_n(visual->at(part.left, row), part.right - part.left, target);
  }
}

// ---- What others see ----

bell picture_flushed;

// Gives the part that is a new one.
static ggi_rectangle show(const ggi_visual& visual, shown_picture* shown, ggi_rectangle part) {
  const std::lock_guard guard(shown->mutex);
  if (shown->width != visual.width || shown->height != visual.height) {
    shown->width = visual.width;
    shown->height = visual.height;
    shown->pixels.resize(visual.pixels.size());
    shown->changed.resize((visual.height + shown_picture::band_rows - 1) / shown_picture::band_rows);
    part = {0, 0, visual.width, visual.height};
  }
  if (part.left >= part.right) return part;
  ++shown->flushes;
  for (int y = part.top; y < part.bottom; ++y) {
    std::copy_n(visual.at(part.left, y), part.right - part.left,
                &shown->pixels[part.left + size_t(y) * visual.width]);
    shown->changed[y / shown_picture::band_rows] = shown->flushes;
  }
  return part;
}

std::shared_ptr<shown_picture> ggi_shown_picture(ggi_visual* visual) {
  std::shared_ptr<shown_picture> shown = visual->shown.lock();
  if (shown) return shown;
  shown = std::make_shared<shown_picture>();
  visual->shown = shown;
  show(*visual, shown.get(), {});
  return shown;
}

void ggiFlush(ggi_visual* visual) { ggiFlushRegion(visual, 0, 0, visual->width, visual->height); }

void ggiFlushRegion(ggi_visual* visual, int x, int y, int width, int height) {
  const std::shared_ptr<shown_picture> shown = visual->shown.lock();
  if (!shown) return;
  const ggi_rectangle all = {0, 0, visual->width, visual->height};
  const ggi_rectangle part = show(*visual, shown.get(), cut(all, x, y, width, height));
  if (visual->screen && part.left < part.right && part.top < part.bottom) {
    visual->screen->show(part.left, part.top, part.right - part.left, part.bottom - part.top);
  }
  picture_flushed.ring();
}
