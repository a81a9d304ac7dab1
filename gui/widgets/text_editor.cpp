#include "gui/widgets/text_editor.h"

#include <algorithm>
#include <cstring>

#include "gui/widgets/styled_text.h"
#include "platform/ggiwmh.h"

namespace {

constexpr int longest_offer = 1000;  // of a selection to other programs
constexpr int clipboard_size = 10240;
constexpr uint32_t control_a = 1, control_e = 5;

std::string read_clipboard(ggi_visual* visual, ggi_clipboard which) {
  std::string text(clipboard_size, '\0');
  const int length = visual ? ggiWmhClipboardGet(visual, which, text.data(), clipboard_size) : -1;
  text.resize(std::max(length, 0));
  return text;
}

}  // namespace

text_editor::text_editor(int capacity) : buffer_(std::clamp(capacity, 2, 1 << 24)) {}

std::string_view text_editor::text() const {
  return {buffer_.data(), strnlen(buffer_.data(), buffer_.size() - 1)};
}

void text_editor::clamp() {
  buffer_.back() = 0;
  const int length = static_cast<int>(text().size());
  for (int* place : {&cursor_, &anchor_, &end_}) *place = std::clamp(*place, 0, length);
}

void text_editor::assign(std::string_view text) {
  const size_t length = std::min(text.size(), buffer_.size() - 1);
  std::copy_n(text.begin(), length, buffer_.begin());
  buffer_[length] = 0;
  cursor_ = static_cast<int>(length);
  unselect();
}

void text_editor::select_all() {
  anchor_ = 0;
  cursor_ = end_ = static_cast<int>(text().size());
}

int text_editor::line_of(int place) const {
  const auto behind = std::ranges::upper_bound(lines, place);
  return std::max(static_cast<int>(behind - lines.begin()) - 1, 0);
}

void text_editor::erase(int from, int to) {
  memmove(buffer() + from, buffer() + to, text().size() - to + 1);
  for (int* place : {&cursor_, &anchor_, &end_}) {
    if (*place > from) *place = std::max(from, *place - (to - from));
  }
}

bool text_editor::erase_selection() {
  const int from = selection_start(), to = selection_end();
  if (from == to) return false;
  erase(from, to);
  unselect();
  return true;
}

text_editor::outcome text_editor::insert(std::string_view added) {
  const size_t length = text().size();
  added = added.substr(0, std::min(strnlen(added.data(), added.size()), buffer_.size() - 1 - length));
  if (added.empty()) return IGNORED;
  memmove(buffer() + cursor_ + added.size(), buffer() + cursor_, length - cursor_ + 1);
  std::ranges::copy(added, buffer() + cursor_);
  const int count = static_cast<int>(added.size());
  if (anchor_ != end_) {  // one behind the cursor moves, one around it grows
    const bool behind = selection_start() >= cursor_;
    for (int* place : {&anchor_, &end_}) {
      if (behind || *place > cursor_) *place += count;
    }
  }
  cursor_ += count;
  return CHANGED;
}

text_editor::outcome text_editor::type(char character) {
  const bool erased = erase_selection();
  const outcome typed = insert({&character, 1});
  return erased ? CHANGED : typed;
}

// A colour goes as a whole, or the rest of it would turn into text.
text_editor::outcome text_editor::backspace() {
  if (cursor_ == 0) return IGNORED;
  int from = 0;
  for (int next = 0; next < cursor_; next += std::max(text_control_length(text(), next), 1)) from = next;
  erase(from, cursor_);
  return CHANGED;
}

void text_editor::point_at(int place, bool extend) {
  clamp();
  const int to = std::clamp(place, 0, static_cast<int>(text().size()));
  if (!extend) anchor_ = to;
  if (extend && anchor_ == end_) anchor_ = cursor_;
  cursor_ = end_ = to;
}

text_editor::outcome text_editor::move(int to, bool extend, ggi_visual* visual) {
  if (to == cursor_ && (extend || anchor_ == end_)) return IGNORED;
  point_at(to, extend);
  offer_selection(visual);
  return MOVED;
}

text_editor::outcome text_editor::move_line(int by, bool extend, ggi_visual* visual) {
  const int here = line_of(cursor_), there = here + by;
  if (there < 0 || there >= static_cast<int>(lines.size())) return IGNORED;
  const bool last = there + 1 == static_cast<int>(lines.size());
  const int end = last ? static_cast<int>(text().size()) : lines[there + 1] - 1;
  return move(std::min(lines[there] + cursor_ - lines[here], end), extend, visual);
}

text_editor::outcome text_editor::key(const widget_event& what, ggi_visual* visual) {
  clamp();
  const uint32_t symbol = what.key();
  const bool extend = what.shift();
  const int length = static_cast<int>(text().size());
  const int line = line_of(cursor_);
  const bool last = line + 1 >= static_cast<int>(lines.size());
  switch (symbol) {
    case GII_LEFT:
      return move(std::max(cursor_ - 1, 0), extend, visual);
    case GII_RIGHT:
      return move(std::min(cursor_ + 1, length), extend, visual);
    case GII_UP:
      return move_line(-1, extend, visual);
    case GII_DOWN:
      return move_line(1, extend, visual);
    case control_a:
    case GII_HOME:
      return move(what.control() ? 0 : lines[line], extend, visual);
    case control_e:
    case GII_END:
      return move(last || what.control() ? length : lines[line + 1] - 1, extend, visual);
    case GII_ENTER:
      return type('\n');
    case GII_BACKSPACE:
      return backspace();
    case GII_DELETE:
      if (erase_selection()) return CHANGED;
      if (cursor_ == length) return IGNORED;
      erase(cursor_, cursor_ + std::max(text_control_length(text(), cursor_), 1));
      return CHANGED;
    default:
      return symbol >= 32 && symbol <= 255 ? type(static_cast<char>(symbol)) : IGNORED;
  }
}

text_editor::outcome text_editor::clipboard(const control_clipboard& request, ggi_visual* visual) {
  clamp();
  if (request.action == control_clipboard::PASTE) {
    const std::string added = read_clipboard(visual, GGI_WMH_CLIPBOARD);
    const bool erased = !added.empty() && erase_selection();
    return insert(added) == CHANGED || erased ? CHANGED : IGNORED;
  }
  if (anchor_ == end_ || !visual) return IGNORED;
  const std::string selected(text().substr(selection_start(), selection_end() - selection_start()));
  ggiWmhClipboardAdd(visual, GGI_WMH_CLIPBOARD, selected.c_str());
  return request.action == control_clipboard::CUT && erase_selection() ? CHANGED : MOVED;
}

void text_editor::offer_selection(ggi_visual* visual) const {
  const int length = selection_end() - selection_start();
  if (!visual || length < 1 || length > longest_offer) return;
  ggiWmhClipboardAdd(visual, GGI_WMH_SELECTION,
                     std::string(text().substr(selection_start(), length)).c_str());
}

text_editor::outcome text_editor::paste_selection(ggi_visual* visual) {
  clamp();
  return insert(read_clipboard(visual, GGI_WMH_SELECTION));
}
