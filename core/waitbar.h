// Progress of long operations, reported by up to 32 workers, and the abort key that stops them.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/export.h"
#include "core/global_state.h"
#include "core/parallel.h"

constexpr int waitbar_slots = 32;
constexpr int waitbar_levels = 16;

// Nested operations show inside a range of the outer one. The WAITBAR command edits these directly.
struct waitbar_level {
  char title[64];
  double start, end;
};
ZT_API waitbar_level waitbarstatic[waitbar_levels];
ZT_API int waitbarstatic_nesting;  // open levels

ZT_API void waitbarInit(const char* title, int total);  // null: no title
ZT_API void waitbarUpdate(int worker, int done, int total);
ZT_API void waitbarUpdate2(int worker, int done, int mark1, int mark2, int total);
ZT_API void waitbarAbort();
ZT_API void waitbarExit();

// A progress display for the life of a block.
class waitbar {
 public:
  waitbar(const char* title, int64_t total) {
    waitbarInit(title, static_cast<int>(std::min<int64_t>(total, INT32_MAX)));
  }
  ~waitbar() { waitbarExit(); }
  waitbar(const waitbar&) = delete;
  waitbar& operator=(const waitbar&) = delete;
};

// The same for what runs beside the commands, such as a background task: each under a tag of its own.
ZT_API void waitbarTextUpdate(const char* tag, const char* title);
ZT_API void waitbarSetExtended(const char* tag, int done, int mark1, int mark2, int total);
ZT_API void waitbarExitTagged(const char* tag);

struct waitbar_progress {
  int64_t done, mark1, mark2, total;
};
// The running operation, all workers added up and mapped into the innermost open level. False when none runs.
// Whoever draws a bar asks; nothing is sent from the workers.
bool waitbar_state(waitbar_progress* progress, char* title, int size);
bool waitbar_state_tagged(const char* tag, waitbar_progress* progress, char* title, int size);

// What runs beside the commands has no thread that may draw, so the event loop does it: in so many seconds,
// or below 0 when there is nothing new.
double waitbar_news_due();
void waitbar_draw_news();  // if it is time

// Has the user pressed the abort key since the operation began?
inline bool operation_aborted() {
  return std::atomic_ref(global_state.escape).load(std::memory_order_relaxed);
}
// The same, but looks for the key first. waitbarUpdate() does so, too: this is for long stretches in between.
ZT_API bool abort_wanted();
inline void forget_abort() { std::atomic_ref(global_state.escape).store(0, std::memory_order_relaxed); }

// Runs body(z) for every slice on the workers, with a progress bar, and adds up what it returns. The abort
// key stops it between two slices, unless the work would be worth nothing without the rest. Whoever begins a
// command forgets earlier presses: it may have several such loops, and one press ends them all.
enum class at_abort { stop, finish };
template <class Body>
int64_t count_slices(const char* title, int64_t slices, Body&& body, at_abort rule = at_abort::stop) {
  const waitbar progress(title, slices);
  std::atomic<int64_t> sum{0};
  parallel_bands(slices, 1, [&](int64_t first, int64_t last, int worker) {
    int64_t mine = 0;
    for (int64_t z = first; z < last && !(rule == at_abort::stop && operation_aborted()); ++z) {
      mine += body(z);
      waitbarUpdate(worker, 1, 0);
    }
    sum += mine;
  });
  return sum;
}
