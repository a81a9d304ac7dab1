#include "gui/widgets/palette.h"

#include <algorithm>

namespace {

constexpr ggi_color black = {0, 0, 0, 0xffff}, white = {0xffff, 0xffff, 0xffff, 0xffff};

// Perceived, 0 to 255.
int brightness(const ggi_color& color) { return (54 * color.r + 183 * color.g + 19 * color.b) >> 16; }

constexpr uint32_t text_colors[] = {0xffffff, 0x000000, 0x00007f, 0x009300, 0xff0000, 0x7f0000,
                                    0x9c009c, 0xfc7f00, 0xffff00, 0x00fc00, 0x009393, 0x00ffff,
                                    0x0000fc, 0xff00ff, 0x7f7f7f, 0xd2d2d2};

}  // namespace

ggi_color mixed(const ggi_color& first, const ggi_color& second, int part) {
  const auto channel = [=](uint32_t a, uint32_t b) {
    return static_cast<uint16_t>((a * (256 - part) + b * part) >> 8);
  };
  return {channel(first.r, second.r), channel(first.g, second.g), channel(first.b, second.b), 0xffff};
}

ggi_color readable_on(const ggi_color& background) { return brightness(background) > 120 ? black : white; }

widget_palette ggiWidgetPalCreateRGB(uint16_t red, uint16_t green, uint16_t blue) {
  const ggi_color base = {red, green, blue, 0xffff};
  const ggi_color text = readable_on(base);
  const bool dark = text == white;
  widget_palette made = {};
  ggi_color* const colors = made.colors;
  std::fill(colors, colors + widget_palette_size, base);
  for (int i = 0; i < 16; ++i) colors[i + 1] = ggiUnmapPixel(text_colors[i]);
  colors[PAL_DARK_EDGE] = mixed(base, black, dark ? 150 : 110);
  colors[PAL_BACKGROUND] = base;
  colors[PAL_DISABLED_TEXT] = mixed(base, text, 110);
  colors[PAL_EMPTY] = mixed(base, black, 96);
  colors[PAL_LIGHT_EDGE] = mixed(base, white, dark ? 60 : 140);
  colors[PAL_MARK] =
      dark ? ggi_color{0x3a3a, 0x7676, 0xb8b8, 0xffff} : ggi_color{0x1f1f, 0x5a5a, 0xa0a0, 0xffff};
  colors[PAL_TITLE_TEXT] = text;
  colors[PAL_TEXT] = text;
  colors[PAL_TITLE] = colors[PAL_MARK];
  colors[PAL_INACTIVE_TITLE] = mixed(base, text, 70);
  colors[PAL_FIELD] = dark ? mixed(base, black, 128) : mixed(base, white, 200);
  colors[PAL_DONE] = {0x4a4a, 0xb0b0, 0x6060, 0xffff};
  colors[PAL_HIGHLIGHT] = mixed(base, text, 50);
  colors[PAL_HIGHLIGHT_TEXT] = readable_on(colors[PAL_HIGHLIGHT]);
  colors[PAL_FACE] = mixed(base, white, dark ? 34 : 110);
  return made;
}

const widget_palette pal_standard = ggiWidgetPalCreateRGB(0x4444, 0x4444, 0x4444);
