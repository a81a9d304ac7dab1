#include "core/waitbar.h"

#include <cstdio>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "core/lock.h"
#include "core/main_thread.h"
#include "core/paths.h"
#include "core/timer.h"

waitbar_level waitbarstatic[waitbar_levels] = {{"Processing", 0, 1}};
int waitbarstatic_nesting = 0;

namespace {

// Workers look for the abort key at most this often, together.
constexpr int poll_ms = 20;
std::atomic<int> last_poll_ms{0};

// A worker adds to its own slot only, so its cache line stays with it.
struct alignas(64) slot {
  std::atomic<int64_t> done{0}, mark1{0}, mark2{0}, total{0};

  void clear() { done = mark1 = mark2 = total = 0; }
  void add(int d, int m1, int m2, int t) {
    done.fetch_add(d, std::memory_order_relaxed);
    if (m1) mark1.fetch_add(m1, std::memory_order_relaxed);
    if (m2) mark2.fetch_add(m2, std::memory_order_relaxed);
    if (t) total.fetch_add(t, std::memory_order_relaxed);
  }
  void add_to(waitbar_progress* sum) const {
    sum->done += done;
    sum->mark1 += mark1;
    sum->mark2 += mark2;
    sum->total += total;
  }
};
slot slots[waitbar_slots];
std::atomic<int64_t> operation_total{0};

std::atomic<bool> running{false};
std::mutex title_lock;  // guards what follows
char operation_title[64] = "";

struct tagged_bar {
  std::string title;
  waitbar_progress progress{0, 0, 0, 0};
};
std::map<std::string, tagged_bar> tagged_bars;

void set_shown_title(const char* own, char* title, int size) {
  zt_strncpy(title, waitbarstatic_nesting > 0 ? waitbarstatic[0].title : own, size);
}

// The width of a bar whose total nobody knows.
void give_total(waitbar_progress* progress) {
  if (progress->total < 1) progress->total = 1000;
}

void poll_abort_key() {
  const int now = timer_thousands_since_start();
  int last = last_poll_ms.load(std::memory_order_relaxed);
  if (now - last < poll_ms || !last_poll_ms.compare_exchange_strong(last, now)) return;
  inputCheckEscapesTS();
}

// Drawing takes less than a quarter of the time. The thread whose command runs works on a slab itself, so it
// comes by; nobody else draws but the event loop. What is over soon shows nothing.
constexpr double draw_interval = 0.2;
double next_drawing = 0;            // under the command lock, as the next
bool has_drawn = false;             // the running operation
std::atomic<bool> has_news{false};  // of what runs beside the commands

void draw_progress(bool at_once) {
  if (!main_thread.draw_progress || !command_lock().held_by_this_thread()) return;
  const double now = timerSecsSinceStart();
  if (!at_once && now < next_drawing) return;
  main_thread.draw_progress();
  has_drawn |= running;
  next_drawing = now + draw_interval + 4 * (timerSecsSinceStart() - now);
}

void draw_tagged(bool at_once) {
  if (command_lock().held_by_this_thread()) return draw_progress(at_once);
  if (!has_news.exchange(true)) wake_event_loop();
}

}  // namespace

void waitbarInit(const char* title, int total) {
  for (slot& each : slots) each.clear();
  operation_total = total;
  if (command_lock().held_by_this_thread()) next_drawing = timerSecsSinceStart() + draw_interval;
  const std::lock_guard guard(title_lock);
  running = title != nullptr;
  zt_strncpy(operation_title, title ? title : "", sizeof operation_title);
}

void waitbarUpdate(int worker, int done, int total) { waitbarUpdate2(worker, done, 0, 0, total); }

void waitbarUpdate2(int worker, int done, int mark1, int mark2, int total) {
  poll_abort_key();
  if (worker < 0 || worker >= waitbar_slots) {
    std::fprintf(stderr, "erroneous call to waitbarUpdate() - thread is %d, which is not <%d\n", worker,
                 waitbar_slots);
    return;
  }
  slots[worker].add(done, mark1, mark2, total);
  draw_progress(false);
}

// Asked for each row or so, while the steps that are counted may take a minute.
bool abort_wanted() {
  poll_abort_key();
  if (running) draw_progress(false);
  return operation_aborted();
}

void waitbarAbort() {
  const std::lock_guard guard(title_lock);
  zt_strncpy(operation_title, "ABORTED", sizeof operation_title);
}

void waitbarExit() {
  {
    const std::lock_guard guard(title_lock);
    running = false;
  }
  if (command_lock().held_by_this_thread() && std::exchange(has_drawn, false)) draw_progress(true);
}

bool waitbar_state(waitbar_progress* progress, char* title, int size) {
  {
    const std::lock_guard guard(title_lock);
    if (!running) return false;
    set_shown_title(operation_title, title, size);
  }
  waitbar_progress sum{0, 0, 0, operation_total};
  for (const slot& each : slots) each.add_to(&sum);
  give_total(&sum);
  if (waitbarstatic_nesting > 0) {
    const waitbar_level& level = waitbarstatic[waitbarstatic_nesting - 1];
    const double range = level.end - level.start;
    sum.done = static_cast<int64_t>(level.start * sum.total + range * sum.done);
    sum.mark1 = static_cast<int64_t>(range * sum.mark1);
    sum.mark2 = static_cast<int64_t>(range * sum.mark2);
  }
  *progress = sum;
  return true;
}

void waitbarTextUpdate(const char* tag, const char* title) {
  {
    const std::lock_guard guard(title_lock);
    tagged_bars[tag].title = title;
  }
  draw_tagged(true);
}

void waitbarSetExtended(const char* tag, int done, int mark1, int mark2, int total) {
  {
    const std::lock_guard guard(title_lock);
    tagged_bars[tag].progress = {done, mark1, mark2, total};
  }
  draw_tagged(false);
}

void waitbarExitTagged(const char* tag) {
  {
    const std::lock_guard guard(title_lock);
    tagged_bars.erase(tag);
  }
  draw_tagged(true);
}

bool waitbar_state_tagged(const char* tag, waitbar_progress* progress, char* title, int size) {
  const std::lock_guard guard(title_lock);
  const auto found = tagged_bars.find(tag);
  if (found == tagged_bars.end()) return false;
  set_shown_title(found->second.title.c_str(), title, size);
  *progress = found->second.progress;
  give_total(progress);
  return true;
}

double waitbar_news_due() { return has_news ? std::max(next_drawing - timerSecsSinceStart(), 0.0) : -1; }

void waitbar_draw_news() {
  if (waitbar_news_due() != 0) return;
  has_news = false;
  draw_progress(true);
}
