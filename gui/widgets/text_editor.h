// What can be done to a text by typing: one core for the text line and the text area.
//
// The buffer is the value that scripts see; they may write into it at any time. Places are byte offsets, and
// the text always keeps its terminator.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "gui/widgets/control.h"
#include "gui/widgets/widget.h"

class ZT_API_CLASS text_editor {
 public:
  explicit text_editor(int capacity);  // of the buffer, with the terminator

  char* buffer() { return buffer_.data(); }
  const char* buffer() const { return buffer_.data(); }
  int capacity() const { return static_cast<int>(buffer_.size()); }
  std::string_view text() const;
  void assign(std::string_view text);  // cut to what fits; the cursor goes behind it
  void clamp();                        // after somebody wrote into the buffer

  int cursor() const { return cursor_; }
  int selection_start() const { return std::min(anchor_, end_); }
  int selection_end() const { return std::max(anchor_, end_); }  // equal: nothing is selected
  void select_all();
  void unselect() { anchor_ = end_ = 0; }

  // Where the lines begin, for Up, Down, Home and End; whoever wraps the text keeps this.
  std::vector<int> lines = {0};
  int line_of(int place) const;

  // Selections go to the clipboards of the visual, which may be null.
  enum outcome { IGNORED, MOVED, CHANGED };
  outcome key(const widget_event& what, ggi_visual* visual);
  outcome clipboard(const control_clipboard& request, ggi_visual* visual);
  outcome insert(std::string_view text);  // at the cursor, cut to what fits
  void point_at(int place, bool extend);
  void offer_selection(ggi_visual* visual) const;
  outcome paste_selection(ggi_visual* visual);  // of any program

 private:
  void erase(int from, int to);
  bool erase_selection();
  outcome type(char character);
  outcome backspace();
  outcome move(int to, bool extend, ggi_visual* visual);
  outcome move_line(int by, bool extend, ggi_visual* visual);

  std::vector<char> buffer_;
  int cursor_ = 0, anchor_ = 0, end_ = 0;
};
