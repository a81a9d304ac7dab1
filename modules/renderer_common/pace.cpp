#include "modules/renderer_common/pace.h"

#include "core/global_state.h"
#include "core/main_thread.h"
#include "core/timer.h"
#include "core/waitbar.h"
#include "view/view.h"

static constexpr double seconds_between_looks = 0.02;

static std::atomic_ref<int> input_events() { return std::atomic_ref(global_state.input_events); }

frame_pace::frame_pace(const view* where, int quality, bool shows_progress)
    : where_(*where),
      quality_(quality),
      shows_progress_(shows_progress),
      start_(timerSecsSinceStart()),
      next_look_(start_ + seconds_between_looks) {
  if (where->viewflags & VIEW_DYNFASTRENDER) input_events() = 0;
}

frame_pace::~frame_pace() {
  if (progress_shown_) waitbarExit();
}

bool frame_pace::user_waits() const {
  if (!(where_.viewflags & VIEW_DYNFASTRENDER) || quality_ & RENDER_BEST) return false;
  inputCheckEscapesTS();
  return quality_ & RENDER_PREVIEW || input_events() != 0;
}

void frame_pace::done(int worker, int rows) {
  if (progress_shown_) waitbarUpdate(worker, rows, 0);
  const double now = timerSecsSinceStart();
  double due = next_look_;
  if (now < due || !next_look_.compare_exchange_strong(due, now + seconds_between_looks)) return;
  const double seconds = now - start_;
  if (shows_progress_ && seconds > 1 && !progress_shown_) {
    waitbarInit("Rendering", where_.height);
    progress_shown_ = true;
  }
  if (!hurries() && user_waits() && seconds * global_config.fastrender_rate > 1.2) hurries_ = true;
}
