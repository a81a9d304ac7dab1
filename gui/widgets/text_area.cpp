// Many lines of text that wrap, to read or to type into.
#include <algorithm>

#include "gui/widgets/stock.h"
#include "gui/widgets/styled_text.h"
#include "gui/widgets/text_editor.h"

namespace {

class text_area : public ggi_widget {
 public:
  text_area(const char* text, int columns, int least, int most, int capacity, uint32_t options,
            const font* which, const ggi_color* color)
      : ggi_widget("MRTextArea"),
        editor_(std::max(capacity, 2)),
        columns_(std::max(columns, 1)),
        least_(std::max(least, 0)),
        most_(std::max(most, least_)),
        options_(options),
        font_(which ? which : widget_font()),
        color_(color ? *color : ggi_color{}),
        wrap_(columns_) {
    if (editable()) flags |= WIDGET_FOCUSABLE;
    editor_.assign(text ? text : "");
    editor_.point_at(0, false);
    wrap();
  }

  widget_sizes measure() override {
    const int cell_width = font_ ? font_->glyphs.xspacing : 1,
              cell_height = font_ ? font_->glyphs.yspacing : 1;
    const widget_size size = {columns_ * cell_width + 2 * inset(),
                              visible_lines() * cell_height + 2 * inset()};
    return {size, size};
  }

  void arrange() override {
    if (!font_) return;
    const int room = std::max((inside().width - 2 * inset()) / font_->glyphs.xspacing, 1);
    if (room == wrap_) return;
    wrap_ = room;
    const int before = visible_lines();
    wrap();
    if (visible_lines() != before) ask_layout();
  }

  void paint(widget_canvas& to) override;
  bool event(const widget_event& what) override;

  bool control(std::string_view message, void* record) override {
    auto request = message == "CLIPBOARD" ? static_cast<control_clipboard*>(record) : nullptr;
    if (!request || !focused()) return false;
    if (!editable() && request->action != control_clipboard::COPY) return true;
    done(editor_.clipboard(*request, visual()), nullptr);
    return true;
  }

  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", editor_.buffer(), editor_.capacity(), on_assignment()}};
    publish_fields(scope, fields);
  }
  void assigned() override {
    editor_.clamp();
    follow_text();
  }

 private:
  bool editable() const { return options_ & TEXT_AREA_EDITABLE; }
  int inset() const { return editable() ? 4 : 0; }
  int visible_lines() const {
    const auto lines = static_cast<int>(editor_.lines.size());
    const bool last_is_empty = editor_.lines.back() == static_cast<int>(editor_.text().size());
    return std::clamp(lines - (last_is_empty && !editable()), least_, most_);
  }
  void wrap() { editor_.lines = wrapped_lines(editor_.text(), wrap_, editable()); }
  void follow_text() {
    const int before = visible_lines();
    wrap();
    if (visible_lines() != before) ask_layout();
    changed();
  }
  bool done(text_editor::outcome result, const widget_event* what) {
    if (result == text_editor::IGNORED) return false;
    follow_text();
    fire(WIDGET_STATECHANGE, what);
    return true;
  }
  int end_of(size_t line) const {
    return line + 1 < editor_.lines.size() ? editor_.lines[line + 1]
                                           : static_cast<int>(editor_.text().size());
  }
  int place_under(const widget_pointer& pointer) const;
  int cells_before(int line, int place) const;

  text_editor editor_;
  const int columns_, least_, most_;
  const uint32_t options_;
  const font* const font_;
  const ggi_color color_;
  int wrap_;
  bool selecting_ = false;
};

// Control bytes take no cell.
int text_area::cells_before(int line, int place) const {
  const std::string_view text = editor_.text();
  int cells = 0;
  for (int i = editor_.lines[line]; i < place;) {
    const int control = text_control_length(text, i);
    cells += control == 0;
    i += std::max(control, 1);
  }
  return cells;
}

int text_area::place_under(const widget_pointer& pointer) const {
  if (!font_) return 0;
  const widget_area all = inside().shrunk(inset());
  const int row =
      std::clamp((pointer.y - all.y) / font_->glyphs.yspacing, 0, std::max(visible_lines() - 1, 0));
  if (row >= static_cast<int>(editor_.lines.size())) return static_cast<int>(editor_.text().size());
  const int cell = font_->glyphs.xspacing;
  int left = std::max((pointer.x - all.x + cell / 2) / cell, 0);
  const bool last = row + 1 == static_cast<int>(editor_.lines.size());
  const int end = end_of(row) - !last;
  int place = editor_.lines[row];
  while (place < end) {
    const int control = text_control_length(editor_.text(), place);
    if (!control && left-- == 0) break;
    place += std::max(control, 1);
  }
  return std::min(place, end);
}

void text_area::paint(widget_canvas& to) {
  const bool selected = flags & WIDGET_SELECTED && enabled();
  const int background = selected ? PAL_HIGHLIGHT : editable() ? PAL_FIELD : PAL_BACKGROUND;
  if (editable()) {
    to.face(area(), background, focused() ? PAL_MARK : PAL_DARK_EDGE);
  } else {
    to.fill(area(), background);
  }
  if (!font_) return;
  const font_glyphs& cell = font_->glyphs;
  const widget_area all = inside().shrunk(inset());
  widget_canvas within(to.visual(), palette(), to.clip() & all.shrunk(-2));
  text_style style = {enabled() ? readable_on(to.color(background)) : to.color(PAL_DISABLED_TEXT)};
  if (color_.a && enabled()) style.color = color_;
  const std::string_view text = editor_.text();
  const int from = editor_.selection_start(), to_place = editor_.selection_end();
  for (int row = 0; row < std::min(visible_lines(), static_cast<int>(editor_.lines.size())); ++row) {
    const int start = editor_.lines[row], end = end_of(row), y = all.y + row * cell.yspacing;
    const int first = std::clamp(from, start, end), last = std::clamp(to_place, start, end);
    if (first < last) {
      const int left = cells_before(row, first), right = cells_before(row, last);
      within.fill({all.x + left * cell.xspacing, y, (right - left) * cell.xspacing, cell.yspacing}, PAL_MARK);
    }
    std::string_view line = text.substr(start, end - start);
    if (line.ends_with('\n')) line.remove_suffix(1);
    draw_styled(within, all.x, y, line, &style, *font_);
  }
  if (!focused() || !editable()) return;
  const int row = editor_.line_of(editor_.cursor());
  if (row >= visible_lines()) return;
  const int x = all.x + cells_before(row, editor_.cursor()) * cell.xspacing;
  within.fill({x - 1, all.y + row * cell.yspacing, 2, cell.yspacing}, style.color);
}

bool text_area::event(const widget_event& what) {
  ggi_visual* const screen = visual();
  if (what.type() == evLibrary && what.event.library.code == GII_SELECTION_LOST) {
    editor_.unselect();
    changed();
    return false;
  }
  if (what.is_command(GII_POINTER_RESTS) && hovered() && options_ & TEXT_AREA_HOVERS)
    fire(WIDGET_HOVER_START, &what);
  if (what.pressed() >= 1 && what.pressed() <= 3) {
    selecting_ = what.pressed() == 1;
    editor_.point_at(place_under(what.pointer), what.shift());
    changed();
    return true;
  }
  if (selecting_ && what.moves()) {
    editor_.point_at(place_under(what.pointer), true);
    changed();
    return true;
  }
  if (what.released()) {
    if (selecting_) editor_.offer_selection(screen);
    selecting_ = false;
    return what.released() == 3 && editable() ? done(editor_.paste_selection(screen), &what) : true;
  }
  if (!focused() || !editable()) return false;
  if (what.key() == GII_ENTER && what.control()) {
    fire(WIDGET_ACTIVATE, &what);
    return false;
  }
  return done(editor_.key(what, screen), &what);
}

}  // namespace

ggi_widget* ggiWidgetCreateMRTextAreaExt(const char* text, int columns, int min_lines, int max_lines,
                                         int capacity, uint32_t options, const font* which,
                                         const ggi_color* color) {
  return new text_area(text, columns, min_lines, max_lines, capacity, options, which, color);
}

ggi_widget* ggiWidgetCreateMRTextArea(const char* text, int columns, int min_lines, int max_lines,
                                      int capacity, uint32_t options) {
  return ggiWidgetCreateMRTextAreaExt(text, columns, min_lines, max_lines, capacity, options, nullptr,
                                      nullptr);
}
