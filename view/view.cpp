// The life of views: made beside the current one, reset, and taken down with all that hangs on them.
#include "view/view.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <new>
#include <utility>

#include "core/dicom_uid.h"
#include "core/global_state.h"
#include "core/paths.h"
#include "language/bindings.h"
#include "language/command.h"
#include "language/sync.h"
#include "objects/mesh.h"
#include "view/position_file.h"
#include "view/view_settings.h"
#include "volume/linked_list.h"

view* viewroot = nullptr;
renderer* currenderer = nullptr;
windows_of_views view_windows;

static void mark_all_tiles(view* where) { std::fill(std::begin(where->tiles), std::end(where->tiles), ~0u); }

static void view_list_changed() {
  ++global_state.view_list_changes;
  sync_send_field(&global_state, &global_state.view_list_changes);
}

// ---- Resetting ----

void view_reset_initial(view* where) {
  view_settings.reset(where, SETTING_INITIAL);
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    renderer_reset_initial(node->instance);
  }
}

void view_reset(view* where) {
  view_settings.reset(where, SETTING_RESET);
  view_camera_reset(where);
  where->turn_point = where->camera.pos;
  for (const renderer_node* node = where->renderers; node; node = node->next) renderer_reset(node->instance);
  zt_strncpy(where->InstanceOID, oid_get_new_instance_id(), sizeof where->InstanceOID);
  where->changed = VIEW_RERENDER;
}

int view_clone_initial(view* target, const view* source) {
  view_settings.copy(target, source, SETTING_COPIED);
  mark_all_tiles(target);
  crcf_zero(extrafield_get_byname(&target->fields, color_checksums));
  return 0;
}

void view_check_settings(view* where) {
  constexpr int most_pixels = 64'000'000;  // each takes some hundred bytes
  view_settings.restrain(where);
  where->height = std::min(where->height, most_pixels / where->width);
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    renderer_settings.restrain(node->instance);
  }
}

// ---- Making ----

static bool add_buffers(view* where) {
  if (!eye_buffers_fit(&where->fields, 1, 1)) return false;
  extrafield* const checksums = crcf_alloc(1, 1);
  if (!checksums) return false;
  extrafield_add(&where->fields, checksums);
  return true;
}

static bool add_first_renderer(view* where) {
  renderer* const instance = renderer_create(where->name);
  if (!instance) return false;
  if (rendererlist_add(&where->renderers, instance) != 0) {
    renderer_destroy(instance);
    return false;
  }
  where->current_renderer = instance;
  return true;
}

// All that a view owns besides its place in the lists.
static void free_view(view* where) {
  posfile_stop(where);
  renderer_destroy_all(&where->renderers);
  for (char* line : where->datalines) free(line);
  extradata_destroy_all(&where->attachments);
  extrafield_del_all(&where->fields);
  aliaslist_del_all(&where->aliases);
  bindings_unregister_all(&where->bindings);
  delete where;
}

int view_create_view(const char* name, int with_window) {
  if (!name || !*name || view_find_view_by_name(name)) return -1;
  view* const made = new (std::nothrow) view;
  if (!made) return -1;
  zt_strncpy(made->name, name, sizeof made->name);
  if (!add_buffers(made) || !add_first_renderer(made)) {
    free_view(made);
    return -1;
  }
  view_reset_initial(made);
  view_reset(made);
  if (curview) {
    if (curview->current_renderer) renderer_clone_initial(made->current_renderer, curview->current_renderer);
    view_clone_initial(made, curview);
    curview->changed |= VIEW_RERENDER;
  }
  mark_all_tiles(made);
  list_push(&viewroot, made);
  view_create_vars(made);
  view_list_changed();
  if (!with_window) return 0;
  made->window = view_windows.allocate(made->name);
  if (made->window && view_create_visual(made) == 0) return 0;
  if (made->window) view_windows.free(made->window);
  made->window = nullptr;
  view_destroy_view(made, 0);
  return -1;
}

int view_create_visual(view* where) { return view_windows.create_visual(where->window); }

int view_destroy_visual(view* where) { return view_windows.destroy(std::exchange(where->window, nullptr)); }

// ---- Taking down ----

// The newest view takes over from one that went.
static void choose_current() {
  if (!view_exists(curview)) curview = viewroot;
  view_set_current(curview);
  currenderer = curview ? curview->current_renderer : nullptr;
  sync_send_indirect(reinterpret_cast<void**>(&curview));
  sync_send_indirect(reinterpret_cast<void**>(&currenderer));
}

int view_destroy_view(view* where, int with_window) {
  if (view_exists(where)) view_windows.stop_recording(where);
  if (!list_unlink(&viewroot, where)) {
    fputs("Trying to destroy unknown view\n", stderr);
    return 0;
  }
  choose_current();  // first, so that what follows the current view moves on
  sync_remove_base(where, sizeof *where);
  view_mark_all_for_disp_with(VIEW_MERGE);
  view_remove_vars(where);
  if (MirelMesh* const outline = mesh_get_byidtype(where->name, "MRView")) mesh_del(outline);
  if (with_window) view_destroy_visual(where);
  free_view(where);
  view_list_changed();
  return 0;
}

void view_destroy_all_views() {
  while (viewroot) view_destroy_view(viewroot, 0);
}
