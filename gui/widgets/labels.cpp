#include <algorithm>
#include <string>

#include "gui/widgets/stock.h"
#include "gui/widgets/styled_text.h"
#include "gui/widgets/text_editor.h"
#include "images/colorframe.h"

namespace {

const font_glyphs no_glyphs;
const font_glyphs& glyphs_of(const font* which) { return which ? which->glyphs : no_glyphs; }

// ---- Label ----

class label : public ggi_widget {
 public:
  label(const char* text, const font* which, const ggi_color* color)
      : ggi_widget("MRLabel"),
        font_(which ? which : widget_font()),
        color_(color ? *color : ggi_color{}),
        shows_value_(!text),
        own_(text ? text : ""),
        bound_(text ? 1 : 1024, '\0') {}

  widget_sizes measure() override {
    const widget_size cells = text_cells(text());
    const font_glyphs& cell = glyphs_of(font_);
    const widget_size size = {cells.width * cell.xspacing, cells.height * cell.yspacing};
    return {size, size};
  }

  void paint(widget_canvas& to) override {
    const bool selected = flags & WIDGET_SELECTED && enabled();
    to.fill(area(), selected ? PAL_HIGHLIGHT : PAL_BACKGROUND);
    if (!font_) return;
    text_style style = {to.color(!enabled() ? PAL_DISABLED_TEXT : selected ? PAL_HIGHLIGHT_TEXT : PAL_TEXT)};
    if (color_.a) style.color = color_;
    std::string_view rest = text();
    widget_area line = inside();
    while (!rest.empty() && line.y < to.clip().bottom()) {
      const size_t end = std::min(rest.find('\n'), rest.size());
      draw_styled(to, line.x, line.y, rest.substr(0, end), &style, *font_);
      rest.remove_prefix(std::min(end + 1, rest.size()));
      line.y += font_->glyphs.yspacing;
    }
  }

  void publish(var_scope* scope) override {
    const var_field fields[] = {
        {"value", bound_.data(), static_cast<int32_t>(bound_.size()), on_assignment()}};
    if (shows_value_) publish_fields(scope, fields);
  }

 private:
  std::string_view text() const { return shows_value_ ? std::string_view(bound_.data()) : own_; }

  const font* font_;
  const ggi_color color_;
  const bool shows_value_;
  const std::string own_;
  std::string bound_;  // the buffer that scripts write into
};

// ---- Message ----

class message : public ggi_widget {
 public:
  message(const char* text, int columns) : ggi_widget("Message"), text_(text), columns_(columns) {
    stretch = STRETCH_ALL;
    lines_ = wrapped_lines(text_, columns_, false);
  }

  widget_sizes measure() override {
    const font_glyphs& cell = glyphs_of(widget_font());
    const int widest = std::min(text_cells(text_).width, columns_) * cell.xspacing;
    const int height = static_cast<int>(lines_.size()) * cell.yspacing;
    return {{std::min(widest, 10 * cell.xspacing), height}, {widest, height}};
  }

  void arrange() override {
    const size_t before = lines_.size();
    lines_ = wrapped_lines(text_, inside().width / std::max(glyphs_of(widget_font()).xspacing, 1), false);
    if (lines_.size() != before) ask_layout();
  }

  void paint(widget_canvas& to) override {
    const font* const letters = widget_font();
    if (!letters) return;
    text_style style = {to.color(PAL_TEXT)};
    for (size_t i = 0; i < lines_.size(); ++i) {
      const size_t start = lines_[i], end = i + 1 < lines_.size() ? lines_[i + 1] : text_.size();
      std::string_view line = std::string_view(text_).substr(start, end - start);
      if (line.ends_with('\n')) line.remove_suffix(1);
      draw_styled(to, inside().x, inside().y + static_cast<int>(i) * letters->glyphs.yspacing, line, &style,
                  *letters);
    }
  }

 private:
  const std::string text_;
  const int columns_;  // that it would like to have
  std::vector<int> lines_;
};

// ---- Button ----

class button : public ggi_widget {
 public:
  button(const char* text, bool flat) : ggi_widget(flat ? "MenuButton" : "Button"), text_(text), flat_(flat) {
    flags |= WIDGET_FOCUSABLE;
    if (flat) stretch = STRETCH_WEST | STRETCH_EAST;
  }

  widget_sizes measure() override {
    const font_glyphs& cell = glyphs_of(widget_font());
    const int width = static_cast<int>(text_.size()) * cell.xspacing;
    const int likes = flat_ ? 0 : 8 * cell.xspacing;  // buttons in a row look alike
    return {{width + 8, cell.height + 6}, {std::max(width + 16, likes), cell.height + (flat_ ? 6 : 12)}};
  }

  void paint(widget_canvas& to) override {
    const bool down = held_ && hovered(), lit = down || hovered() || flags & WIDGET_SELECTED;
    const bool marked = focused() || lit;
    if (flat_) {
      if (marked) to.fill(area(), PAL_HIGHLIGHT);
    } else {
      to.face(area(),
              down  ? PAL_EMPTY
              : lit ? PAL_HIGHLIGHT
                    : PAL_FACE,
              focused() ? PAL_MARK : PAL_DARK_EDGE);
      if (focused()) to.frame(area().shrunk(1), PAL_MARK);
    }
    const font* const letters = widget_font();
    if (!letters) return;
    const ggi_color text = !enabled()        ? to.color(PAL_DISABLED_TEXT)
                           : flat_ && marked ? to.color(PAL_HIGHLIGHT_TEXT)
                           : flat_           ? to.color(PAL_TEXT)
                                             : readable_on(to.color(down  ? PAL_EMPTY
                                                                    : lit ? PAL_HIGHLIGHT
                                                                          : PAL_FACE));
    const int width = static_cast<int>(text_.size()) * letters->glyphs.xspacing;
    const int x = flat_ ? area().x + 8 : area().x + (area().width - width) / 2;
    to.text(x, area().y + (area().height - letters->glyphs.height) / 2 + (down && !flat_), text_, text,
            letters);
  }

  bool event(const widget_event& what) override {
    if (what.pressed() == 1) {
      held_ = true;
      changed();
      return true;
    }
    if (held_ && what.moves()) return true;
    if (held_ && what.released()) {
      held_ = false;
      changed();
      if (covers(what.pointer.x, what.pointer.y)) fire(WIDGET_ACTIVATE, &what);
      return true;
    }
    if (!focused() || (what.key() != ' ' && what.key() != GII_ENTER)) return false;
    if (what.type() == evKeyPress) fire(WIDGET_ACTIVATE, &what);  // a key that is held was meant for others
    return true;
  }
  void pointer_moved(bool) override { changed(); }
  void hotkey_pressed(const widget_event& what) override { fire(WIDGET_ACTIVATE, &what); }

 private:
  const std::string text_;
  const bool flat_;
  bool held_ = false;
};

// ---- Text line ----

class text_line : public ggi_widget {
 public:
  text_line(const char* text, int columns, int most)
      : ggi_widget("Text"), columns_(std::max(columns, 1)), editor_(std::max(most, 1) + 1) {
    flags |= WIDGET_FOCUSABLE;
    stretch = STRETCH_WEST | STRETCH_EAST;
    editor_.assign(text ? text : "");
  }

  const char* text() const { return editor_.buffer(); }
  void set(const char* text) {
    editor_.assign(text);
    changed();
  }

  widget_sizes measure() override {
    const font_glyphs& cell = glyphs_of(widget_font());
    const int height = cell.height + 10;
    return {{cell.xspacing + 12, height}, {columns_ * cell.xspacing + 12, height}};
  }

  void paint(widget_canvas& to) override {
    to.face(area(), PAL_FIELD, focused() ? PAL_MARK : PAL_DARK_EDGE);
    const font* const letters = widget_font();
    if (!letters) return;
    const font_glyphs& cell = letters->glyphs;
    keep_cursor_in_sight(cell.xspacing);
    const widget_area field = area().shrunk(6, 5, 6, 5);
    const ggi_color text_color = readable_on(to.color(PAL_FIELD));
    const std::string_view seen = editor_.text().substr(std::min<size_t>(first_, editor_.text().size()));
    const auto place = [&](int index) {
      return field.x + (std::max(index, first_) - first_) * cell.xspacing;
    };
    widget_canvas within(to.visual(), palette(), to.clip() & field.shrunk(-1, 0, -2, 0));
    const int from = editor_.selection_start(), until = editor_.selection_end();
    within.fill({place(from), field.y, place(until) - place(from), cell.height}, PAL_MARK);
    within.text(field.x, field.y, seen, enabled() ? text_color : to.color(PAL_DISABLED_TEXT), letters);
    if (focused()) within.fill({place(editor_.cursor()), field.y - 1, 2, cell.height + 2}, text_color);
  }

  bool event(const widget_event& what) override {
    ggi_visual* const screen = visual();
    if (what.type() == evLibrary && what.event.library.code == GII_SELECTION_LOST) {
      editor_.unselect();
      changed();
      return false;
    }
    if (what.pressed() == 1 || (selecting_ && what.moves())) {
      selecting_ = true;
      editor_.point_at(index_at(what.pointer.x), !what.pressed() || what.shift());
      if (what.pressed() && what.pointer.clicks > 1) editor_.select_all();
      changed();
      return true;
    }
    if (selecting_ && what.released() == 1) {
      selecting_ = false;
      editor_.offer_selection(screen);
      return true;
    }
    if (what.pressed() == 3) return tell(editor_.paste_selection(screen), what);
    if (!focused()) return false;
    if (what.key() == GII_ENTER) {
      if (what.type() == evKeyRepeat) return true;
      if (*text()) history_.emplace_back(text());
      recalled_ = history_.size();
      fire(WIDGET_ACTIVATE, &what);
      return true;
    }
    if (what.key() == GII_UP || what.key() == GII_DOWN) return recall(what.key() == GII_UP ? -1 : 1, what);
    widget_event key = what;
    const bool selected = editor_.selection_start() != editor_.selection_end();
    if (selected && what.key() == GII_BACKSPACE) key.event.key.symbol = GII_DELETE;
    return tell(editor_.key(key, screen), what);
  }

  bool control(std::string_view message, void* record) override {
    if (message != "CLIPBOARD" || !focused()) return false;
    const widget_event nothing;
    tell(editor_.clipboard(*static_cast<control_clipboard*>(record), visual()), nothing);
    return true;
  }

  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", editor_.buffer(), editor_.capacity(), on_assignment()}};
    publish_fields(scope, fields);
  }
  void assigned() override {
    editor_.clamp();
    changed();
  }

 private:
  bool tell(text_editor::outcome done, const widget_event& what) {
    if (done == text_editor::IGNORED) return false;
    changed();
    if (done == text_editor::CHANGED) fire(WIDGET_STATECHANGE, &what);
    return true;
  }
  bool recall(int by, const widget_event& what) {
    const size_t wanted = recalled_ + by;  // -1 is beyond the end as well
    if (wanted >= history_.size()) return false;
    recalled_ = wanted;
    editor_.assign(history_[wanted]);
    return tell(text_editor::CHANGED, what);
  }
  void keep_cursor_in_sight(int cell) {
    const int fit = std::max((area().width - 12) / std::max(cell, 1), 1);
    first_ = std::clamp(first_, std::max(editor_.cursor() - fit, 0), editor_.cursor());
  }
  int index_at(int x) const {
    const int cell = std::max(glyphs_of(widget_font()).xspacing, 1);
    return first_ + std::max(x - area().x - 6 + cell / 2, 0) / cell;
  }

  const int columns_;
  text_editor editor_;
  int first_ = 0;  // character that is seen
  bool selecting_ = false;
  std::vector<std::string> history_;
  size_t recalled_ = 0;
};

// ---- Image ----

class image : public ggi_widget {
 public:
  image(ggi_colorframe* picture, const ggi_color* key) : ggi_widget("Image"), picture_(picture) {
    const int64_t count = int64_t{picture->width} * picture->height;
    for (ggi_color* each = picture->pixels; key && each < picture->pixels + count; ++each) {
      if (each->r == key->r && each->g == key->g && each->b == key->b) each->a = 0;
    }
  }
  ~image() override { ggi_colorframe_free(picture_); }

  widget_sizes measure() override {
    const widget_size size = {picture_->width, picture_->height};
    return {size, size};
  }
  void paint(widget_canvas& to) override { to.picture(inside(), *picture_); }

 private:
  ggi_colorframe* const picture_;
};

}  // namespace

ggi_widget* ggiWidgetCreateMRLabel(const char* text) { return new label(text, nullptr, nullptr); }

ggi_widget* ggiWidgetCreateMRLabelExt(const char* text, const font* which, const ggi_color* color) {
  return new label(text, which, color);
}

ggi_widget* ggiWidgetCreateMessage(const char* text, int columns) { return new message(text, columns); }

ggi_widget* ggiWidgetMakeTextbutton(const char* text) { return new button(text, false); }

ggi_widget* ggiWidgetMakeMenuTextbutton(const char* text) { return new button(text, true); }

ggi_widget* ggiWidgetCreateText(const char* text, int columns, int most) {
  return new text_line(text, columns, most);
}

const char* ggiWidgetGetText(const ggi_widget* widget) {
  const auto* const line = dynamic_cast<const text_line*>(widget);
  return line ? line->text() : "";
}

void ggiWidgetSetText(ggi_widget* widget, const char* text) {
  if (auto* const line = dynamic_cast<text_line*>(widget)) line->set(text);
}

ggi_widget* ggiWidgetCreateImage(ggi_colorframe* picture, const ggi_color* key) {
  return new image(picture, key);
}
