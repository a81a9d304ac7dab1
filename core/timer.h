// Timers that the event loop runs, and stopwatches. Times are seconds since program start, by a clock that
// nobody sets. The command lock guards the timers.
#pragma once

#include <sys/time.h>

#include <cstdint>

#include "core/export.h"

enum timer_mode : uint32_t {
  TIMER_DEAD = 0,        // removed at the next run, without firing
  TIMER_ONCE = 2,        // removed after firing
  TIMER_KEEP_PHASE = 3,  // next due on the grid of its first due time
  TIMER_FROM_NOW = 4,    // next due one interval after it fired
  TIMER_OWNS_DATA = 0x100,
};

struct timer_entry {
  double due;
  double interval;
  double last;  // last firing; for a new timer when it was added
  int id;
  uint32_t mode;
  int (*callback)(timer_entry* timer, double now);
  void* data;
};

ZT_API int timer_init();
// The new timer's id. Callbacks may add, change and remove timers, their own too. The data of a removed timer
// with TIMER_OWNS_DATA goes to free().
ZT_API int MRTimerAdd(double interval, uint32_t mode, int (*callback)(timer_entry*, double), void* data);
ZT_API int MRTimerDel(int id);  // 0, or 1 without such a timer, as the next two
ZT_API int MRTimerRestart(int id);
ZT_API int MRTimerSetmode(int id, uint32_t mode);
ZT_API int MRTimerNextId();
ZT_API double MRTimersNextEventOffset();  // seconds until the next is due, -1 without timers
ZT_API int MRTimersRun();                 // fires what is due and returns how many did

// A stopwatch holds no time of day: only these three can read it.
ZT_API void timer_start(timeval* stopwatch);
ZT_API double timer_stop(const timeval* stopwatch);
ZT_API int timer_get_intermediate_secs(const timeval* stopwatch);
ZT_API double timerSecsSinceStart();
ZT_API int timer_thousands_since_start();
ZT_API void timer_stamp(const char* text);  // time of day and text on standard error
