#include "core/main_thread.h"

main_thread_calls main_thread;

void wake_event_loop() {
  if (main_thread.wake) main_thread.wake();
}

int inputCheckEscapesTS() {
  if (main_thread.read_abort_keys) main_thread.read_abort_keys();
  return 0;
}
