#include "core/timer.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <memory>
#include <vector>

#include "core/main_thread.h"

namespace {

constexpr uint32_t mode_mask = 0xff;

struct timer_slot {
  timer_entry timer;
  bool firing = false;   // its callback runs, perhaps in an event loop of its own
  bool removed = false;  // stays until no callback can hold it any more

  ~timer_slot() {
    if (timer.mode & TIMER_OWNS_DATA) free(timer.data);
  }
};

std::vector<std::unique_ptr<timer_slot>> timers;
int runs = 0;  // how many calls of MRTimersRun are under way: a callback may wait for input
int last_id = 0;

double monotonic_seconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return static_cast<double>(now.tv_sec) + 1e-9 * static_cast<double>(now.tv_nsec);
}

double program_start = monotonic_seconds();

timer_slot* find_timer(int id) {
  for (const auto& slot : timers)
    if (slot->timer.id == id && !slot->removed) return slot.get();
  return nullptr;
}

void sweep() {
  if (runs == 0) std::erase_if(timers, [](const auto& slot) { return slot->removed; });
}

// Decides what becomes of a timer after its callback, which may have changed the mode.
void settle(timer_slot& slot, double now) {
  timer_entry& timer = slot.timer;
  timer.last = now;
  switch (timer.mode & mode_mask) {
    case TIMER_DEAD:
    case TIMER_ONCE:
      slot.removed = true;
      break;
    case TIMER_KEEP_PHASE: {
      timer.last = timer.due;
      timer.due += (std::floor((now - timer.due) / timer.interval) + 1) * timer.interval;
      if (!(timer.due > now) || std::isinf(timer.due)) timer.due = now + timer.interval;
      break;
    }
    case TIMER_FROM_NOW:
      timer.due = now + timer.interval;
      break;
    default:
      break;
  }
}

}  // namespace

int timer_init() {
  program_start = monotonic_seconds();
  timers.clear();
  return 0;
}

int MRTimerAdd(double interval, uint32_t mode, int (*callback)(timer_entry*, double), void* data) {
  const double now = timerSecsSinceStart();
  const int id = MRTimerNextId();
  timers.push_back(
      std::unique_ptr<timer_slot>(new timer_slot{{now + interval, interval, now, id, mode, callback, data}}));
  wake_event_loop();
  return id;
}

int MRTimerDel(int id) {
  timer_slot* slot = find_timer(id);
  if (!slot) return 1;
  slot->removed = true;
  sweep();
  return 0;
}

int MRTimerRestart(int id) {
  timer_slot* slot = find_timer(id);
  if (!slot) return 1;
  slot->timer.due = timerSecsSinceStart() + slot->timer.interval;
  return 0;
}

int MRTimerSetmode(int id, uint32_t mode) {
  timer_slot* slot = find_timer(id);
  if (!slot) return 1;
  slot->timer.mode = (slot->timer.mode & ~mode_mask) | (mode & mode_mask);
  return 0;
}

int MRTimerNextId() { return ++last_id; }

double MRTimersNextEventOffset() {
  double next = std::numeric_limits<double>::infinity();
  for (const auto& slot : timers)
    if (!slot->removed && !slot->firing && slot->timer.due < next) next = slot->timer.due;
  if (std::isinf(next)) return -1;
  return std::fmax(next - timerSecsSinceStart(), 0);
}

int MRTimersRun() {
  const double now = timerSecsSinceStart();
  int fired = 0;
  ++runs;
  for (size_t i = 0; i < timers.size(); ++i) {
    timer_slot& slot = *timers[i];  // stays in place when callbacks add timers
    if (slot.removed || slot.firing) continue;
    if ((slot.timer.mode & mode_mask) == TIMER_DEAD) {
      slot.removed = true;
    } else if (slot.timer.due <= now) {
      slot.firing = true;
      if (slot.timer.callback) slot.timer.callback(&slot.timer, now);
      slot.firing = false;
      if (!slot.removed) settle(slot, now);
      ++fired;
    }
  }
  --runs;
  sweep();
  return fired;
}

void timer_start(timeval* stopwatch) {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  *stopwatch = {now.tv_sec, now.tv_nsec / 1000};
}

double timer_stop(const timeval* stopwatch) {
  timeval now;
  timer_start(&now);
  return static_cast<double>(now.tv_sec - stopwatch->tv_sec) +
         1e-6 * static_cast<double>(now.tv_usec - stopwatch->tv_usec);
}

int timer_get_intermediate_secs(const timeval* stopwatch) {
  return static_cast<int>(std::floor(timer_stop(stopwatch)));
}

double timerSecsSinceStart() { return monotonic_seconds() - program_start; }

int timer_thousands_since_start() {
  return static_cast<int>(static_cast<int64_t>(timerSecsSinceStart() * 1000));
}

void timer_stamp(const char* text) {
  timeval now;
  gettimeofday(&now, nullptr);
  fprintf(stderr, "%9lld.%06d %s\n", static_cast<long long>(now.tv_sec), static_cast<int>(now.tv_usec), text);
}
