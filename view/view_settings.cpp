// What scripts see of a view, and what its resets and copies are made of.
#include "view/view_settings.h"

#include <cstdio>
#include <cstring>

#include "language/functions.h"
#include "language/sync.h"
#include "view/view.h"

static constexpr int32_t largest_size = ggi_largest_size;

static const view fresh;

static const setting rows[] = {
    {"cam.pos", fresh.camera.pos, SETTING_COPIED | SETTING_DRAWN},
    {"cam.dir", fresh.camera.dir, SETTING_COPIED | SETTING_DRAWN},
    {"cam.right", fresh.camera.right, SETTING_COPIED | SETTING_DRAWN},
    {"cam.down", fresh.camera.down, SETTING_COPIED | SETTING_DRAWN},
    {"bus.send", fresh.bus_send, SETTING_INITIAL | SETTING_COPIED | SETTING_SENT},
    {"bus.receive", fresh.bus_receive, SETTING_INITIAL | SETTING_COPIED | SETTING_SENT},
    {"vpos", fresh.vpos, SETTING_INITIAL},
    {"vdir", fresh.vdir, SETTING_INITIAL},
    {"vright", fresh.vright, SETTING_INITIAL},
    {"vdown", fresh.vdown, SETTING_INITIAL},
    {"vwinorigin", fresh.vwinorigin, SETTING_INITIAL | SETTING_DRAWN},
    {"zoom", fresh.zoom, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN | SETTING_DIVISOR},
    {"aspect", fresh.aspect, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN | SETTING_DIVISOR},
    {"camgeometry", fresh.camgeometry, SETTING_INITIAL | SETTING_COPIED | SETTING_DRAWN, 0, 4},
    {"colorize", fresh.colorize, SETTING_RESET | SETTING_COPIED | SETTING_SENT, 0, 255},
    {fresh.background, SETTING_RESET | SETTING_COPIED},
    {"bgdepth", fresh.bgdepth, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN},
    {"stereo.mode", fresh.stereo_mode, SETTING_RESET | SETTING_DRAWN, 0, 8},
    {"stereo.base", fresh.stereo_base, SETTING_RESET | SETTING_DRAWN},
    {"stereo.deg", fresh.stereo_deg, SETTING_RESET | SETTING_DRAWN},
    {"stereo.comp", fresh.stereo_comp, SETTING_RESET | SETTING_DRAWN},
    {"turn.mode", fresh.turn_mode, SETTING_RESET | SETTING_COPIED | SETTING_SENT},
    {"turn.point", fresh.turn_point, SETTING_COPIED | SETTING_SENT},
    {"viewflags", fresh.viewflags, SETTING_RESET | SETTING_DRAWN},
    {"postflags", fresh.postflags, SETTING_RESET | SETTING_DRAWN},
    {"scalemeup", fresh.scalemeup, SETTING_RESET | SETTING_DRAWN, 1, largest_size},
    {"playdir", fresh.playdir, SETTING_INITIAL | SETTING_SENT},
    {"playpos", fresh.playpos, SETTING_INITIAL | SETTING_SENT, 0, 1 << 30},  // it counts on
    {"autonavigate", fresh.autonavigate, SETTING_RESET | SETTING_SENT},
    {"changed", fresh.changed, SETTING_SENT},
    {"drawwhenflags", fresh.drawwhenflags, SETTING_SENT},
    {"caption", fresh.caption, SETTING_RESET},
    {"markervf", fresh.markervf, SETTING_RESET | SETTING_DRAWN},
    {"viewmove", fresh.viewmove, SETTING_INITIAL | SETTING_DRAWN},
    {"viewturn", fresh.viewturn, SETTING_INITIAL | SETTING_DRAWN},
    {"forcevec.0", fresh.forcevec[0], SETTING_INITIAL},
    {"forcevec.1", fresh.forcevec[1], SETTING_INITIAL},
    {"forcevec.2", fresh.forcevec[2], SETTING_INITIAL},
    {"forcevec.3", fresh.forcevec[3], SETTING_INITIAL},
    {"fvmode", fresh.fvmode, SETTING_INITIAL | SETTING_DRAWN},
    {fresh.gvvecs, SETTING_INITIAL},
    {"frametime", fresh.frametime, SETTING_RESET | SETTING_SENT},
    {"lastframetime", fresh.lastframetime, SETTING_RESET | SETTING_SENT},
    {"autopilot_pathlength", fresh.autopilot_pathlength, SETTING_RESET | SETTING_SENT},
    {"fastrender.x", fresh.fastrender_x, SETTING_INITIAL, 0, largest_size},
    {"fastrender.y", fresh.fastrender_y, SETTING_INITIAL, 0, largest_size},
    {"size.x", fresh.width, SETTING_RESET | SETTING_SIZES, 1, largest_size},
    {"size.y", fresh.height, SETTING_RESET | SETTING_SIZES, 1, largest_size},
    {"pos.x", fresh.x, SETTING_INITIAL},
    {"pos.y", fresh.y, SETTING_INITIAL},
    {"step.linear", fresh.step_linear, SETTING_RESET | SETTING_COPIED},
    {"step.angular", fresh.step_angular, SETTING_RESET | SETTING_COPIED},
    {"step.flags", fresh.step_flags, SETTING_RESET | SETTING_COPIED},
    {"mosaic.x", fresh.mosaic_x, SETTING_RESET | SETTING_DRAWN, 1, largest_size},
    {"mosaic.y", fresh.mosaic_y, SETTING_RESET | SETTING_DRAWN, 1, largest_size},
    {"mosaic.dx", fresh.mosaic_dx, SETTING_RESET | SETTING_DRAWN, -largest_size, largest_size},
    {"mosaic.dy", fresh.mosaic_dy, SETTING_RESET | SETTING_DRAWN, -largest_size, largest_size},
    {"mosaic.delta", fresh.mosaic_delta, SETTING_RESET | SETTING_DRAWN},
    {"InstanceOID", fresh.InstanceOID, 0},
    {"FrameOfReference", fresh.FrameOfReference, SETTING_RESET},
};

static void mark_for_drawing(view* where) { where->changed |= VIEW_RERENDER; }
static void mark_for_resizing(view* where) { where->changed |= VIEW_RERENDER | VIEW_WINDOW_RESIZED; }

const settings_table view_settings(&fresh, rows, setting_written<view>,
                                   setting_written<view, mark_for_drawing>,
                                   setting_written<view, mark_for_resizing>);

// ---- The name ----

// Everybody finds views by their names.
static int check_name(varentry*, const void* incoming) {
  const char* const name = static_cast<const char*>(incoming);
  return name && *name && strlen(name) < sizeof view::name && !view_find_view_by_name(name) ? 0 : 1;
}

static var_scope* view_array() {
  const varentry* const array = rootscope ? var_var_find_inscope(rootscope, "view") : nullptr;
  if (array && array->type == VAR_ARRAY) return array->as_scope();
  fputs("Yikes - no 'view'-array in rootscope.\n", stderr);
  return nullptr;
}

static varentry* structure_with(const var_scope* array, const var_scope* members) {
  for (int i = 0; i < array->count; ++i) {
    varentry* const entry = array->entries[i];
    if (entry->type == VAR_STRUCT && entry->as_scope() == members) return entry;
  }
  return nullptr;
}

// The structure goes by the view's name.
static void name_written(varentry* entry) {
  const var_scope* const array = view_array();
  varentry* const structure = array ? structure_with(array, entry->scope) : nullptr;
  if (structure) var_rename(structure, entry->as_string());
}

// ---- The structure ----

bool view_create_vars(view* where) {
  var_scope* const array = view_array();
  varentry* const structure = array ? var_add_struct(array, where->name) : nullptr;
  if (!structure) return false;
  if (functions_view_entry) var_set_methods(structure, functions_view_entry->as_scope());
  where->vars = structure->as_scope();
  var_field("name", where->name, {.check = check_name, .notify = name_written}).publish(where->vars);
  view_settings.publish(where->vars, where);
  return true;
}

void view_remove_vars(view* where) {
  var_scope* const array = view_array();
  varentry* const structure = array ? structure_with(array, where->vars) : nullptr;
  if (structure && strcmp(structure->name, where->name) == 0) {
    var_var_destroy_inscope(array, structure);
  } else if (array) {
    fprintf(stderr, "Yikes - no [%s]-element in viewscope.\n", where->name);
  }
  where->vars = nullptr;
}
