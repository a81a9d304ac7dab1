// Top-level windows. Each has a visual, which may be on a screen or only in memory, and bindings of its own.
//
// The list holds those that are open, the newest first; the current one receives what the user types. Windows
// come and go under the command lock. Handlers may end any window: after running one, ask whether the window
// still exists.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/registry.h"
#include "platform/ggi.h"

constexpr int window_unplaced = -999999;

enum window_flags : uint32_t {
  WINDOW_MODAL = 0x1,       // input to other windows is ignored
  WINDOW_CLOSES = 0x2,      // at the end of the frame
  WINDOW_SAVE_DUE = 0x100,  // it shows a new picture of a view
};

class ggi_widget;
class widget_anchor;
struct widget_area;

struct window {
  window* next = nullptr;
  char name[32] = "";  // and its title
  ggi_visual* visual = nullptr;
  int32_t x = window_unplaced, y = window_unplaced;  // asked for, without the configured offset
  int32_t width = 0, height = 0;
  int32_t pending_width = -1, pending_height = -1;  // asked for by the user, until handlers were told
  uint32_t version = 0;                             // stamp of the last change of the picture
  uint32_t flags = 0;
  widget_anchor* root = nullptr;  // of its widgets; made on first need
  uint32_t orient = 0;            // beside which other window it is placed, and how: window_placement.h
  window* orient_ref = nullptr;
  void* save_plugin = nullptr;  // handle of its recording
  binding_lists bindings;
};

ZT_API window* windowroot;
ZT_API window* curwindow;

ZT_API window* window_allocate(const char* name);
ZT_API int window_create_visual(window* which);  // lists the window; negative when it cannot be opened
ZT_API void window_free(window* which);          // for a window that was never opened
ZT_API int window_destroy(window* which);        // 1 for null
ZT_API int window_destroy_all();
ZT_API int window_all_checkclose();  // how many were to close

ZT_API void window_rename(window* which, const char* name);
ZT_API void window_set_title(window* which);
ZT_API void window_move(window* which, int x, int y);
ZT_API int window_resize(window* which, int width, int height);  // negative for a size that is not possible
ZT_API void window_raise(window* which);
ZT_API void window_lower(window* which);
ZT_API void window_iconify(window* which);
ZT_API void window_deiconify(window* which);
ZT_API void window_maximize(window* which);
ZT_API void window_getsize(const window* which, int* width, int* height);

ZT_API int window_exists(const window* which);
ZT_API window* window_find_by_name(const char* name);
ZT_API window* window_find_by_number(int n);
ZT_API window* window_find_by_vis(const ggi_visual* visual);
ZT_API window* window_find_by_origin(uint32_t origin);  // of an input event
ZT_API uint32_t window_get_origin(const window* which);
ZT_API window* window_get_current();
ZT_API window* window_set_current(window* which);
ZT_API window* window_get_modal();

// Makes the root if there is none yet: 0 when there was, 1 when it is new, -1 without a visual.
ZT_API int window_alloc_visualanchor_if_needed(window* which);
ZT_API ggi_widget* window_find_widget_by_name(const window* which, const char* name);
// Sets the level, 0 to 100, of all meters of that name. How many there are.
ZT_API int window_update_vumeters(const char* name, int level);

// The part of the frame that belongs to the windows: their handlers and, in between, the widgets that
// changed. In how many windows something was painted.
ZT_API int window_all_redraw_widgets();
// Paints the progress bars while a command runs, in whatever thread holds the command lock.
void window_draw_progress();
ZT_API int window_redraw_wanted();  // nonzero when widgets wait for a frame

// What others want to know; each is set by one of them.
struct window_watchers {
  // Before each frame draws them, and when one has opened, ended or become the current one.
  void (*changed)() = nullptr;
  void (*resized)(const window* which) = nullptr;
  void (*painted)(const window* which, const widget_area& part, bool of_view) = nullptr;
  void (*widget_painted)(const ggi_widget* widget) = nullptr;  // one with a name
};
extern window_watchers window_watcher;
// Tells the Resize handlers which sizes the user asked for; they decide. How many there were.
ZT_API int window_resize_all();
