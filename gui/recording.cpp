#include "gui/recording.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "core/dicom_uid.h"
#include "core/global_state.h"
#include "core/log.h"
#include "core/timer.h"
#include "gui/font.h"
#include "gui/save_delivery.h"
#include "gui/window.h"
#include "images/base_colors.h"
#include "view/view.h"
#include "volume/voxelfield.h"

namespace {

// Either a window or a view.
struct recorded {
  window* from;
  view* shown;

  void*& handle() const { return from ? from->save_plugin : shown->save_handle; }
  bool exists() const { return from ? window_exists(from) : view_exists(shown); }
};

// Plug-ins let others work while a picture is delivered, who may stop the recording: it is closed when the
// plug-in is done.
void* writing = nullptr;
bool stopped_while_writing = false;

void stop(const recorded& what) {
  if (!what.from && !what.shown) return;
  void* const handle = std::exchange(what.handle(), nullptr);
  if (!handle) return;
  if (handle == writing) {
    stopped_while_writing = true;
  } else {
    module_save_close(handle, what.from, what.shown, curvoxelfield);
  }
}

void write(const recorded& what, int frames) {
  void* const handle = what.handle();
  for (int i = 0; i < frames; ++i) {
    writing = handle;
    const int error = module_save_write(handle, nullptr, what.from, what.shown, curvoxelfield);
    writing = nullptr;
    if (std::exchange(stopped_while_writing, false)) {
      module_save_close(handle, nullptr, nullptr, curvoxelfield);
      return;
    }
    if (!error) continue;
    debug_printf(LOG_SYS_RENDERER, LOG_SEV_ERROR, "Recording of %s stops: a picture cannot be saved.\n",
                 what.from ? what.from->name : what.shown->name);
    return stop(what);
  }
}

// On the screen only: the picture is saved already.
void draw_mark(const window* which) {
  const font* const face = global_state.text_font ? global_state.text_font : font_getdefault();
  if (!which->visual || !face) return;
  const auto draw = [&](int x, const char* text, ggi_pixel color) {
    font_draw_pixcol(&face->glyphs, &face->glyphs, which->visual, x, 5, text, color);
  };
  draw(5, "o", GP_red);
  draw(15, "REC", GP_white);
  ggiFlushRegion(which->visual, 5, 5, 3 * face->glyphs.width + 10, face->glyphs.height);
}

template <class Record>
std::vector<Record*> all_of(Record* first) {
  std::vector<Record*> all;
  for (; first; first = first->next) all.push_back(first);
  return all;
}

bool anything_recorded() {
  const auto views = all_of(viewroot);
  const auto windows = all_of(windowroot);
  return std::ranges::any_of(views, [](const view* each) { return each->save_handle; }) ||
         std::ranges::any_of(windows, [](const window* each) { return each->save_plugin; });
}

}  // namespace

int recorded_frames(double elapsed, double period, double* owed) {
  constexpr double shortest_period = 0.001;
  if (period <= 0) {
    *owed = 0;
    return 1;
  }
  period = std::max(period, shortest_period);
  *owed += elapsed;
  if (*owed <= 0) return 0;
  const double frames = std::min(std::ceil(*owed / period), 1e9);
  *owed -= frames * period;
  return static_cast<int>(frames);
}

int view_save_all(int frames) {
  if (frames == 0) return 0;
  int count = 0;
  for (view* const each : all_of(viewroot)) {
    if (!view_exists(each)) continue;
    if (!(std::exchange(each->changed, each->changed & ~VIEW_SAVE_DUE) & VIEW_SAVE_DUE)) continue;
    if (!each->save_handle) continue;
    write({nullptr, each}, frames);
    ++count;
  }
  return count;
}

int window_save_all(int frames) {
  if (frames == 0) return 0;
  int count = 0;
  for (window* const each : all_of(windowroot)) {
    if (!window_exists(each)) continue;
    if (!(std::exchange(each->flags, each->flags & ~WINDOW_SAVE_DUE) & WINDOW_SAVE_DUE)) continue;
    if (!each->save_plugin) continue;
    write({each, nullptr}, frames);
    if (window_exists(each)) draw_mark(each);
    ++count;
  }
  return count;
}

int save_all_windows_and_views() {
  static double before = 0, owed = 0;
  static bool recording = false;
  if (writing) return 0;
  // The time before a recording is none of its own.
  const bool goes_on = std::exchange(recording, anything_recorded());
  const double now = timerSecsSinceStart(), period = global_state.realtimerecord;
  debug_printf(LOG_SYS_RENDERER, LOG_SEV_TRACE, "save views\n");
  if (!goes_on) owed = 0;
  const int frames = recorded_frames(goes_on ? now - before : period, period, &owed);
  const int views = view_save_all(frames);
  window_save_all(frames);
  if (views > 0) ++global_state.framenum;
  before = now;
  return 0;
}

int window_settovars(const window* from) {
  view_settovars_framenumber();
  if (!from) return 1;
  if (!curvoxelfield) return 0;
  const ef_vector everywhere = ef_vector_all(-1);
  const auto set = [&](const char* key, const char* text) {
    volume_metadata_set_var(curvoxelfield->metadata, key, text, &everywhere);
  };
  for (const char* key : {"View/Position", "View/Direction", "View/Downvector", "View/Rightvector"}) {
    set(key, "0.000000 0.000000 0.000000");
  }
  set("View/Zoom", "1.0");
  set("View/InstanceOID", oid_get_new_instance_id());
  set("View/Name", from->name);
  return 0;
}

void window_stop_recording(window* which) { stop({which, nullptr}); }
void view_stop_recording(view* where) { stop({nullptr, where}); }
