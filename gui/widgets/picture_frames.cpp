#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

#include "gui/widgets/frames.h"
#include "images/colorframe.h"

namespace {

struct frame_delete {
  void operator()(ggi_colorframe* frame) const { ggi_colorframe_free(frame); }
};
using frame_ptr = std::unique_ptr<ggi_colorframe, frame_delete>;

// With the text of a PNG, or "".
frame_ptr read_tinted(const char* path, const ggi_color* color, std::string* text) {
  char *key = nullptr, *found = nullptr;
  frame_ptr picture(ggi_colorframe_read_png_txt(path, &key, &found));
  if (!picture) picture.reset(ggi_colorframe_read_ppm(path));
  *text = found ? found : "";
  free(key);
  free(found);
  constexpr ggi_color nothing;
  if (picture && color) ggi_colorframe_tint(picture.get(), &nothing, color);
  return picture;
}

// The parts of a picture that keep their size.
struct bands {
  int left, top, right, bottom;

  explicit bands(const ggi_colorframe& of)
      : left(of.width / 3), top(of.height / 3), right(of.width / 3), bottom(of.height / 3) {}
  void clamp(const ggi_colorframe& of) {
    left = std::clamp(left, 0, of.width);
    top = std::clamp(top, 0, of.height);
    right = std::clamp(right, 0, of.width - left);
    bottom = std::clamp(bottom, 0, of.height - top);
  }
};

// A picture in the size of its widget, made anew only when that changes.
class stretched_picture {
 public:
  const ggi_colorframe* at_size(const ggi_colorframe& source, const bands& kept, int width, int height) {
    if (width < 1 || height < 1) return nullptr;
    if (!made_ || made_->width != width || made_->height != height) {
      made_.reset(
          ggi_colorframe_resize(&source, width, height, kept.left, kept.top, kept.right, kept.bottom));
    }
    return made_.get();
  }

 private:
  frame_ptr made_;
};

// ---- Border ----

class fancy_border : public ggi_widget {
 public:
  fancy_border(frame_ptr picture, const bands& edges)
      : ggi_widget("MRFancyBorder"), picture_(std::move(picture)), edges_(edges) {}

  int most_children() const override { return 1; }
  widget_sizes measure() override {
    widget_sizes sizes = child() ? child()->wanted() : widget_sizes{};
    for (widget_size* each : {&sizes.minimum, &sizes.optimal}) {
      each->width += edges_.left + edges_.right;
      each->height += edges_.top + edges_.bottom;
    }
    return sizes;
  }
  void arrange() override {
    if (child()) child()->place(inside().shrunk(edges_.left, edges_.top, edges_.right, edges_.bottom));
  }
  void paint(widget_canvas& to) override {
    const widget_area all = inside();
    to.fill(area(), flags & WIDGET_SELECTED ? PAL_HIGHLIGHT : PAL_BACKGROUND);
    const ggi_colorframe* const frame = stretched_.at_size(*picture_, edges_, all.width, all.height);
    if (!frame) return;
    const auto part = [&](int x, int y, int width, int height) {
      to.picture({all.x + x, all.y + y, width, height}, *frame, x, y);
    };
    const int right = std::max(all.width - edges_.right, edges_.left);
    const int bottom = std::max(all.height - edges_.bottom, edges_.top);
    part(0, 0, all.width, edges_.top);
    part(0, bottom, all.width, edges_.bottom);
    part(0, edges_.top, edges_.left, bottom - edges_.top);
    part(right, edges_.top, edges_.right, bottom - edges_.top);
  }

 private:
  const frame_ptr picture_;
  const bands edges_;
  stretched_picture stretched_;
};

// ---- Slider ----

struct point {
  int x = 0, y = 0;
};

struct slider_pictures {
  frame_ptr track, handle;
  bands kept;
  point start, end;  // of the path, in the track's picture
  point hot;         // of the handle
};

class slider : public ggi_widget {
 public:
  slider(slider_pictures pictures, bool whole, double minimum, double maximum)
      : ggi_widget("FancySlider"),
        pictures_(std::move(pictures)),
        whole_(whole),
        minimum_(std::min(minimum, maximum)),
        maximum_(std::max(minimum, maximum)),
        value_(minimum_) {
    flags |= WIDGET_FOCUSABLE;
    store();
  }

  widget_sizes measure() override {
    const widget_size size = {pictures_.track->width, pictures_.track->height};
    return {size, size};
  }

  void paint(widget_canvas& to) override {
    const widget_area all = inside();
    to.fill(area(), flags & WIDGET_SELECTED ? PAL_HIGHLIGHT : PAL_BACKGROUND);
    const ggi_colorframe* const track =
        stretched_.at_size(*pictures_.track, pictures_.kept, all.width, all.height);
    if (track) to.picture(all, *track);
    const double share =
        maximum_ > minimum_ ? std::clamp((shown() - minimum_) / (maximum_ - minimum_), 0.0, 1.0) : 0;
    const point from = mapped(pictures_.start), until = mapped(pictures_.end);
    const auto between = [=](int a, int b) { return static_cast<int>(0.5 + share * b + (1 - share) * a); };
    const ggi_colorframe& handle = *pictures_.handle;
    to.picture({all.x + between(from.x, until.x) - pictures_.hot.x,
                all.y + between(from.y, until.y) - pictures_.hot.y, handle.width, handle.height},
               handle);
    if (focused()) to.frame(area(), PAL_MARK);
  }

  bool event(const widget_event& what) override;

  void publish(var_scope* scope) override {
    const var_field whole[] = {{"value", whole_value_, on_assignment()}};
    const var_field real[] = {{"value", value_, on_assignment()}};
    publish_fields(scope, whole_ ? whole : real);
  }
  void assigned() override {
    if (whole_) value_ = whole_value_;
    store();
    changed();
  }

 private:
  enum class drag { none, jumping, fine };

  // A point of the track's picture in the stretched one.
  point mapped(const point& at) const {
    const auto along = [](int place, int size, int picture, int before, int behind) {
      if (place > picture - behind) return place + size - picture;
      if (place < before) return place;
      return before + static_cast<int>(int64_t{size - behind - before} * (place - before) /
                                       std::max(picture - behind - before, 1));
    };
    const bands& kept = pictures_.kept;
    return {along(at.x, inside().width, pictures_.track->width, kept.left, kept.right),
            along(at.y, inside().height, pictures_.track->height, kept.top, kept.bottom)};
  }
  void store() {
    if (!(value_ >= minimum_)) value_ = minimum_;  // what is no number, too
    value_ = std::min(value_, maximum_);
    whole_value_ =
        static_cast<int32_t>(std::clamp(value_ + (value_ < 0 ? -0.5 : 0.5), -2147483647.0, 2147483647.0));
  }
  double shown() const { return whole_ ? whole_value_ : value_; }
  bool set(double value, const widget_event& what) {
    const double before = shown();
    value_ = value;
    store();
    if (shown() == before) return true;
    changed();
    fire(WIDGET_STATECHANGE, &what);
    return true;
  }
  // Of whole numbers at least to the next one.
  bool step(double by, const widget_event& what) {
    if (whole_) by = std::copysign(std::max(std::round(std::abs(by)), 1.0), by);
    return set(shown() + by, what);
  }

  const slider_pictures pictures_;
  const bool whole_;
  const double minimum_, maximum_;
  double value_;
  int32_t whole_value_ = 0;
  stretched_picture stretched_;
  drag drag_ = drag::none;
  point last_;
};

bool slider::event(const widget_event& what) {
  const widget_pointer& pointer = what.pointer;
  const point from = mapped(pictures_.start), until = mapped(pictures_.end);
  const int dx = until.x - from.x, dy = until.y - from.y;
  const double length = double(dx) * dx + double(dy) * dy, range = maximum_ - minimum_;
  const bool level = std::abs(dy) < std::abs(dx);
  double large = range / 10, small = large / 10;
  const auto jump = [&] {
    const int x = pointer.x - inside().x - from.x, y = pointer.y - inside().y - from.y;
    return set(length > 0 ? minimum_ + range * (double(dx) * x + double(dy) * y) / length : minimum_, what);
  };
  if (what.pressed() >= 1 && what.pressed() <= 3) {
    drag_ = what.shift() ? drag::fine : drag::jumping;
    last_ = {pointer.x, pointer.y};
    return what.shift() || jump();
  }
  if (what.released()) {
    drag_ = drag::none;
    return true;
  }
  if (what.moves() && pointer.wheel && focused() && level)
    return step(pointer.wheel < 0 ? small : -small, what);
  if (what.moves() && drag_ == drag::jumping) return jump();
  if (what.moves() && drag_ == drag::fine && length > 0) {
    const int x = pointer.x - last_.x, y = pointer.y - last_.y;
    last_ = {pointer.x, pointer.y};
    return set(
        value_ +
            (large * (double(dx) * x + double(dy) * y) + small * (double(dx) * y + double(dy) * x)) / length,
        what);
  }
  if (!focused() || !what.key()) return false;
  if (what.shift()) {
    large /= 100;
    small /= 100;
  }
  const double across = level ? large : small, along = level ? small : large;
  switch (what.key()) {
    case GII_UP:
      return step(-along, what);
    case GII_DOWN:
      return step(along, what);
    case GII_LEFT:
      return step(-across, what);
    case GII_RIGHT:
      return step(across, what);
    case GII_ENTER:
      fire(WIDGET_ACTIVATE, &what);
      return true;
    default:
      return false;
  }
}

ggi_widget* make_slider(const char* track, const ggi_color* track_color, const char* handle,
                        const ggi_color* handle_color, bool whole, double minimum, double maximum) {
  std::string track_text, handle_text;
  frame_ptr track_picture = read_tinted(track, track_color, &track_text);
  frame_ptr handle_picture = read_tinted(handle, handle_color, &handle_text);
  if (!track_picture || !handle_picture) return nullptr;
  const point middle = {track_picture->width / 3, track_picture->height / 2};
  const bands kept(*track_picture);
  slider_pictures all = {std::move(track_picture), std::move(handle_picture), kept, middle, middle, {}};
  all.hot = {all.handle->width / 2, all.handle->height / 2};
  sscanf(track_text.c_str(), "%d %d %d %d %d %d %d %d", &all.kept.left, &all.kept.top, &all.kept.right,
         &all.kept.bottom, &all.start.x, &all.start.y, &all.end.x, &all.end.y);
  sscanf(handle_text.c_str(), "%d %d", &all.hot.x, &all.hot.y);
  all.kept.clamp(*all.track);
  const auto within = [](point* place, const ggi_colorframe& picture) {
    *place = {std::clamp(place->x, 0, picture.width), std::clamp(place->y, 0, picture.height)};
  };
  within(&all.start, *all.track);
  within(&all.end, *all.track);
  within(&all.hot, *all.handle);
  return new slider(std::move(all), whole, minimum, maximum);
}

}  // namespace

ggi_widget* ggiWidgetCreateMRFancyBorder(const char* path, const ggi_color* color) {
  std::string text;
  frame_ptr picture = read_tinted(path, color, &text);
  if (!picture) return nullptr;
  bands edges(*picture);
  sscanf(text.c_str(), "%d %d %d %d", &edges.left, &edges.top, &edges.right, &edges.bottom);
  edges.clamp(*picture);
  return new fancy_border(std::move(picture), edges);
}

ggi_widget* ggiWidgetCreateMRFancySlider(const char* track, const ggi_color* track_color, const char* handle,
                                         const ggi_color* handle_color, double minimum, double maximum) {
  return make_slider(track, track_color, handle, handle_color, false, minimum, maximum);
}

ggi_widget* ggiWidgetCreateMRFancyISlider(const char* track, const ggi_color* track_color, const char* handle,
                                          const ggi_color* handle_color, int minimum, int maximum) {
  return make_slider(track, track_color, handle, handle_color, true, minimum, maximum);
}
