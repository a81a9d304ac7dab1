// Input on its way from the devices to whoever wants it: the queue, the modifier keys and the pointer.
//
// Events wait in the queue with the session of the user who made them. Any thread may put events in; the main
// thread takes them out, between frames.
#pragma once

#include <cstdint>
#include <memory>

#include "core/export.h"
#include "language/input_vars.h"
#include "platform/gii.h"

struct auth_session;

struct queued_event {
  gii_event event;
  std::shared_ptr<auth_session> session;  // null: nobody's, such as a timer's
  bool by_viewer = false;  // somebody's at a window elsewhere, whose abort keys count as those here do
};
constexpr int input_queue_size = 9999;

// Wakes the event loop. 1 when the queue is full and the event is dropped.
ZT_API int accept_input_enqueue_event(const queued_event* event);

// Counts the keys and buttons that were pressed, for what any of them shall end. May be asked by any thread.
ZT_API int input_presses();

// What the buttons 1 (left), 3 (middle) and 2 (right) act as.
ZT_API uint32_t input_mouse_buttonmap[3];

// A bit for each modifier key: left n is bit n, right n bit 16 + n; shift is 0 and control 1. 0 for the
// labels of other keys.
ZT_API uint32_t getggimodmask(uint32_t label);
// The keys that are held, as far as the events were worked off.
ZT_API uint32_t input_modstate_get();
ZT_API uint32_t input_modstate_press(uint32_t label);
ZT_API uint32_t input_modstate_release(uint32_t label);

ZT_API void accept_input_update_mousestate(const gii_event* event, input_mouse_state* state);

// For the event loop.
void input_open(const std::shared_ptr<auth_session>& session);
void input_close();
void input_sources_forget();  // of input_sources.h, whose devices go with the stem
gg_stem* input_stem();
// Moves what came from the devices into the queue. While a long operation runs, the abort keys are counted
// instead.
void input_collect(bool count_escapes);
bool input_dequeue(queued_event* event);
// For a dialog that opens: what was clicked before is not for it, nor what was typed if it takes the keys.
void input_forget_presses(bool keys_too);
int input_process(const queued_event& queued);  // nonzero when something was done with it
