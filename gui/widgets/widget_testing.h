// A window with widgets, for their tests: input goes in, the picture comes out.
#pragma once

#include <doctest/doctest.h>

#include <initializer_list>
#include <vector>

#include "core/timer.h"
#include "gui/event_loop.h"
#include "gui/input_events.h"
#include "gui/widgets/anchor.h"
#include "gui/window.h"
#include "language/vars.h"

class test_window {
 public:
  explicit test_window(int width = 200, int height = 100) {
    REQUIRE(accept_input_init(nullptr) == 0);
    window_ = window_allocate("test");
    REQUIRE(window_create_visual(window_) == 0);
    window_resize(window_, width, height);
    window_alloc_visualanchor_if_needed(window_);
    window_set_current(window_);
  }
  ~test_window() {
    window_destroy_all();
    accept_input_exit();
  }
  test_window(const test_window&) = delete;
  test_window& operator=(const test_window&) = delete;

  template <class Widget>
  Widget* add(Widget* widget, const widget_area& where = {}) const {
    widget->wish = where;
    ggiWidgetLinkChild(root(), -1, widget);
    redraw();
    return widget;
  }

  widget_anchor* root() const { return window_->root; }
  bool redraw() const { return window_all_redraw_widgets() != 0; }
  ggi_pixel pixel(int x, int y) const { return ggiGetPixel(window_->visual, x, y); }

  int send(const gii_event& event) const {
    queued_event queued = {event, nullptr};
    queued.event.any.origin = window_get_origin(window_);
    return input_process(queued);
  }
  int key(uint32_t symbol) const {
    gii_event event = gii_new_event(evKeyPress, 0);
    event.key.symbol = symbol;
    return send(event);
  }
  void type(const char* text) const {
    for (; *text; ++text) key(static_cast<unsigned char>(*text));
  }
  int move(int x, int y) const {
    gii_event event = gii_new_event(evPtrAbsolute, 0);
    event.pointer.x = x;
    event.pointer.y = y;
    return send(event);
  }
  int button(gii_event_type type, uint32_t number = 1) const {
    gii_event event = gii_new_event(type, 0);
    event.button.button = number;
    return send(event);
  }
  void click(int x, int y) const {
    move(x, y);
    button(evPtrButtonPress);
    button(evPtrButtonRelease);
  }

 private:
  window* window_;
};

// Into the queue, for the current window.
inline void press(uint32_t key, gii_event_type type = evKeyPress) {
  queued_event queued = {gii_new_event(type, 0), nullptr};
  queued.event.key.symbol = key;
  accept_input_enqueue_event(&queued);
}

// For the next dialog, once it is open.
inline void press_later(std::initializer_list<uint32_t> keys) {
  static std::vector<uint32_t> later;
  later = keys;
  const auto press_all = [](timer_entry*, double) {
    for (const uint32_t key : later) press(key);
    return 0;
  };
  MRTimerAdd(0, TIMER_ONCE, press_all, nullptr);
}
