#include <algorithm>
#include <ctime>

#include "core/timer.h"
#include "gui/widgets/frames.h"

namespace {

class holder : public ggi_widget {
 public:
  explicit holder(const char* type_name) : ggi_widget(type_name) {}
  int most_children() const override { return 1; }
  widget_sizes measure() override { return child() ? child()->wanted() : widget_sizes{}; }
  void arrange() override {
    if (child()) child()->place(inside());
  }
};

class constrainer : public holder {
 public:
  constrainer() : holder("MRConstrainer") {}
  widget_sizes measure() override {
    widget_sizes sizes = holder::measure();
    if (stretch & (STRETCH_WEST | STRETCH_EAST)) sizes.optimal.width = sizes.minimum.width;
    if (stretch & (STRETCH_NORTH | STRETCH_SOUTH)) sizes.optimal.height = sizes.minimum.height;
    return sizes;
  }
};

class proportional : public holder {
 public:
  proportional(double left, double top, double right, double bottom)
      : holder("MRProPos"), left_(left), top_(top), right_(right), bottom_(bottom) {
    stretch = STRETCH_ALL;
  }
  // So large that the child's share is what it wants.
  widget_sizes measure() override {
    const auto whole = [](int size, double share) {
      return share > 0 ? static_cast<int>(std::min(size / share, double{ggi_largest_size})) : 0;
    };
    const widget_sizes wants = holder::measure();
    const auto both = [&](const widget_size& size) {
      return widget_size{whole(size.width, right_ - left_), whole(size.height, bottom_ - top_)};
    };
    return {both(wants.minimum), both(wants.optimal)};
  }
  void arrange() override {
    if (!child()) return;
    const widget_area all = inside();
    const auto at = [](double share, int size) {
      return static_cast<int>(std::clamp(share, -1.0, 2.0) * size);
    };
    const int left = at(left_, all.width), top = at(top_, all.height);
    child()->place({all.x + left, all.y + top, std::max(at(right_, all.width) - left, 0),
                    std::max(at(bottom_, all.height) - top, 0)});
  }

 private:
  const double left_, top_, right_, bottom_;
};

class note : public holder {
 public:
  explicit note(int deadline) : holder("ctooltip") {
    flags |= WIDGET_MODAL;
    const double left = std::max(difftime(deadline, time(nullptr)), 0.0);
    const auto end = [](timer_entry* timer, double) {
      auto* const widget = static_cast<note*>(timer->data);
      widget->timer_ = -1;
      widget->end(nullptr);
      return 0;
    };
    timer_ = MRTimerAdd(left, TIMER_ONCE, end, this);
  }
  bool event(const widget_event& what) override {
    if (!what.is_key() && !what.is_pointer()) return offer_to_children(what);
    end(&what);
    return true;
  }
  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", ended_, on_assignment()}};
    publish_fields(scope, fields);
  }

 private:
  ~note() override {
    if (timer_ >= 0) MRTimerDel(timer_);
  }
  void end(const widget_event* what) {
    ended_ = 1;
    fire(WIDGET_ACTIVATE, what);
  }
  int timer_ = -1;
  int32_t ended_ = 0;
};

class section : public holder {
 public:
  section(bool open, uint32_t options, double step)
      : holder("MROptSection"), options_(options), step_(step > 0 ? step : 1), open_(open), openness_(open) {}

  widget_sizes measure() override {
    widget_sizes sizes = holder::measure();
    for (widget_size* each : {&sizes.minimum, &sizes.optimal}) *each = shown_part(each->width, each->height);
    return sizes;
  }
  void arrange() override {
    if (!child()) return;
    child()->set_flag(WIDGET_DISABLED, !open_);
    const widget_area all = inside();
    const widget_size part = open_ ? shown_part(all.width, all.height) : widget_size{};
    child()->place({all.x, all.y, part.width, part.height});
  }
  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", open_, on_assignment()}};
    publish_fields(scope, fields);
  }
  void assigned() override {
    open_ = open_ != 0;
    ask_layout();
    fire(WIDGET_STATECHANGE);
    if (ticker_ < 0) ticker_ = MRTimerAdd(tick_seconds, TIMER_FROM_NOW, tick, this);
  }

 private:
  static constexpr double tick_seconds = 0.02;

  ~section() override {
    if (ticker_ >= 0) MRTimerDel(ticker_);
  }
  widget_size shown_part(int width, int height) const {
    if (options_ & SECTION_GROWS_WIDE) width = static_cast<int>(width * openness_);
    if (options_ & SECTION_GROWS_HIGH) height = static_cast<int>(height * openness_);
    return {width, height};
  }
  static int tick(timer_entry* timer, double) {
    auto* const widget = static_cast<section*>(timer->data);
    const double goal = widget->open_;
    double& now = widget->openness_;
    now = now < goal ? std::min(now + widget->step_, goal) : std::max(now - widget->step_, goal);
    widget->ask_layout();
    if (now != goal) return 0;
    timer->mode = TIMER_DEAD;
    widget->ticker_ = -1;
    return 0;
  }

  const uint32_t options_;
  const double step_;
  int32_t open_;
  double openness_;  // 0 to 1
  int ticker_ = -1;  // while it moves
};

ggi_widget* with_child(ggi_widget* parent, ggi_widget* child) {
  if (child) ggiWidgetLinkChild(parent, -1, child);
  return parent;
}

}  // namespace

ggi_widget* ggiWidgetCreateMRConstrainer() { return new constrainer; }

ggi_widget* ggiWidgetCreateMRProPos(double left, double top, double right, double bottom) {
  return new proportional(left, top, right, bottom);
}

ggi_widget* ggiWidgetCreateCToolTip(ggi_widget* child, int deadline) {
  return with_child(new note(deadline), child);
}

ggi_widget* ggiWidgetCreateContainerOptSection(int open, uint32_t options, double step, ggi_widget* child) {
  return with_child(new section(open != 0, options, step), child);
}
