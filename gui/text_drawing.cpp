#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "core/global_state.h"
#include "gui/font.h"
#include "images/colorframe.h"
#include "view/render.h"

namespace {

constexpr uint16_t opaque = 0xffff;
constexpr int in_front_of_all = -2559744;

// Calls ink(x, y) for each pixel.
template <class Ink>
void draw_character(const font_glyphs& glyphs, unsigned char character, int64_t left, int64_t top,
                    Ink&& ink) {
  constexpr int64_t far_away = 1 << 30;  // no picture reaches so far
  if (std::max(std::abs(left), std::abs(top)) > far_away) return;
  const uint8_t* row = glyphs.bits.data() + size_t{character} * glyphs.glyph_bytes;
  for (int y = 0; y < glyphs.height; ++y, row += glyphs.row_bytes) {
    for (int x = 0; x < glyphs.width; ++x) {
      if (row[x / 8] & 0x80 >> x % 8) ink(static_cast<int>(left) + x, static_cast<int>(top) + y);
    }
  }
}

template <class Ink>
void draw_line(const font_glyphs* glyphs, const font_glyphs* spacing, int64_t x, int64_t y, const char* text,
               Ink&& ink) {
  for (; *text; ++text, x += spacing->xspacing) {
    draw_character(*glyphs, static_cast<unsigned char>(*text), x, y, ink);
  }
}

// The same for a target of a known size: the pixels outside are left out.
template <class Pixel, class Ink>
auto within(Pixel* pixels, int width, int height, Ink&& ink) {
  return [=](int x, int y) {
    if (x >= 0 && y >= 0 && x < width && y < height) ink(pixels[x + int64_t{y} * width]);
  };
}

auto on_visual(ggi_visual* visual, ggi_pixel pixel) {
  return [=](int x, int y) { ggiPutPixel(visual, x, y, pixel); };
}

// Parts behind the picture get the second colour.
auto in_buffer(const canvas& over, int depth, const ggi_color* color, const ggi_color* hidden) {
  const ggi_color front = *color;
  ggi_color behind = hidden ? *hidden : front;
  if (!hidden) behind.a >>= 1;
  return [=](int x, int y) {
    if (!over.holds(x, y)) return;
    rpix& pixel = over.pixels(x, y);
    const bool visible = over.half_slice > 0 ? !over.hides(pixel, depth) : depth < pixel.depth;
    const ggi_color& ink = visible ? front : behind;
    if (visible && ink.a == opaque)
      pixel = {ink.r, ink.g, ink.b, ink.a, pixel.depth};
    else
      blend_into(pixel, ink);
  };
}

const font* chosen_font(const font* wanted) {
  if (!wanted) wanted = global_state.text_font;
  return wanted ? wanted : font_getdefault();
}

std::vector<std::string_view> lines_of(std::string_view text, char separator = '\n') {
  std::vector<std::string_view> lines;
  for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1)) {
    lines.push_back(text.substr(0, end));
  }
  lines.push_back(text);
  return lines;
}

}  // namespace

void font_draw(const font_glyphs* glyphs, const font_glyphs* spacing, ggi_visual* visual, int x, int y,
               const char* text) {
  font_draw_pixcol(glyphs, spacing, visual, x, y, text, ggiGetGCForeground(visual));
}

void font_draw_pixcol(const font_glyphs* glyphs, const font_glyphs* spacing, ggi_visual* visual, int x, int y,
                      const char* text, ggi_pixel pixel) {
  draw_line(glyphs, spacing, x, y, text, on_visual(visual, pixel));
}

void font_draw_o_pixcol(const font* which, ggi_visual* visual, int x, int y, const char* text,
                        ggi_pixel text_pixel, ggi_pixel outline_pixel) {
  draw_line(&which->outline, &which->outline, x, y, text, on_visual(visual, outline_pixel));
  draw_line(&which->glyphs, &which->outline, int64_t{x} + 1, int64_t{y} + 1, text,
            on_visual(visual, text_pixel));
}

void font_draw_rasterbuf(const font_glyphs* glyphs, const font_glyphs* spacing, const canvas& over, int x,
                         int y, int depth, const char* text, const ggi_color* color,
                         const ggi_color* hidden) {
  draw_line(glyphs, spacing, x, y, text, in_buffer(over, depth, color, hidden));
}

int render_text_color(const canvas& over, const font* which, int x, int y, int half_columns, int half_lines,
                      int depth, const char* text, const ggi_color* color, const ggi_color* hidden) {
  which = chosen_font(which);
  if (!which) return -1;
  const font_glyphs& glyphs = which->glyphs;
  draw_line(&glyphs, &glyphs, x + int64_t{half_columns} * glyphs.xspacing / 2,
            y + int64_t{half_lines} * glyphs.yspacing / 2, text, in_buffer(over, depth, color, hidden));
  return 0;
}

int render_text_color_o(const canvas& over, const font* which, int x, int y, int half_columns, int half_lines,
                        int depth, const char* text, const ggi_color* color, const ggi_color* outline,
                        const ggi_color* hidden, const ggi_color* hidden_outline) {
  which = chosen_font(which);
  if (!which) return -1;
  const font_glyphs& ring = which->outline;
  const int64_t left = x + int64_t{half_columns} * ring.xspacing / 2;
  const int64_t top = y + int64_t{half_lines} * ring.yspacing / 2;
  draw_line(&ring, &ring, left, top, text, in_buffer(over, depth, outline, hidden_outline));
  draw_line(&which->glyphs, &ring, left + 1, top + 1, text, in_buffer(over, depth, color, hidden));
  return 0;
}

int show_caption(view* where, const char* text) {
  rasterbuf* const buffer = extrafield_get_byname(&where->fields, right_eye.pixels);
  if (!buffer) return 0;
  constexpr ggi_color color = {opaque, opaque, opaque, 0xc000}, outline = {0, 0, 0, 0x8000};
  std::vector<std::string_view> lines = lines_of(std::string_view(text).substr(0, 1023));
  const auto parts = lines_of(lines.back(), '\2');
  lines.pop_back();
  lines.insert(lines.end(), parts.begin(), parts.end());
  const auto count = static_cast<int>(lines.size());
  int result = 0;
  for (int i = 0; i < count; ++i) {
    const std::string line(lines[i]);
    result = render_text_color_o(buffer, where->font, where->width / 2, where->height * 4 / 5,
                                 -static_cast<int>(line.size()), -8 * count / 5 + 2 * i, in_front_of_all,
                                 line.c_str(), &color, &outline, &color, &outline);
  }
  extrafield_changed(buffer);
  return result;
}

[[gnu::constructor]] static void draw_captions_of_views() { view_draw_caption = show_caption; }

void font_draw_colorframe(const font_glyphs* glyphs, const font_glyphs* spacing, ggi_colorframe* frame, int x,
                          int y, const char* text, const ggi_color* color) {
  const ggi_color over = *color;
  const uint32_t alpha = over.a, rest = opaque - over.a;
  const auto ink = [=](ggi_color& pixel) {
    const auto blend = [=](uint16_t below, uint16_t above) {
      return static_cast<uint16_t>((rest * below + alpha * above) / opaque);
    };
    if (over.a == opaque)
      pixel = over;
    else
      pixel = {blend(pixel.r, over.r), blend(pixel.g, over.g), blend(pixel.b, over.b), pixel.a};
  };
  draw_line(glyphs, spacing, x, y, text, within(frame->pixels, frame->width, frame->height, ink));
}

ggi_colorframe* font_draw_o_new_colorframe(const font* which, const char* text, const text_colors* colors) {
  const std::vector<std::string_view> lines = lines_of(text);
  size_t longest = 0;
  for (const std::string_view line : lines) longest = std::max(longest, line.size());
  const font_glyphs& ring = which->outline;
  const size_t width = longest * ring.xspacing, height = (lines.size() - (longest == 0)) * ring.yspacing;
  constexpr size_t most = INT32_MAX;
  ggi_colorframe* const frame =
      *text ? width > most || height > most
                  ? nullptr
                  : ggi_colorframe_alloc(static_cast<int>(width), static_cast<int>(height))
            : ggi_colorframe_alloc(1, 1);
  if (!frame) return nullptr;
  ggi_colorframe_fill(frame, &colors->background);
  const auto put = [&](const ggi_color& color) {
    return within(frame->pixels, frame->width, frame->height, [=](ggi_color& pixel) { pixel = color; });
  };
  int64_t y = 0;
  for (const std::string_view line : lines) {
    int64_t x = 0;
    for (const char c : line) {
      const auto character = static_cast<unsigned char>(c);
      draw_character(which->glyphs, character, x + 1, y + 1, put(colors->text));
      draw_character(ring, character, x, y, put(colors->outline));
      x += ring.xspacing;
    }
    y += ring.yspacing;
  }
  return frame;
}
