#include "core/main_thread.h"

#include <atomic>

#include "core/asker.h"
#include "core/global_state.h"

main_thread_calls main_thread;

void wake_event_loop() {
  if (main_thread.wake) main_thread.wake();
}

int inputCheckEscapesTS() {
  if (main_thread.read_abort_keys) main_thread.read_abort_keys();
  if (nobody_waits()) std::atomic_ref(global_state.escape).fetch_add(1, std::memory_order_relaxed);
  return 0;
}
