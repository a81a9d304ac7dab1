#include "core/timer.h"

#include <doctest/doctest.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>

namespace {

int count_call(timer_entry* timer, double) {
  ++*static_cast<int*>(timer->data);
  return 0;
}

}  // namespace

TEST_CASE("timer modes") {
  timer_init();
  CHECK(MRTimersNextEventOffset() == -1);
  int calls = 0;
  const int once = MRTimerAdd(0, TIMER_ONCE, count_call, &calls);
  CHECK(MRTimersNextEventOffset() == 0);
  CHECK(MRTimersRun() == 1);
  CHECK(MRTimerDel(once) == 1);

  const int later = MRTimerAdd(1000, TIMER_FROM_NOW, count_call, &calls);
  CHECK(MRTimersRun() == 0);
  CHECK(MRTimersNextEventOffset() > 900);
  CHECK(MRTimerSetmode(later, TIMER_DEAD) == 0);
  CHECK(MRTimersRun() == 0);
  CHECK(MRTimerRestart(later) == 1);
  CHECK(calls == 1);
  CHECK(MRTimersNextEventOffset() == -1);
}

TEST_CASE("a repeated timer fires once for all the times it missed") {
  for (const uint32_t mode : {TIMER_KEEP_PHASE, TIMER_FROM_NOW}) {
    timer_init();
    static timer_entry* entry;
    const int id = MRTimerAdd(
        0, mode, [](timer_entry* timer, double) { return entry = timer, 0; }, nullptr);
    MRTimersRun();
    const double first_due = timerSecsSinceStart() - 35;  // late by three and a half intervals
    entry->due = first_due;
    entry->interval = 10;
    CHECK(MRTimersRun() == 1);
    CHECK(MRTimersRun() == 0);
    if (mode == TIMER_KEEP_PHASE) {
      CHECK(entry->due == doctest::Approx(first_due + 40));
      CHECK(entry->last == first_due);
    } else {
      CHECK(entry->due == entry->last + 10);
    }
    MRTimerDel(id);
  }
}

TEST_CASE("callbacks change the timers under the run") {
  timer_init();
  static int victim;
  static int calls;
  calls = 0;
  const auto meddle = [](timer_entry* timer, double) {
    // Adding many moves the table; the own timer and its data must outlive the callback.
    for (int i = 0; i < 100; ++i) MRTimerAdd(1000, TIMER_ONCE, nullptr, nullptr);
    MRTimerDel(timer->id);
    MRTimerDel(victim);
    CHECK(MRTimersRun() == 1);  // waits for input: the others go on, this one does not fire again
    CHECK(std::string(static_cast<char*>(timer->data)) == "owned");
    return 0;
  };
  MRTimerAdd(0, TIMER_FROM_NOW | TIMER_OWNS_DATA, meddle, strdup("owned"));
  victim = MRTimerAdd(0, TIMER_FROM_NOW | TIMER_OWNS_DATA, count_call, calloc(1, sizeof(int)));
  MRTimerAdd(0, TIMER_ONCE, count_call, &calls);
  CHECK(MRTimersRun() == 1);
  CHECK(calls == 1);
  timer_init();
}

TEST_CASE("stopwatch") {
  timeval watch;
  timer_start(&watch);
  watch.tv_sec -= 2;
  watch.tv_usec += 100000;
  CHECK(timer_stop(&watch) >= 1.9);
  CHECK(timer_get_intermediate_secs(&watch) >= 1);
}
