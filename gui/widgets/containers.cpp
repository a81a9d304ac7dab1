#include <algorithm>
#include <string>
#include <utility>

#include "gui/widgets/anchor.h"
#include "gui/widgets/stock.h"

namespace {

void link_all(ggi_widget* parent, std::initializer_list<ggi_widget*> children) {
  for (ggi_widget* each : children) {
    if (each) ggiWidgetLinkChild(parent, -1, each);
  }
}

// ---- Line and stack ----

class box : public ggi_widget {
 public:
  box(bool across, int spacing)
      : ggi_widget(across ? "ContainerLine" : "ContainerStack"),
        across_(across),
        spacing_(std::max(spacing, 0)) {
    stretch = STRETCH_ALL;
  }

  int most_children() const override { return INT32_MAX; }

  widget_sizes measure() override {
    widget_sizes all;
    const auto add = [this](widget_size& sum, const widget_size& one) {
      sum.*along_ += one.*along_;
      sum.*aside_ = std::max(sum.*aside_, one.*aside_);
    };
    for (const ggi_widget* each : children()) {
      add(all.minimum, each->wanted().minimum);
      add(all.optimal, each->wanted().optimal);
    }
    all.minimum.*along_ += gaps();
    all.optimal.*along_ += gaps();
    return all;
  }

  void arrange() override {
    const widget_area all = inside();
    const int room = std::max((across_ ? all.width : all.height) - gaps(), 0);
    int minimum = 0, optimal = 0, greedy = 0;
    for (const ggi_widget* each : children()) {
      minimum += each->wanted().minimum.*along_;
      optimal += each->wanted().optimal.*along_;
      greedy += stretches(each);
    }
    int spare = std::max(room - optimal, 0);
    int at = across_ ? all.x : all.y;
    for (ggi_widget* each : children()) {
      const int least = each->wanted().minimum.*along_, most = each->wanted().optimal.*along_;
      int size = most;
      if (room < minimum) {
        size = static_cast<int>(int64_t{least} * room / std::max(minimum, 1));
      } else if (room < optimal) {
        size = least +
               static_cast<int>(int64_t{most - least} * (room - minimum) / std::max(optimal - minimum, 1));
      } else if (stretches(each)) {
        const int share = spare / std::max(greedy--, 1);
        spare -= share;
        size += share;
      }
      each->place_in_cell(across_ ? widget_area{at, all.y, size, all.height}
                                  : widget_area{all.x, at, all.width, size});
      at += size + spacing_;
    }
  }

 private:
  bool stretches(const ggi_widget* each) const {
    const uint32_t both = across_ ? STRETCH_WEST | STRETCH_EAST : STRETCH_NORTH | STRETCH_SOUTH;
    return (each->stretch & both) == both;
  }
  int gaps() const { return spacing_ * std::max(static_cast<int>(children().size()) - 1, 0); }

  const bool across_;
  const int spacing_;
  int widget_size::*const along_ = across_ ? &widget_size::width : &widget_size::height;
  int widget_size::*const aside_ = across_ ? &widget_size::height : &widget_size::width;
};

// ---- One child ----

class frame : public ggi_widget {
 public:
  frame() : ggi_widget("Frame") {}
  int most_children() const override { return 1; }
  widget_sizes measure() override { return child() ? child()->wanted() : widget_sizes{}; }
  void arrange() override {
    if (child()) child()->place_in_cell(inside());
  }
  void paint(widget_canvas& to) override {
    to.fill(area(), PAL_BACKGROUND);
    to.frame(area(), PAL_DARK_EDGE);
  }
  bool opaque() const override { return true; }
  bool event(const widget_event& what) override {
    if (offer_to_children(what)) return true;
    if (what.key() != gii_escape || !callback) return false;
    fire(WIDGET_ACTIVATE, &what);
    return true;
  }
};

class anti_button : public ggi_widget {
 public:
  anti_button() : ggi_widget("AntiButton") { flags |= WIDGET_MODAL; }
  int most_children() const override { return 1; }
  widget_sizes measure() override { return child() ? child()->wanted() : widget_sizes{}; }
  void arrange() override {
    if (child()) child()->place(inside());
  }
  bool event(const widget_event& what) override {
    const bool outside = !child() || !child()->area().contains(what.pointer.x, what.pointer.y);
    if ((what.pressed() && outside) || what.key() == gii_escape) {
      fire(WIDGET_ACTIVATE, &what);
      return true;
    }
    if (offer_to_children(what)) return true;
    return (what.key() == GII_UP || what.key() == GII_DOWN) && anchor()->tab(what.key() == GII_UP);
  }
};

// ---- Scroller ----

class scroller : public ggi_widget {
 public:
  scroller(int min_width, int min_height)
      : ggi_widget("ContainerScroller"), least_{std::max(min_width, 1), std::max(min_height, 1)} {
    stretch = STRETCH_ALL;
  }

  int most_children() const override { return 1; }
  widget_sizes measure() override {
    widget_sizes all = child() ? child()->wanted() : widget_sizes{};
    all.minimum = {std::min(least_.width, all.optimal.width), std::min(least_.height, all.optimal.height)};
    return all;
  }

  void arrange() override {
    if (!child()) return;
    const widget_area all = inside();
    const int height = child()->wanted().optimal.height;
    has_bar_ = height > all.height;
    const int width = all.width - (has_bar_ ? bar_width : 0);
    offset_ = std::clamp(offset_, 0, std::max(height - all.height, 0));
    child()->place({all.x, all.y - offset_, std::max(width, child()->wanted().minimum.width),
                    std::max(height, all.height)});
  }

  void paint_over(widget_canvas& to) override {
    if (!has_bar_) return;
    to.fill(bar(), PAL_BACKGROUND);
    to.fill(bar().shrunk(2, 0, 0, 0), PAL_EMPTY);
    const widget_area thumb = this->thumb();
    to.face(thumb, grab_ >= 0 ? PAL_HIGHLIGHT : PAL_FACE, PAL_DARK_EDGE);
  }

  bool event(const widget_event& what) override {
    const widget_pointer& pointer = what.pointer;
    if (grab_ >= 0 && what.moves()) {
      const int way = bar().height - thumb().height;
      scroll_to((pointer.y - grab_ - bar().y) * int64_t{most_offset()} / std::max(way, 1));
      return true;
    }
    if (grab_ >= 0 && what.released()) {
      grab_ = -1;
      changed(bar());
      return true;
    }
    if (has_bar_ && what.pressed() == 1 && bar().contains(pointer.x, pointer.y)) {
      if (thumb().contains(pointer.x, pointer.y)) {
        grab_ = pointer.y - thumb().y;
        changed(bar());
      } else {
        scroll_to(offset_ + (pointer.y < thumb().y ? -page() : page()));
      }
      return true;
    }
    if (offer_to_children(what)) return true;
    if (!has_bar_) return false;
    if (what.moves() && pointer.wheel) {
      scroll_to(offset_ + (pointer.wheel < 0 ? step : -step));
      return true;
    }
    switch (has_focus_inside() ? what.key() : 0) {
      case GII_UP:
        return scroll_to(offset_ - step);
      case GII_DOWN:
        return scroll_to(offset_ + step);
      case GII_PAGE_UP:
        return scroll_to(offset_ - page());
      case GII_PAGE_DOWN:
        return scroll_to(offset_ + page());
      default:
        return false;
    }
  }

  bool scroll_to(int64_t offset) {
    const int wanted = static_cast<int>(std::clamp<int64_t>(offset, 0, most_offset()));
    if (wanted == offset_) return false;
    offset_ = wanted;
    arrange();
    changed();
    return true;
  }
  void show_part(const widget_area& part) override {
    const int top = part.y - inside().y + offset_, bottom = top + part.height;
    if (bottom - inside().height > offset_) scroll_to(bottom - inside().height);
    if (top < offset_) scroll_to(top);
  }

 private:
  static constexpr int bar_width = 14, step = 45, least_thumb = 20;

  int most_offset() const { return std::max(child() ? child()->area().height - inside().height : 0, 0); }
  int page() const { return std::max(inside().height - step, step); }
  widget_area bar() const {
    const widget_area all = inside();
    return {all.right() - bar_width, all.y, bar_width, all.height};
  }
  widget_area thumb() const {
    const widget_area all = bar().shrunk(2, 0, 0, 0);
    const int whole = std::max(child()->area().height, 1);
    const int size = std::min(
        std::max(static_cast<int>(int64_t{all.height} * all.height / whole), least_thumb), all.height);
    const int at = static_cast<int>(int64_t{all.height - size} * offset_ / std::max(most_offset(), 1));
    return {all.x, all.y + at, all.width, size};
  }

  const widget_size least_;
  int offset_ = 0;
  bool has_bar_ = false;
  int grab_ = -1;  // where the thumb is held
};

// ---- A window in a window ----

class inner_window : public ggi_widget {
 public:
  explicit inner_window(const char* title) : ggi_widget("Window"), title_(title) {}

  int most_children() const override { return 1; }
  widget_sizes measure() override {
    widget_sizes all = child() ? child()->wanted() : widget_sizes{};
    const font* const letters = widget_font();
    const int title =
        bar_height() + (letters ? static_cast<int>(title_.size() + 2) * letters->glyphs.xspacing : 0);
    all.optimal.width = std::max(all.optimal.width, title);
    for (widget_size* each : {&all.minimum, &all.optimal}) {
      each->width += 2;
      each->height += bar_height() + 2;
    }
    return all;
  }
  void arrange() override {
    if (child()) child()->place(area().shrunk(1, bar_height() + 1, 1, 1));
  }
  void paint(widget_canvas& to) override {
    to.fill(area(), PAL_BACKGROUND);
    to.frame(area(), PAL_DARK_EDGE);
    const widget_area title = bar();
    const ggi_color face = mixed(to.color(PAL_BACKGROUND), {0, 0, 0, 0xffff}, 70);
    to.fill(title, face);
    to.fill({title.x, title.y, title.width, accent}, has_focus_inside() ? PAL_TITLE : PAL_INACTIVE_TITLE);
    const font* const letters = widget_font();
    if (!letters) return;
    const int y = title.y + accent + (title.height - accent - letters->glyphs.height) / 2;
    to.text(title.x + 8, y, title_, readable_on(face), letters);
    const widget_area box = close_box();
    if (hovers_box_) to.fill(box, PAL_HIGHLIGHT);
    const ggi_color cross = readable_on(hovers_box_ ? to.color(PAL_HIGHLIGHT) : face);
    const int left = box.x + box.width / 2 - 4, top = box.y + box.height / 2 - 4;
    for (int i = 0; i < 9; ++i) {
      to.fill({left + i, top + i, 2, 1}, cross);
      to.fill({left + 8 - i, top + i, 2, 1}, cross);
    }
  }
  bool opaque() const override { return true; }
  void focus_moved(bool) override { changed(bar()); }

  bool event(const widget_event& what) override {
    const widget_pointer& pointer = what.pointer;
    if (what.pressed() && parent()->children().back() != this) ggiWidgetRestack(this, 0);
    if (moving_) {
      if (what.moves()) move(pointer);
      if (what.released()) moving_ = false;
      return what.moves() || what.released();
    }
    if (what.moves()) {
      const bool on_box = close_box().contains(pointer.x, pointer.y);
      if (std::exchange(hovers_box_, on_box) != on_box) changed(bar());
    }
    if (what.pressed() == 1 && bar().contains(pointer.x, pointer.y)) {
      if (close_box().contains(pointer.x, pointer.y)) return close(what);
      start_ = {pointer.x - area().x, pointer.y - area().y, 0, 0};
      moving_ = true;
      return true;
    }
    if (offer_to_children(what)) return true;
    if (what.key() == gii_escape) return close(what);
    return what.is_pointer() && !what.moves();  // what lies behind does not get it
  }
  void pointer_moved(bool in) override {
    if (!in && std::exchange(hovers_box_, false)) changed(bar());
  }

 private:
  static constexpr int accent = 3;

  static int bar_height() {
    const font* const letters = widget_font();
    return (letters ? letters->glyphs.height : 10) + 12;
  }
  widget_area bar() const { return {area().x + 1, area().y + 1, area().width - 2, bar_height()}; }
  widget_area close_box() const {
    const widget_area title = bar();
    return {title.right() - title.height, title.y + accent, title.height, title.height - accent};
  }
  bool close(const widget_event& what) {
    fire(WIDGET_ACTIVATE, &what);
    return true;
  }
  // A part of the title stays in sight.
  void move(const widget_pointer& pointer) {
    const widget_anchor* const top = anchor();
    if (!top || parent() != top) return;
    constexpr int in_sight = 40;
    wish = area();
    wish.x = std::clamp(pointer.x - start_.x, in_sight - area().width, top->area().width - in_sight);
    wish.y = std::clamp(pointer.y - start_.y, 0, std::max(top->area().height - bar_height(), 0));
    place(wish);
  }

  const std::string title_;
  bool moving_ = false, hovers_box_ = false;
  widget_area start_;  // where it is held
};

}  // namespace

ggi_widget* ggiWidgetCreateContainerLine(int spacing, std::initializer_list<ggi_widget*> children) {
  auto* const made = new box(true, spacing);
  link_all(made, children);
  return made;
}

ggi_widget* ggiWidgetCreateContainerStack(int spacing, std::initializer_list<ggi_widget*> children) {
  auto* const made = new box(false, spacing);
  link_all(made, children);
  return made;
}

ggi_widget* ggiWidgetCreateContainerScroller(ggi_widget* child, int min_width, int min_height) {
  auto* const made = new scroller(min_width, min_height);
  link_all(made, {child});
  return made;
}

ggi_widget* ggiWidgetCreateFrame(ggi_widget* child, int padding) {
  auto* const made = new frame;
  made->padding = {padding, padding, padding, padding};
  link_all(made, {child});
  return made;
}

ggi_widget* ggiWidgetCreateAntiButton(ggi_widget* child) {
  auto* const made = new anti_button;
  link_all(made, {child});
  return made;
}

ggi_widget* ggiWidgetCreateWindow(const char* title, ggi_widget* child) {
  auto* const made = new inner_window(title);
  link_all(made, {child});
  return made;
}
