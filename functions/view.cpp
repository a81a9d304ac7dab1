// $root.func.view: the methods of views; $root.func.oid: new identifiers.

#include "view/view.h"

#include <utility>

#include "core/dicom_uid.h"
#include "core/global_state.h"
#include "core/paths.h"
#include "functions/adapter.h"
#include "gui/input_bindings.h"
#include "volume/linked_list.h"
#include "volume/voxelfield.h"

varentry* functions_view_entry = nullptr;

// The view whose variables a method was called on.
static view* find_view(const func_call& call, const char* method) {
  if (!call.self) {
    debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR, "Calling view.%s() without 'this'.\n", method);
    return nullptr;
  }
  const varentry* const name =
      call.self->has_scope() ? var_var_find_inscope(call.self->as_scope(), "name") : nullptr;
  return name && name->type == VAR_STRING ? view_find_view_by_name(name->as_string()) : nullptr;
}

// Instance n in drawing order; the current one for a negative number.
static const renderer* find_renderer(const view* where, int32_t number) {
  if (number < 0) return where->current_renderer;
  const renderer_node* const node = list_at(where->renderers, number);
  return node ? node->instance : nullptr;
}

static std::optional<std::string> renderer_id(func_call& call, int32_t number) {
  const view* const where = find_view(call, "getrenderer");
  const renderer* const instance = where ? find_renderer(where, number) : nullptr;
  if (!instance) return {};
  char id[32];
  renderer_get_id(instance, id, sizeof id);
  return id;
}

static const char* frame_of_reference(func_call& call, std::optional<int32_t> wanted) {
  const int32_t number = wanted.value_or(-2);
  const view* const where = find_view(call, "getFoR");
  if (!where || number < -2) return nullptr;
  if (number == -2) return view_get_FoR(where);
  const renderer* const instance = find_renderer(where, number);
  const voxelfield* const shown = instance ? renderer_get_defaultfield(instance) : nullptr;
  return shown ? shown->FrameOfReference : nullptr;
}

// Fills $root.global.pointer as if the pointer were over that pixel. 1 when a voxel lies behind it.
static int32_t point_at(func_call& call, int32_t x, int32_t y) {
  view* const where = find_view(call, "pointat");
  if (!where) return 0;
  view* const current = std::exchange(curview, where);
  const bool found = mouse_save_to_globvars(x, y) == 0;
  curview = current;
  return found;
}

static const function_row view_rows[] = {
    {"getrenderer", script_function<renderer_id, "num">},
    {"getFoR", script_function<frame_of_reference, "num">},
    {"pointat", script_function<point_at, "x", "y">},
};

varentry* functions_view_init(var_scope* func) {
  functions_view_entry = var_add_struct(func, "view");
  var_hold(functions_view_entry);  // as do views
  return add_functions(functions_view_entry->as_scope(), view_rows);
}

// The identifier of the running program, which the volumes that it saves carry.
static const char* new_program_id() {
  zt_strncpy(global_state.instance_uid, oid_get_new_study_id(), sizeof global_state.instance_uid);
  return global_state.instance_uid;
}

static const function_row oid_rows[] = {
    {"study", script_function<oid_get_new_study_id>},
    {"series", script_function<oid_get_new_series_id>},
    {"instance", script_function<oid_get_new_instance_id>},
    {"MIREL_Instance", script_function<new_program_id>},
};

varentry* functions_oid_init(var_scope* func) {
  const varentry* const generate = var_add_struct(var_add_struct(func, "oid")->as_scope(), "generate");
  return add_functions(generate->as_scope(), oid_rows);
}
