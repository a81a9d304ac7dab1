#include "gui/widgets/styled_text.h"

#include <algorithm>
#include <cstring>

int text_control_length(std::string_view text, size_t at) {
  const auto cut = [&](size_t length) { return static_cast<int>(std::min(length, text.size() - at)); };
  switch (text[at]) {
    case 0x03:
      return cut(4);
    case 0x10:
      return cut(2);
    case 0x02:
    case 0x13:
    case 0x15:
      return 1;
    default:
      return 0;
  }
}

widget_size text_cells(std::string_view text) {
  widget_size cells;
  int column = 0;
  bool started = false;
  for (size_t i = 0; i < text.size();) {
    const int control = text_control_length(text, i);
    if (control) {
      i += control;
      continue;
    }
    if (text[i++] == '\n') {
      ++cells.height;
      column = 0;
      started = false;
      continue;
    }
    started = true;
    cells.width = std::max(cells.width, ++column);
  }
  cells.height += started;
  return cells;
}

std::vector<int> wrapped_lines(std::string_view text, int columns, bool for_cursor) {
  std::vector<int> starts = {0};
  columns = std::max(columns, 1);
  int column = 0, behind_break = 0;  // 0: no break in this line
  const auto start = [&](int at) {
    starts.push_back(at);
    column = behind_break = 0;
    return at;
  };
  const int size = static_cast<int>(text.size());
  for (int i = 0; i < size;) {
    const int control = text_control_length(text, i);
    if (control) {
      i += control;
      continue;
    }
    const char c = text[i];
    if (c == '\n') {
      i = start(i + 1);
      continue;
    }
    if (!for_cursor && column >= columns && c != ' ') {
      i = start(behind_break ? behind_break : i);
      continue;
    }
    ++i;
    ++column;
    if (strchr("\t\r !)-/<=>?]_}", c)) behind_break = i;
    if (for_cursor && column >= columns) i = start(behind_break ? behind_break : i);
  }
  return starts;
}

void draw_styled(widget_canvas& to, int x, int y, std::string_view line, text_style* style,
                 const font& which) {
  const font_glyphs& glyphs = which.glyphs;
  for (size_t i = 0; i < line.size();) {
    const int control = text_control_length(line, i);
    if (control) {
      const auto byte = [&](int n) { return static_cast<uint8_t>(line[i + n]); };
      if (line[i] == 0x15) style->underlined = !style->underlined;
      if (control == 4 && !style->fixed) {
        const auto wide = [](int value) { return static_cast<uint16_t>(value * 257); };
        style->color = {wide(byte(1)), wide(byte(2)), wide(byte(3)), 0xffff};
      }
      if (control == 2 && byte(1) < 64 && !style->fixed) style->color = to.color(byte(1) + 1);
      i += control;
      continue;
    }
    size_t end = i + 1;
    while (end < line.size() && !text_control_length(line, end)) ++end;
    const int width = static_cast<int>(end - i) * glyphs.xspacing;
    to.text(x, y, line.substr(i, end - i), style->color, &which);
    if (style->underlined) to.fill({x, y + glyphs.yspacing * 8 / 9, width, 1}, style->color);
    x += width;
    i = end;
  }
}
