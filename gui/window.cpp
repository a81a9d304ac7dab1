#include "gui/window.h"

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "core/global_state.h"
#include "core/paths.h"
#include "gui/input_events.h"
#include "gui/recording.h"
#include "gui/widgets/anchor.h"
#include "gui/widgets/control.h"
#include "gui/widgets/view_widgets.h"
#include "language/bindings.h"
#include "language/command.h"
#include "language/input_vars.h"
#include "language/sync.h"
#include "platform/ggiwmh.h"
#include "platform/gii.h"
#include "view/view.h"
#include "volume/extrafield.h"

window* windowroot = nullptr;
window* curwindow = nullptr;
window_watchers window_watcher;

namespace {

constexpr int first_size = 16;  // until somebody wants another

template <class Condition>
window* find(Condition&& wanted) {
  window* found = windowroot;
  while (found && !wanted(found)) found = found->next;
  return found;
}

// Handlers may end windows, and open others, which wait for the next time.
template <class Action>
void for_all(Action&& action) {
  std::vector<window*> all;
  for (window* each = windowroot; each; each = each->next) all.push_back(each);
  for (window* each : all)
    if (window_exists(each)) action(each);
}

// Each list gets its own text: handlers may write into it.
void run_handlers(resourcelist* list, uint32_t event, std::string text) {
  command_do_action_on_event(list, event, text.data(), nullptr);
}

void announce_windows() {
  if (window_watcher.changed) window_watcher.changed();
}

void window_list_changed() {
  count_list_change(&list_counters::windows);
  announce_windows();
}

void place(const window* which) {
  ggiWmhMove(which->visual, which->x + global_config.window_offset_x,
             which->y + global_config.window_offset_y);
}

// Children before their parents, as the notices for browsers have them.
void report_painted(const ggi_widget* tree, uint32_t stamp) {
  if (tree->stamp() != stamp) return;
  for (const ggi_widget* each : tree->children()) report_painted(each, stamp);
  if (!tree->name.empty()) window_watcher.widget_painted(tree);
}

bool redraw(window* which) {
  if (!which->root || !which->root->wants_pass()) return false;
  const std::vector<painted_part> parts = which->root->redraw();
  if (parts.empty()) return false;
  which->version = which->root->stamp();
  for (const painted_part& each : parts) {
    if (each.of_view) which->flags |= WINDOW_SAVE_DUE;
    if (window_watcher.painted) window_watcher.painted(which, each.area, each.of_view);
  }
  if (window_watcher.widget_painted) report_painted(which->root, which->version);
  return true;
}

}  // namespace

window* window_allocate(const char* name) {
  auto* const created = new window;
  zt_strncpy(created->name, name, sizeof created->name);
  created->version = eversion_current++;
  return created;
}

int window_create_visual(window* which) {
  which->visual = ggiOpen(input_stem(), nullptr);
  if (!which->visual) {
    fputs("ggiOpen returned errorcode.\n", stderr);
    return -1;
  }
  ggiSetMode(which->visual, first_size, first_size);
  which->width = which->height = first_size;
  window_set_title(which);
  which->next = windowroot;
  windowroot = which;
  window_list_changed();
  return 0;
}

void window_free(window* which) {
  if (!which) return;
  bindings_unregister_all(&which->bindings);
  delete which;
}

int window_destroy(window* which) {
  if (!which) return 1;
  window_stop_recording(which);
  ggiWidgetDestroy(which->root);  // while there is something to paint on
  if (which->visual) ggiClose(which->visual);
  window** link = &windowroot;
  while (*link && *link != which) link = &(*link)->next;
  if (*link) *link = which->next;
  if (curwindow == which) curwindow = windowroot;
  if (input_mousestate.within == which) input_mousestate.within = nullptr;
  for (window* each = windowroot; each; each = each->next) {
    if (each->orient_ref == which) each->orient_ref = nullptr;
  }
  for (view* each = viewroot; each; each = each->next) {
    if (each->window == which) each->window = nullptr;
  }
  window_free(which);
  window_list_changed();
  return 0;
}

[[gnu::constructor]] static void show_views() {
  view_windows = {window_allocate, window_create_visual, window_free, window_destroy, view_stop_recording};
}

int window_destroy_all() {
  while (windowroot) window_destroy(windowroot);
  return 0;
}

int window_all_checkclose() {
  int closed = 0;
  while (window* const closing = find([](const window* each) { return each->flags & WINDOW_CLOSES; })) {
    window_destroy(closing);
    ++closed;
  }
  return closed;
}

void window_rename(window* which, const char* name) {
  zt_strncpy(which->name, name, sizeof which->name);
  window_set_title(which);
  window_list_changed();
}

void window_set_title(window* which) {
  if (which->visual) ggiWmhSetTitle(which->visual, which->name);
}

void window_move(window* which, int x, int y) {
  which->x = x;
  which->y = y;
  place(which);
}

int window_resize(window* which, int width, int height) {
  const int error = ggiSetMode(which->visual, width, height);
  if (error) return error;
  which->width = width;
  which->height = height;
  which->version = eversion_current++;
  if (which->root) which->root->resize(width, height);
  if (window_watcher.resized) window_watcher.resized(which);  // it stays where the user put it
  return 0;
}

void window_raise(window* which) { ggiWmhZOrder(which->visual, GGI_WMH_TOP); }

void window_lower(window* which) { ggiWmhZOrder(which->visual, GGI_WMH_BOTTOM); }

void window_iconify(window* which) { ggiWmhIconify(which->visual, 1); }

void window_deiconify(window* which) { ggiWmhIconify(which->visual, 0); }

void window_maximize(window* which) { ggiWmhMaximize(which->visual); }

void window_getsize(const window* which, int* width, int* height) {
  *width = which->width;
  *height = which->height;
}

int window_exists(const window* which) {
  return find([=](const window* each) { return each == which; }) != nullptr;
}

window* window_find_by_name(const char* name) {
  return find([=](const window* each) { return strcmp(each->name, name) == 0; });
}

window* window_find_by_number(int n) {
  if (n < 0) return nullptr;
  return find([=](const window*) mutable { return n-- == 0; });
}

window* window_find_by_vis(const ggi_visual* visual) {
  return find([=](const window* each) { return each->visual == visual; });
}

window* window_find_by_origin(uint32_t origin) {
  return find([=](const window* each) { return window_get_origin(each) == origin; });
}

uint32_t window_get_origin(const window* which) { return giiGetOrigin(ggiGetInput(which->visual)); }

window* window_get_current() { return curwindow; }

window* window_set_current(window* which) {
  curwindow = which;
  announce_windows();
  return which;
}

window* window_get_modal() {
  return find([](const window* each) { return each->flags & WINDOW_MODAL; });
}

int window_alloc_visualanchor_if_needed(window* which) {
  if (which->root) return 0;
  if (!which->visual) return -1;
  which->root = new widget_anchor(which->visual);
  return 1;
}

ggi_widget* window_find_widget_by_name(const window* which, const char* name) {
  return ggiWidgetFindByName(which->root, name);
}

int window_update_vumeters(const char* name, int level) {
  control_meter meter = {name, level};
  int count = 0;
  for (window* each = windowroot; each; each = each->next) {
    count += ggiWidgetSendControl(each->root, CONTROL_TREE, "X-VUMeterUpdate", &meter);
  }
  return count;
}

int window_all_redraw_widgets() {
  announce_windows();
  view_widgets_take_pictures();
  int count = 0;
  for_all([&](window* each) {
    run_handlers(&each->bindings.event, EVENT_PRERENDER, each->name);
    if (!window_exists(each)) return;
    count += redraw(each);
    run_handlers(&each->bindings.event, EVENT_POSTRENDER, each->name);
  });
  return count;
}

static void paint_progress(window* which, ggi_widget* tree) {
  if (tree->shows_progress() && which->root->paint_at_once(tree)) {
    which->version = which->root->stamp();
    if (window_watcher.painted) window_watcher.painted(which, tree->area(), false);
  }
  for (ggi_widget* each : tree->children()) paint_progress(which, each);
}

void window_draw_progress() {
  for (window* each = windowroot; each; each = each->next) {
    if (each->root) paint_progress(each, each->root);
  }
}

int window_redraw_wanted() {
  return find([](const window* each) { return each->root && each->root->wants_pass(); }) != nullptr;
}

int window_resize_all() {
  int count = 0;
  for_all([&](window* each) {
    if (each->pending_width < 0) return;
    ++count;
    const std::string size = std::to_string(each->pending_width) + " " + std::to_string(each->pending_height);
    each->pending_width = each->pending_height = -1;
    evdata_set("WINDOW", each->name, "RESIZE", size.c_str());
    const std::string description = std::string("WINDOW ") + each->name + " " + size;
    run_handlers(&each->bindings.event, EVENT_RESIZE, description);
    run_handlers(&global_state.event, EVENT_RESIZE, description);
  });
  return count;
}
