// What every floor may ask of the main thread. The event loop sets the answers; a program without one gets
// none.
#pragma once

#include "core/export.h"

struct main_thread_calls {
  void (*wake)() = nullptr;
  void (*read_abort_keys)() = nullptr;
  void (*draw_progress)() = nullptr;  // called by whatever thread holds the command lock
};
extern main_thread_calls main_thread;

// Ends its wait for input. Any thread, any time: for whoever has work for it.
void wake_event_loop();
// Long operations look for the abort keys with this, from any thread. Who hangs up counts as if he had
// pressed one.
ZT_API int inputCheckEscapesTS();
