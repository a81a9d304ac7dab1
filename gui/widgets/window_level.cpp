// The grey window as two numbers over a view: width and level, or its bounds.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include "gui/widgets/overlays.h"
#include "gui/widgets/view_widgets.h"
#include "view/view.h"

namespace {

constexpr int most_digits = 20;  // before the point

class window_level : public overlay {
 public:
  window_level(uint32_t options, double minimum, double maximum)
      : overlay("MROvlWLWidget"),
        options_(options),
        minimum_(minimum),
        maximum_(maximum),
        low_(minimum),
        high_(maximum) {
    digits_ = std::max(digits_of(minimum), digits_of(maximum));
    if (digits_ <= 3) {
      precision_ = 4 - digits_;
      digits_ = 5;
    }
    last_low_ = low_;
    last_high_ = high_;
  }

  widget_sizes measure() override {
    const font* const letters = font_getdefault();
    if (!letters) return {};
    const widget_size size = {(digits_ + 3) * letters->outline.xspacing, 2 * letters->outline.yspacing};
    return {size, size};
  }

  void paint(widget_canvas& to) override {
    const widget_area all = inside();
    to.fill(area(), flags & WIDGET_SELECTED ? PAL_HIGHLIGHT : PAL_BACKGROUND);
    const int half = all.height / 2;
    if (zone_)
      to.fill({all.x, all.y + (zone_ == 2 ? half : 0), all.width, zone_ == 3 ? all.height : half}, PAL_MARK);
    if (focused()) to.frame(all, PAL_MARK);
    const font* const letters = font_getdefault();
    if (!letters) return;
    for (const int line : {0, 1}) {
      font_draw_o_pixcol(letters, to.visual(), all.x, all.y + line * letters->outline.yspacing,
                         text(line).c_str(), to.pixel(PAL_TEXT), to.pixel(PAL_BACKGROUND));
    }
  }

  bool event(const widget_event& what) override;
  void pointer_moved(bool in) override {
    if (!in) zone_ = 0;
    ask_merge();
  }
  void publish(var_scope* scope) override {
    const var_field fields[] = {{"low", low_, on_assignment()}, {"high", high_, on_assignment()}};
    publish_fields(scope, fields);
  }
  void assigned() override { settle(nullptr); }

 protected:
  void draw(view& where, const picture<rpix>& to, int x, int y) override;

 private:
  static int digits_of(double bound) {
    int digits = 1;
    for (double rest = std::fabs(bound); rest >= 10 && digits < most_digits; rest /= 10) ++digits;
    return digits + (bound < 0);
  }

  std::string text(int line) const {
    const double width = low_ <= high_ ? high_ - low_ + 1 : high_ - low_ - 1;
    const bool bounds = options_ & WL_MINMAX;
    const double value = line == 0 ? (bounds ? low_ : width) : (bounds ? high_ : (high_ + low_ + 1) * 0.5);
    char buffer[64];
    snprintf(buffer, sizeof buffer, "%s: %*.*f", line == 0 ? (bounds ? ">" : "W") : (bounds ? "<" : "L"),
             digits_, precision_, value);
    return buffer;
  }

  // Within the limits; tells when the pair is a new one.
  bool settle(const widget_event* what) {
    const auto limit = [this](double value) {
      return value >= minimum_ ? std::min(value, maximum_) : minimum_;
    };
    low_ = limit(low_);
    high_ = limit(high_);
    if (!(options_ & WL_INVERT)) low_ = std::min(low_, high_);
    ask_merge();
    if (low_ == last_low_ && high_ == last_high_) return true;
    last_low_ = low_;
    last_high_ = high_;
    fire(WIDGET_STATECHANGE, what);
    return true;
  }
  bool change(double low, double high, const widget_event& what) {
    low_ += low;
    high_ += high;
    return settle(&what);
  }
  bool press(const widget_event& what);
  bool drag(const widget_event& what);
  int zone_under(const widget_pointer& pointer) const;

  const uint32_t options_;
  const double minimum_, maximum_;
  double low_, high_, last_low_, last_high_;
  int digits_, precision_ = 0;
  int zone_ = 0;  // under the pointer: the label of a line, or 3, the numbers
  // While it is dragged: which moves count, 1 those to the side, 2 those up and down.
  int moves_ = 0;
  double start_low_ = 0, start_high_ = 0, scale_ = 0;
};

int window_level::zone_under(const widget_pointer& pointer) const {
  const font* const letters = font_getdefault();
  if (!letters || !covers(pointer.x, pointer.y)) return 0;
  if (pointer.x >= inside().x + 3 * letters->outline.xspacing) return 3;
  return pointer.y < inside().y + letters->outline.yspacing ? 1 : 2;
}

bool window_level::press(const widget_event& what) {
  const int zone = zone_under(what.pointer);
  moves_ = zone == 3 || !(options_ & WL_MINMAX) ? zone : 3 - zone;
  const bool exchanges = zone != 3 && what.pointer.clicks == 2 && options_ & WL_INVERT;
  if (exchanges) std::swap(low_, high_);
  if (exchanges && low_ == high_) high_ = low_ - 1e-8;
  start_low_ = low_;
  start_high_ = high_;
  scale_ = (std::fabs(high_ - low_) + 1) * 0.01;
  return !exchanges || settle(&what);
}

// Far moves count more.
bool window_level::drag(const widget_event& what) {
  const auto distance = [](int way, bool flips, bool counts) {
    const int64_t far = std::abs(int64_t{way}) > 50 ? int64_t{way} * std::abs(way) / 50 : way;
    return counts ? static_cast<double>(flips ? -far : far) : 0.0;
  };
  const widget_pointer& pointer = what.pointer;
  const double dx = distance(pointer.x - pointer.pressed_x, options_ & WL_FLIP_X, moves_ & 1);
  const double dy = distance(pointer.y - pointer.pressed_y, options_ & WL_FLIP_Y, moves_ & 2);
  const bool bounds = options_ & WL_MINMAX;
  low_ = start_low_ + scale_ * (bounds ? dy : dy - dx);
  high_ = start_high_ + scale_ * (bounds ? dx : dy + dx);
  return settle(&what);
}

bool window_level::event(const widget_event& what) {
  if (what.is_command(GII_POINTER_RESTS) && hovered() && options_ & WL_HOVER) fire(WIDGET_HOVER_START, &what);
  if (what.pressed() == 1) return press(what);
  if (what.pressed() == 2) {
    fire(WIDGET_ACTIVATE, &what);
    return true;
  }
  if (what.released()) return std::exchange(moves_, 0) != 0;
  if (what.moves() && what.pointer.wheel && focused())
    return change(0, what.pointer.wheel < 0 ? 1 : -1, what);
  if (what.moves() && moves_) return drag(what);
  if (what.moves()) {
    const int before = std::exchange(zone_, zone_under(what.pointer));
    if (zone_ != before) ask_merge();
    return false;
  }
  switch (focused() ? what.key() : 0) {
    case GII_UP:
      return change(0, -1, what);
    case GII_DOWN:
      return change(0, 1, what);
    case GII_LEFT:
      return change(-1, 0, what);
    case GII_RIGHT:
      return change(1, 0, what);
    default:
      return false;
  }
}

void window_level::draw(view&, const picture<rpix>& to, int x, int y) {
  const font* const letters = font_getdefault();
  if (!letters) return;
  const int line = letters->outline.yspacing;
  const ggi_color mark = palette().colors[PAL_MARK];
  ggi_color ink = palette().colors[PAL_TEXT], ground = palette().colors[PAL_BACKGROUND];
  const widget_area marked = {x, y + (zone_ == 2 ? line : 0), zone_ ? inside().width : 0,
                              zone_ == 3 ? 2 * line : line};
  const widget_area seen = marked & widget_area{0, 0, to.width, to.height};
  for (int row = seen.y; row < seen.bottom(); ++row) {
    for (rpix *pixel = to.row(row) + seen.x, *const end = pixel + seen.width; pixel != end; ++pixel) {
      const auto half = [](uint32_t above, uint32_t below) {
        return static_cast<uint16_t>((above * 0x8000 + below * 0x7fff) >> 16);
      };
      pixel->r = half(mark.r, pixel->r);
      pixel->g = half(mark.g, pixel->g);
      pixel->b = half(mark.b, pixel->b);
    }
  }
  view* const where = view_behind(this);
  rasterbuf* const buffer = where ? extrafield_get_byname(&where->fields, right_eye.pixels) : nullptr;
  if (!buffer) return;
  ground.a = 0xc000;
  for (const int i : {0, 1}) {
    const std::string shown = text(i);
    font_draw_rasterbuf(&letters->outline, &letters->outline, buffer, x, y + i * line, 0, shown.c_str(),
                        &ground, &ground);
    font_draw_rasterbuf(&letters->glyphs, &letters->outline, buffer, x + 1, y + i * line + 1, 0,
                        shown.c_str(), &ink, &ink);
  }
}

}  // namespace

ggi_widget* ggiWidgetCreateOvlWLWidget(uint32_t options, double minimum, double maximum) {
  if (!std::isfinite(minimum) || !std::isfinite(maximum)) return nullptr;
  return new window_level(options, std::min(minimum, maximum), std::max(minimum, maximum));
}
