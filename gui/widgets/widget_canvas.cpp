#include "gui/widgets/widget_canvas.h"

#include <string>
#include <vector>

#include "core/global_state.h"
#include "images/colorframe.h"

// The default font is small, for use in pictures.
const font* widget_font() {
  if (global_state.text_font) return global_state.text_font;
  const font* const readable = font_find_byname("9x15");
  return readable ? readable : font_getdefault();
}

widget_canvas::widget_canvas(ggi_visual* visual, const widget_palette& palette, const widget_area& clip)
    : visual_(visual), palette_(palette), clip_(clip) {
  ggiSetGCClipping(visual, clip.x, clip.y, clip.right(), clip.bottom());
}

void widget_canvas::fill(const widget_area& area, const ggi_color& color) {
  if (area.empty()) return;
  ggiSetGCForeground(visual_, ggiMapColor(color));
  ggiDrawBox(visual_, area.x, area.y, area.width, area.height);
}

void widget_canvas::frame(const widget_area& area, const ggi_color& color) {
  if (area.empty()) return;
  fill({area.x, area.y, area.width, 1}, color);
  fill({area.x, area.bottom() - 1, area.width, 1}, color);
  fill({area.x, area.y + 1, 1, area.height - 2}, color);
  fill({area.right() - 1, area.y + 1, 1, area.height - 2}, color);
}

void widget_canvas::face(const widget_area& area, int color, int edge) {
  fill(area.shrunk(1), color);
  fill({area.x + 2, area.y, area.width - 4, 1}, edge);
  fill({area.x + 2, area.bottom() - 1, area.width - 4, 1}, edge);
  fill({area.x, area.y + 2, 1, area.height - 4}, edge);
  fill({area.right() - 1, area.y + 2, 1, area.height - 4}, edge);
  for (const int x : {area.x + 1, area.right() - 2}) {
    for (const int y : {area.y + 1, area.bottom() - 2}) fill({x, y, 1, 1}, edge);
  }
}

void widget_canvas::text(int x, int y, std::string_view text, int color, const font* which) {
  this->text(x, y, text, palette_.colors[color], which);
}

void widget_canvas::text(int x, int y, std::string_view text, const ggi_color& color, const font* which) {
  if (!which || y >= clip_.bottom() || y + which->glyphs.height <= clip_.y) return;
  font_draw_pixcol(&which->glyphs, &which->glyphs, visual_, x, y, std::string(text).c_str(),
                   ggiMapColor(color));
}

void widget_canvas::picture(const widget_area& area, const ggi_colorframe& frame, int from_x, int from_y) {
  const widget_area source = {area.x - from_x, area.y - from_y, frame.width, frame.height};
  const widget_area seen = clip_ & area & source;
  if (seen.empty()) return;
  std::vector<ggi_pixel> row(seen.width);
  for (int y = seen.y; y < seen.bottom(); ++y) {
    const ggi_color* const above = frame.pixels + int64_t{y - source.y} * frame.width + (seen.x - source.x);
    ggiGetBox(visual_, seen.x, y, seen.width, 1, row.data());
    for (int i = 0; i < seen.width; ++i) {
      const uint32_t alpha = above[i].a, rest = 0xffff - alpha;
      const auto blend = [=](uint32_t below, uint32_t over) {
        return ((below * 257 * rest + over * alpha) / 0xffff) >> 8;
      };
      const ggi_pixel below = row[i];
      row[i] = blend(below >> 16 & 255, above[i].r) << 16 | blend(below >> 8 & 255, above[i].g) << 8 |
               blend(below & 255, above[i].b);
    }
    ggiPutHLine(visual_, seen.x, y, seen.width, row.data());
  }
}
