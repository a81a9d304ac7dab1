#include "gui/window.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

#include "core/global_state.h"
#include "core/main_thread.h"
#include "gui/event_loop.h"
#include "gui/input_events.h"
#include "language/command.h"
#include "language/session.h"
#include "view/view.h"

namespace {

std::vector<std::string> heard;

int note(cmdentry* row, cmd_context*, char* text) {
  heard.push_back(std::string(row->name) + ":" + text);
  *text = '!';  // which nobody else may see
  return 0;
}

// Two open windows, "old" and "new", and the input side of the event loop.
class open_windows {
 public:
  open_windows() {
    heard.clear();
    CHECK(accept_input_init(nullptr) == 0);
    for (window** created : {&older, &newer}) {
      *created = window_allocate(created == &older ? "old" : "new");
      REQUIRE(window_create_visual(*created) == 0);
    }
  }
  ~open_windows() {
    window_destroy_all();
    accept_input_exit();
  }
  open_windows(const open_windows&) = delete;
  open_windows& operator=(const open_windows&) = delete;

  void send(window* from, gii_event event) const {
    queued_event queued = {event, nullptr};
    queued.event.any.origin = from ? window_get_origin(from) : 0;
    CHECK(accept_input_enqueue_event(&queued) == 0);
  }
  void work_off() const {
    queued_event next;
    while (input_dequeue(&next)) input_process(next);
  }

  window *older, *newer;
};

gii_event key(gii_event_type type, uint32_t label, uint32_t symbol = gii_no_key) {
  gii_event event = gii_new_event(type, 0);
  event.key.label = label;
  event.key.symbol = symbol;
  return event;
}

gii_event pointer(gii_event_type type, int x, int y, int wheel = 0) {
  gii_event event = gii_new_event(type, 0);
  event.pointer.x = x;
  event.pointer.y = y;
  event.pointer.wheel = wheel;
  return event;
}

gii_event button(gii_event_type type, uint32_t number) {
  gii_event event = gii_new_event(type, 0);
  event.button.button = number;
  return event;
}

constexpr uint32_t left_shift = 0xe300, left_control = 0xe301, right_shift = 0xe340;

}  // namespace

TEST_CASE("the list of windows") {
  const open_windows windows;
  CHECK(window_find_by_number(0) == windows.newer);
  CHECK(window_find_by_number(2) == nullptr);
  CHECK(window_find_by_name("old") == windows.older);
  CHECK(window_find_by_vis(windows.older->visual) == windows.older);
  CHECK(window_find_by_origin(window_get_origin(windows.newer)) == windows.newer);

  window_rename(windows.older, "0123456789012345678901234567890123456789");
  CHECK(std::string(windows.older->name) == "0123456789012345678901234567890");

  view shown;
  shown.window = windows.newer;
  viewroot = &shown;
  window_set_current(windows.newer);
  windows.newer->flags |= WINDOW_CLOSES;
  CHECK(window_all_checkclose() == 1);
  CHECK(shown.window == nullptr);
  viewroot = nullptr;
  CHECK(window_get_current() == windows.older);
  CHECK(window_destroy(windows.older) == 0);
  CHECK(window_get_current() == nullptr);
  CHECK(window_destroy(nullptr) == 1);
}

TEST_CASE("window_resize") {
  const open_windows windows;
  int width, height;
  CHECK(window_resize(windows.older, 30, 20) == 0);
  CHECK(window_resize(windows.older, -5, 20) != 0);
  window_getsize(windows.older, &width, &height);
  CHECK(width == 30);
  CHECK(windows.older->x == window_unplaced);  // that is for the window manager
  window_move(windows.older, 7, 8);
  window_resize(windows.older, 40, 20);
  CHECK(windows.older->x == 7);
}

TEST_CASE("the size that the user asks for goes to the handlers") {
  const open_windows windows;
  cmdentry of_window[] = {{"window", "", note}, {}}, of_all[] = {{"all", "", note}, {}};
  of_window[0].offset = of_all[0].offset = EVENT_RESIZE;
  command_register(&windows.older->bindings.event, "test", of_window, nullptr, RESOURCE_ACTIVE, 500);
  command_register(&global_state.event, "test", of_all, nullptr, RESOURCE_ACTIVE, 500);
  gii_event request = gii_new_event(evCommand, 0);
  request.command.code = GII_MODE_REQUEST;
  request.command.mode = {300, 200};
  global_state.pending_work = PENDING_FULL_RENDER;
  windows.send(windows.older, request);
  windows.work_off();
  CHECK(global_state.pending_work == (PENDING_FULL_RENDER | PENDING_RESIZE));
  CHECK(window_resize_all() == 1);
  CHECK(window_resize_all() == 0);
  CHECK(heard == std::vector<std::string>{"window:WINDOW old 300 200", "all:WINDOW old 300 200"});
  CHECK(windows.older->width == 16);
  global_state.pending_work = 0;
  command_unregister(&global_state.event, "test");
}

TEST_CASE("a window is not closed by the button that asks for it") {
  const open_windows windows;
  cmdentry of_window[] = {{"close", "", note}, {}};
  of_window[0].offset = EVENT_CLOSE;
  command_register(&windows.older->bindings.event, "test", of_window, nullptr, RESOURCE_ACTIVE, 500);
  window_set_current(windows.newer);
  gii_event request = gii_new_event(evLibrary, 0);
  request.library.code = GII_CLOSE_REQUEST;
  windows.send(windows.older, request);
  windows.work_off();
  CHECK(heard == std::vector<std::string>{"close:old"});
  CHECK(window_exists(windows.older) == 1);
}

TEST_CASE("keys and buttons choose the current window, unless one is modal") {
  const open_windows windows;
  windows.send(windows.older, button(evPtrButtonPress, 1));
  windows.work_off();
  CHECK(window_get_current() == windows.older);
  windows.older->flags |= WINDOW_MODAL;
  windows.send(windows.newer, key(evKeyPress, 'A'));
  windows.work_off();
  CHECK(window_get_current() == windows.older);
}

TEST_CASE("modifier keys") {
  const open_windows windows;
  window_set_current(windows.older);
  for (const uint32_t label : {left_control, right_shift, uint32_t{'A'}}) {
    windows.send(windows.older, key(evKeyPress, label));
  }
  windows.work_off();
  CHECK(input_modstate_get() == 0x10002);
  CHECK(global_event.modifiers == 0x10002);
  windows.send(windows.older, key(evKeyRelease, left_control));
  windows.work_off();
  CHECK(input_modstate_get() == 0x10000);
  windows.send(windows.newer, pointer(evPtrAbsolute, 1, 1));  // what is held there nobody knows
  windows.work_off();
  CHECK(input_modstate_get() == 0);

  windows.send(windows.newer, key(evKeyPress, left_control));
  windows.work_off();
  windows.send(windows.newer, key(evKeyRelease, left_control));
  window_destroy(windows.newer);
  windows.work_off();
  CHECK(input_modstate_get() == 0);
}

TEST_CASE("the pointer") {
  const open_windows windows;
  const struct {
    gii_event event;
    int met;
    input_point relative, absolute, wheel;
  } cases[] = {
      {pointer(evPtrAbsolute, 10, 20), 1, {0, 0}, {10, 20}, {0, 0}},
      {pointer(evPtrAbsolute, 13, 16), 1, {3, -4}, {13, 16}, {0, 0}},
      {button(evPtrButtonPress, 2), 2, {3, -4}, {13, 16}, {0, 0}},
      {pointer(evPtrRelative, 0, 0, -1), 1, {0, 0}, {pointer_unknown, pointer_unknown}, {0, -1}},
      {button(evPtrButtonRelease, 3), 4, {0, 0}, {pointer_unknown, pointer_unknown}, {0, -1}},
  };
  for (const auto& c : cases) {
    CAPTURE(int{c.event.any.type});
    windows.send(windows.older, c.event);
    windows.work_off();
    CHECK(global_pointer.met == c.met);
    CHECK(input_mousestate.relative.x == c.relative.x);
    CHECK(input_mousestate.relative.y == c.relative.y);
    CHECK(input_mousestate.absolute.x == c.absolute.x);
    CHECK(input_mousestate.absolute.y == c.absolute.y);
    CHECK(input_mousestate.wheel.y == c.wheel.y);
  }
  CHECK(global_pointer.buttonnum == 4);
  input_mouse_buttonmap[0] = 2;  // the left button acts as the right one
  windows.send(windows.older, button(evPtrButtonPress, 1));
  windows.work_off();
  CHECK(global_pointer.buttonnum == 2);
  input_mouse_buttonmap[0] = 1;
}

TEST_CASE("the abort keys count while something runs") {
  const open_windows windows;
  gii_source* const keyboard = ggiGetInput(windows.older->visual);
  const auto press = [&](uint32_t label, uint32_t symbol) {
    const gii_event event = key(evKeyPress, label, symbol);
    giiSend(keyboard, &event);
  };
  global_state.escape = global_state.script_break = 0;
  press(gii_escape, gii_escape);
  inputCheckEscapesTS();
  CHECK(global_state.escape == 1);
  CHECK(global_state.script_break == 0);
  press(left_shift, gii_no_key);
  press(left_control, gii_no_key);
  press(gii_escape, gii_escape);
  inputCheckEscapesTS();
  CHECK(global_state.escape == 2);
  CHECK(global_state.script_break == 1);
  CHECK(global_state.events_queued == 2);  // the modifier keys
  press(gii_escape, gii_escape);
  input_collect(false);
  CHECK(global_state.escape == 2);
  CHECK(global_state.events_queued == 3);
  global_state.escape = global_state.script_break = 0;
}

TEST_CASE("the abort keys of viewers elsewhere count, too") {
  const open_windows windows;
  global_state.escape = global_state.script_break = 0;
  const int presses = input_presses();
  const gii_event escape = key(evKeyPress, gii_escape, gii_escape);
  for (const gii_event& event : {key(evKeyPress, left_shift), key(evKeyPress, left_control), escape,
                                 button(evPtrButtonPress, 1)}) {
    const queued_event sent = {event, nullptr, true};
    accept_input_enqueue_event(&sent);
  }
  windows.send(windows.older, escape);  // a script's, which is meant for a window
  CHECK(input_presses() == presses + 5);
  CHECK(global_state.escape == 0);  // nothing runs: the key does what it is bound to
  inputCheckEscapesTS();
  CHECK(global_state.escape == 1);
  CHECK(global_state.script_break == 1);
  CHECK(global_state.events_queued == 4);
  global_state.escape = global_state.script_break = 0;
}

TEST_CASE("a full queue drops events") {
  const open_windows windows;
  const queued_event event = {gii_new_event(evPtrAbsolute, 0), nullptr};
  for (int i = 0; i < input_queue_size; ++i) REQUIRE(accept_input_enqueue_event(&event) == 0);
  CHECK(accept_input_enqueue_event(&event) == 1);
}
