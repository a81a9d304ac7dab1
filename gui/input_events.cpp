#include "gui/input_events.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "core/global_state.h"
#include "core/log.h"
#include "core/main_thread.h"
#include "gui/input_bindings.h"
#include "gui/input_sources.h"
#include "gui/widgets/anchor.h"
#include "gui/widgets/control.h"
#include "gui/window.h"
#include "language/command.h"
#include "language/session.h"
#include "view/view.h"

uint32_t input_mouse_buttonmap[3] = {1, 3, 2};

namespace {

constexpr int log_system = LOG_SYS_GGI_IN;
constexpr uint32_t shift_and_control = 3;  // the left ones

constexpr uint32_t wanted_events =
    gii_mask(evCommand) | gii_mask(evInformation) | gii_mask(evKeyPress) | gii_mask(evKeyRelease) |
    gii_mask(evKeyRepeat) | gii_mask(evPtrRelative) | gii_mask(evPtrAbsolute) | gii_mask(evPtrButtonPress) |
    gii_mask(evPtrButtonRelease) | gii_mask(evValRelative) | gii_mask(evValAbsolute) | gii_mask(evLibrary);

gg_stem* devices = nullptr;
session_ptr device_session;

std::mutex lock;  // guards the two below
std::deque<queued_event> waiting;
uint32_t held_modifiers = 0;  // as far as events came in

uint32_t modifiers = 0;  // as far as the events were worked off

enum class kind { other, motion, button_release, button_press, key_release, key_press };

kind kind_of(const gii_event& event) {
  switch (event.any.type) {
    case evKeyPress:
    case evKeyRepeat:
      return kind::key_press;
    case evKeyRelease:
      return kind::key_release;
    case evPtrButtonPress:
      return kind::button_press;
    case evPtrButtonRelease:
      return kind::button_release;
    case evPtrRelative:
    case evPtrAbsolute:
      return kind::motion;
    default:
      return kind::other;
  }
}

uint32_t show_modifiers() {
  global_event.modifiers = static_cast<int32_t>(modifiers);
  return modifiers;
}

void count(int& counter) { std::atomic_ref(counter).fetch_add(1, std::memory_order_relaxed); }

int pressed = 0;

// Is it an abort key? Long operations look at the counter.
bool aborts(const gii_event& event) {
  if (kind_of(event) != kind::key_press || event.key.symbol != gii_escape) return false;
  count(global_state.escape);
  if (held_modifiers == shift_and_control) count(global_state.script_break);
  return true;
}

// For what looks at keys and buttons before their turn has come. The lock is held.
void notice_press(const gii_event& event) {
  const kind what = kind_of(event);
  if (what == kind::key_press || what == kind::button_press) count(pressed);
  if (what == kind::key_press) held_modifiers |= getggimodmask(event.key.label);
  if (what == kind::key_release) held_modifiers &= ~getggimodmask(event.key.label);
}

// Whoever moves the pointer may be a script or a program elsewhere: sums and differences have to fit an int.
void restrain(gii_pointer_event* moved) {
  constexpr int32_t farthest = 1 << 20;
  for (int32_t* const each : {&moved->x, &moved->y, &moved->z, &moved->wheel}) {
    *each = std::clamp(*each, -farthest, farthest);
  }
}

void show_queue_length() {
  std::atomic_ref(global_state.events_queued).store(static_cast<int>(waiting.size()));
}

// The lock is held.
int enqueue(const queued_event& event) {
  if (waiting.size() >= input_queue_size) return 1;
  waiting.push_back(event);
  if (kind_of(event.event) == kind::motion) restrain(&waiting.back().event.pointer);
  show_queue_length();
  return 0;
}

void map_button(gii_event* event) {
  constexpr int place[] = {-1, 0, 2, 1};
  const uint32_t button = event->button.button;
  if (button >= 1 && button <= 3) event->button.button = input_mouse_buttonmap[place[button]];
}

// What a user touches becomes the current window, unless another one insists on an answer first. False when
// the event is to be ignored.
bool focus_window(const gii_event& event, window* from) {
  const kind what = kind_of(event);
  const bool presses = what == kind::key_press || what == kind::button_press;
  window* const modal = window_get_modal();
  if (from == curwindow && from && (!modal || modal == from)) return true;
  if (!presses) modifiers = 0;
  if (!from) {
    debug_printf(log_system, LOG_SEV_JUNK, "process_event: Can't find window from origin value.\n");
    if (modal && modal != curwindow) window_set_current(modal);
    return true;
  }
  if (modal && modal != from) {
    debug_printf(log_system, LOG_SEV_JUNK, "process_event: Ignoring event, as window %s is modal.\n",
                 modal->name);
    if (presses) window_raise(modal);
    return false;
  }
  window_set_current(from);
  return true;
}

void request_size(const gii_command_event& request, window* from) {
  debug_printf(log_system, LOG_SEV_INFO, "Mode requested: %d %d (%d %d virt)\n", request.mode.width,
               request.mode.height, request.mode.width, request.mode.height);
  window* const resized = from ? from : curwindow;
  if (!resized || request.mode.width < 1 || request.mode.height < 1) return;
  resized->pending_width = request.mode.width;
  resized->pending_height = request.mode.height;
  global_state.pending_work |= PENDING_RESIZE;
}

// Ctrl+X, C and V go to the widget that has the focus.
void pass_clipboard_key(const gii_event& event, widget_anchor* root) {
  constexpr uint32_t control_c = 3, control_v = 22, control_x = 24;
  if (kind_of(event) != kind::key_press) return;
  control_clipboard request;
  switch (event.key.symbol) {
    case control_x:
      request.action = control_clipboard::CUT;
      break;
    case control_c:
      request.action = control_clipboard::COPY;
      break;
    case control_v:
      request.action = control_clipboard::PASTE;
      break;
    default:
      return;
  }
  ggiWidgetSendControl(root, CONTROL_FIRST, "CLIPBOARD", &request);
}

void log_clipboard(uint32_t code) {
  static const char* const texts[] = {"Clipboard: no longer owner\n", "Clipboard: changed\n",
                                      "Selection: no longer owner\n", "Selection: changed\n"};
  if (code < GII_CLIPBOARD_LOST || code > GII_SELECTION_CHANGED) return;
  debug_printf(log_system, LOG_SEV_JUNK, "%s", texts[code - GII_CLIPBOARD_LOST]);
}

// Keys and the pointer concern one window, all else everybody's widgets. True when one took it.
bool offer_to_widgets(const queued_event& queued, const window* from) {
  const widget_hold hold;
  bool taken = false;
  if (kind_of(queued.event) != kind::other) {
    const window* const target = from ? from : curwindow;
    if (!target || !target->root) return false;
    pass_clipboard_key(queued.event, target->root);
    taken = target->root->process(queued.event, queued.session);
  } else {
    std::vector<widget_anchor*> roots;
    for (const window* each = windowroot; each; each = each->next) {
      if (each->root && (!from || each == from)) roots.push_back(each->root);
    }
    for (widget_anchor* each : roots) taken |= each->process(queued.event, queued.session);
  }
  widgets_run_callbacks();
  return taken;
}

// The window stays until a handler closes it; a dialog is cancelled.
int request_close(window* from) {
  if (!from) from = curwindow;
  if (from && from->root && from->root->callback) {
    from->root->fire(WIDGET_ACTIVATE);
    return 1;
  }
  view* shown = viewroot;
  while (shown && shown->window != from) shown = shown->next;
  if (!shown) shown = curview;
  const auto run = [](resourcelist* list, std::string name) {
    command_do_action_on_event(list, EVENT_CLOSE, name.data(), nullptr);
  };
  if (shown) run(&shown->bindings.event, shown->name);
  const std::string name = from && window_exists(from) ? from->name : "";
  if (!name.empty()) run(&from->bindings.event, name);
  run(&global_state.event, name);
  return 1;
}

}  // namespace

int accept_input_enqueue_event(const queued_event* event) {
  int full;
  {
    const std::lock_guard guard(lock);
    notice_press(event->event);
    full = enqueue(*event);
  }
  wake_event_loop();
  return full;
}

uint32_t getggimodmask(uint32_t label) {
  if ((label & 0xff00) != 0xe300) return 0;
  return 1u << ((label & 15) + (label & 0x40 ? 16 : 0));
}

int input_presses() { return std::atomic_ref(pressed).load(std::memory_order_relaxed); }

uint32_t input_modstate_get() { return modifiers; }

uint32_t input_modstate_press(uint32_t label) {
  modifiers |= getggimodmask(label);
  return show_modifiers();
}

uint32_t input_modstate_release(uint32_t label) {
  modifiers &= ~getggimodmask(label);
  return show_modifiers();
}

void accept_input_update_mousestate(const gii_event* event, input_mouse_state* state) {
  const gii_pointer_event& moved = event->pointer;
  const input_point position = {moved.x, moved.y};
  pointer_vars& shown = global_pointer;
  switch (event->any.type) {
    case evPtrRelative:
      shown.met = 1;
      state->relative = position;
      state->absolute = state->view = {pointer_unknown, pointer_unknown};
      break;
    case evPtrAbsolute:
      shown.met = 1;
      state->relative = {};
      if (state->absolute.x != pointer_unknown) {
        state->relative = {moved.x - state->absolute.x, moved.y - state->absolute.y};
      }
      state->absolute = shown.absolute = shown.window = position;
      state->view = {pointer_unknown, pointer_unknown};
      break;
    case evPtrButtonPress:
    case evPtrButtonRelease:
      shown.met = event->any.type == evPtrButtonPress ? 2 : 4;
      if (event->button.button >= 1 && event->button.button <= 5) {
        shown.buttonnum = 1 << (event->button.button - 1);
      }
      return;
    default:
      return;
  }
  state->wheel = {0, moved.wheel};
  shown.relative = state->relative;
  shown.wheel = state->wheel;
}

void input_open(const session_ptr& session) {
  devices = ggNewStem();
  device_session = session;
}

void input_close() {
  input_sources_forget();
  ggDelStem(devices);
  devices = nullptr;
  device_session.reset();
  const std::lock_guard guard(lock);
  waiting.clear();
  held_modifiers = 0;
}

gg_stem* input_stem() { return devices; }

void input_collect(bool count_escapes) {
  if (!devices) return;
  const std::lock_guard guard(lock);
  if (count_escapes) {
    std::erase_if(waiting, [](const queued_event& each) { return each.by_viewer && aborts(each.event); });
    show_queue_length();
  }
  queued_event next = {{}, device_session};
  while (giiEventRead(devices, &next.event, wanted_events)) {
    const kind what = kind_of(next.event);
    if (next.event.any.type == evInformation) continue;
    if (what != kind::other) count(global_state.input_events);
    notice_press(next.event);
    if (count_escapes && aborts(next.event)) continue;
    if (enqueue(next)) debug_printf(log_system, LOG_SEV_NOTICE, "GUI events could ne be queued.\n");
  }
}

bool input_dequeue(queued_event* event) {
  const std::lock_guard guard(lock);
  if (waiting.empty()) return false;
  *event = waiting.front();
  waiting.pop_front();
  show_queue_length();
  return true;
}

// Modifier keys stay: they may still be held.
void input_forget_presses(bool keys_too) {
  input_collect(false);
  const std::lock_guard guard(lock);
  std::erase_if(waiting, [=](const queued_event& each) {
    const kind what = kind_of(each.event);
    return what == kind::button_press ||
           (keys_too && what == kind::key_press && !getggimodmask(each.event.key.label));
  });
  show_queue_length();
}

int input_process(const queued_event& queued) {
  gii_event event = queued.event;
  window* const from = window_find_by_origin(event.any.origin);
  debug_printf(log_system, LOG_SEV_JUNK, "process_event: Event with %s %s incoming.\n", from ? "from" : "no",
               from ? from->name : "origin");
  const kind what = kind_of(event);
  // What was meant for a window that has gone is for no other one, least of all for a dialog. Modifier keys
  // are everybody's.
  if (!from && event.any.origin && !inputsource_find_by_origin(event.any.origin)) {
    if (what == kind::key_release) input_modstate_release(event.key.label);
    return 0;
  }
  if (what == kind::button_press || what == kind::button_release) map_button(&event);
  if (what != kind::other) {
    activeuser_set(queued.session);
    if (!focus_window(event, from)) return 0;
  }
  if (what == kind::key_press) input_modstate_press(event.key.label);
  if (what == kind::key_release) input_modstate_release(event.key.label);
  if (inputs_do_actions(curview, &event, queued.session) != 0) return 1;
  global_eventdesc_set(&event, 0);
  if (input_mousestate.within != curwindow) {
    input_mousestate.within = curwindow;
    input_mousestate.absolute = {pointer_unknown, pointer_unknown};
  }
  accept_input_update_mousestate(&event, &input_mousestate);

  if (event.any.type == evCommand && event.command.code == GII_MODE_REQUEST) {
    request_size(event.command, from);
    return 0;
  }
  if (event.any.type == evLibrary && event.library.code == GII_CLOSE_REQUEST) return request_close(from);
  if (event.any.type == evLibrary) log_clipboard(event.library.code);
  command_was_ran = 0;
  const bool taken = offer_to_widgets({event, queued.session}, from);
  return taken || command_was_ran;
}
