// Texts with control bytes, as labels, text areas and their editor have them. Everything else is one cell:
//
//   0x03 r g b   the colour, 8 bits a channel
//   0x10 n       colour n + 1 of the palette, below 64
//   0x15         underlining on and off
//   0x02, 0x13   nothing
#pragma once

#include <string_view>
#include <vector>

#include "gui/widgets/widget_canvas.h"

// How many bytes the control at that place takes, 0 for a character. Never reaches beyond the text.
int text_control_length(std::string_view text, size_t at);

struct text_style {
  ggi_color color;
  bool underlined = false;
  bool fixed = false;  // the text's own colours are ignored
};

// The longest line and the number of lines; a last one without characters does not count.
widget_size text_cells(std::string_view text);

// Where the lines begin. `for_cursor`: a full line leaves no room behind its last character, as one types.
std::vector<int> wrapped_lines(std::string_view text, int columns, bool for_cursor);

// One line; the style goes on into the next.
void draw_styled(widget_canvas& to, int x, int y, std::string_view line, text_style* style,
                 const font& which);
