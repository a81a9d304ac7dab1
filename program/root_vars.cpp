#include "program/root_vars.h"

#include <unistd.h>

#include <cstring>
#include <memory>
#include <string>

#include "core/global_state.h"
#include "core/identifiers.h"
#include "core/parallel.h"
#include "core/paths.h"
#include "gui/save_delivery.h"
#include "language/command.h"
#include "language/command_line.h"
#include "language/functions.h"
#include "language/input_vars.h"
#include "language/session.h"
#include "language/var_fields.h"
#include "language/vars.h"
#include "net/server.h"
#include "view/clut.h"
#include "view/render.h"
#include "view/view.h"

static std::unique_ptr<cmd_context> render_context;

// ---- What the tables publish ----

static void publish_state(var_scope* global) {
  state& s = global_state;
  const var_field fields[] = {
      {"quit", s.quit},
      {"framenum", s.framenum, {.check = var_readonly}},
      {"escape", s.escape},
      {"realtimerecord", s.realtimerecord},
      {"recordmode", s.recordmode},
      {"frametime", s.frametime},
      {"lastframetime", s.lastframetime},
      {"personality", s.personality},
      {"version", s.version},
      {"build", s.build},
      {"target", s.target},
      {"user", s.user},
      {"activeuser", *activeuser},
      {"tcp.hostname", s.hostname},
      {"tcp.domainname", s.domainname},
      {"tcp.httpport", command_server.port, {.check = var_readonly}},
      {"udp.listenport", s.bus_port, {.check = var_readonly}},
      {"marigold.maxrate", s.remote_view.maxrate},
      {"marigold.defaultrate", s.remote_view.defaultrate},
      {"marigold.idletimeout", s.remote_view.idletimeout},
      {"marigold.retransmit", s.remote_view.retransmit},
  };
  publish_fields(global, fields);
}

static void publish_pointer(var_scope* global) {
  pointer_vars& p = global_pointer;
  const var_field fields[] = {
      {"input.timeout", global_state.input_timeout},
      {"input.events_queued", global_state.events_queued, {.check = var_readonly}},
      {"input.mouse.winpos.x", input_mousestate.absolute.x},
      {"input.mouse.winpos.y", input_mousestate.absolute.y},
      {"pointer.voxel.x", p.voxel.x},
      {"pointer.voxel.y", p.voxel.y},
      {"pointer.voxel.z", p.voxel.z},
      {"pointer.voxel.name", p.voxel.name},
      {"pointer.voxel.norm", p.voxel.norm},
      {"pointer.voxel.class", p.voxel.class_value},
      {"pointer.voxel.depth", p.voxel.depth},
      {"pointer.basecoord", p.basecoord},
      {"pointer.midcoord", p.midcoord},
      {"pointer.coord", p.coord},
      {"pointer.glob01", p.glob01},
      {"pointer.pixel.x", p.pixel.x},
      {"pointer.pixel.y", p.pixel.y},
      {"pointer.pixel.depth", p.pixel.depth},
      {"pointer.pixel.color.r", p.pixel.r},
      {"pointer.pixel.color.g", p.pixel.g},
      {"pointer.pixel.color.b", p.pixel.b},
      {"pointer.mouse.met", p.met},
      {"pointer.mouse.buttonnum", p.buttonnum},
      {"pointer.mouse.buttonstate", p.buttonstate},
      {"pointer.mouse.modstate", p.modstate},
      {"pointer.mouse.view.x", p.pixel.x},
      {"pointer.mouse.view.y", p.pixel.y},
      {"pointer.mouse.win.x", p.window.x},
      {"pointer.mouse.win.y", p.window.y},
      {"pointer.mouse.abs.x", p.absolute.x},
      {"pointer.mouse.abs.y", p.absolute.y},
      {"pointer.mouse.rel.x", p.relative.x},
      {"pointer.mouse.rel.y", p.relative.y},
      {"pointer.mouse.wheel.x", p.wheel.x},
      {"pointer.mouse.wheel.y", p.wheel.y},
  };
  publish_fields(global, fields);
}

static void publish_events(var_scope* global) {
  event_vars& e = global_event;
  const var_field fields[] = {
      {"event.type", e.type},
      {"event.modifiers", e.modifiers},
      {"event.widget.cbtype", e.cbtype},
      {"event.device.name", e.device.name},
      {"event.device.vendor_id", e.device.vendor_id},
      {"event.device.product_id", e.device.product_id},
      {"event.device.num_registers", e.device.num_registers},
      {"event.device.num_valuators", e.device.num_valuators},
      {"event.device.num_buttons", e.device.num_buttons},
      {"event.key.sym", e.key.sym},
      {"event.key.label", e.key.label},
      {"event.key.button", e.key.button},
      {"event.key.modifiers", e.key.modifiers},
      {"event.pmove.x", e.pmove.x},
      {"event.pmove.y", e.pmove.y},
      {"event.pmove.z", e.pmove.z},
      {"event.pmove.wheel", e.pmove.wheel},
      {"event.pbutton.button", e.pbutton},
      {"event.valuator.number", e.valuator.number},
      {"event.valuator.value", e.valuator.value},
      {"event.valuator.SI_value", e.valuator.SI_value},
      {"event.valuator.name", e.valuator.name},
      {"event.valuator.shortname", e.valuator.shortname},
      {"event.valuator.phystype", e.valuator.phystype},
      {"event.valuator.range.min", e.valuator.min},
      {"event.valuator.range.max", e.valuator.max},
      {"event.valuator.range.center", e.valuator.center},
      {"event.timer.id", e.timer.id},
      {"event.timer.actnum", e.timer.actnum},
      {"event.timer.sincelast", e.timer.sincelast},
      {"event.timer.interval", e.timer.interval},
      {"event.drag.type", e.drag.type},
      {"event.drag.oid", e.drag.oid},
      {"event.drag.name", e.drag.name},
      {"event.drag.content", e.drag.content},
      {"evdata.scope", global_evdata.scope},
      {"evdata.name", global_evdata.name},
      {"evdata.type", global_evdata.type},
      {"evdata.parameters", global_evdata.parameters},
  };
  publish_fields(global, fields);
}

static void publish_config(var_scope* scope) {
  config& c = global_config;
  const var_field fields[] = {
      {"input.mouse.doubleclick.time", c.doubleclick_ms},
      {"input.mouse.doubleclick.pixel", c.doubleclick_pixels},
      {"output.options", c.output_options},
      {"output.gamma",
       c.gamma,
       {.notify = [](varentry*) { clut_gamma_reset(global_config.gamma); }, .minimum = 0.1, .maximum = 10}},
      {"output.window.border.x", c.window_border_x},
      {"output.window.border.y", c.window_border_y},
      {"output.window.offset.x", c.window_offset_x},
      {"output.window.offset.y", c.window_offset_y},
      {"computation.threads", c.threads, {.minimum = 0, .maximum = max_workers}},
      {"computation.dynFastrenderRate", c.fastrender_rate},
      {"memory.imgCacheMB", c.image_cache_mb},
  };
  publish_fields(scope, fields);
}

// ---- The tree ----

static void publish_directories(var_scope* global) {
  var_scope* dir = var_add_struct(global, "dir")->as_scope();
  var_add_string(dir, "macros", find_installed_file("macros").c_str());
  var_scope* subdir = var_add_struct(global, "subdir")->as_scope();
  for (const char* name : {"scripts", "macros", "wizards", "man", "config", "clut"}) {
    var_add_string(subdir, name, (std::string(name) + "/").c_str());
  }
}

static void publish_log_masks(var_scope* global) {
  var_scope* debug = var_add_array(global, "debug")->as_scope();
  for (int i = 0; i < log_subsystem_count; ++i) {
    var_var_add_toscope_byref(debug, var_number_name(i), VAR_INT, &MRDebugConfig.file_masks[i]);
  }
}

static void find_host_names() {
  char name[256] = "";
  if (gethostname(name, sizeof name - 1) == 0) {
    zt_strncpy(global_state.hostname, name, sizeof global_state.hostname);
  }
  if (getdomainname(name, sizeof name - 1) == 0 && name[0] != '(') {
    zt_strncpy(global_state.domainname, name, sizeof global_state.domainname);
  }
}

static varentry* add_link(var_scope* scope, const char* name) {
  return var_var_add_toscope_byref(scope, name, VAR_LINK, nullptr);
}

static void add_object_array(const char* name, std::initializer_list<const char*> links) {
  var_scope* members = var_add_array(rootscope, name)->as_scope();
  for (const char* link : links) add_link(members, link);
}

static varentry* create_render_context() {
  render_context = std::make_unique<cmd_context>();
  if (cmdContextInit(render_context.get(), nullptr) != 0) {
    render_context.reset();
    return nullptr;
  }
  add_link(render_context->scope, "vol");
  add_link(render_context->scope, "view");
  return add_link(render_context->scope, "renderer");
}

varentry* view_vars_init() {
  rootscope = var_scope_create();
  for (const char* name : {"parent", "root"}) {
    var_var_add_toscope_byref(rootscope, name, VAR_SCOPEPTR, rootscope);
  }
  var_var_add_toscope_byref(rootscope, "context", VAR_SCOPEPTR, nullptr);
  global_functions_init();

  find_host_names();
  var_scope* global = var_add_struct(rootscope, "global")->as_scope();
  publish_state(global);
  publish_directories(global);
  publish_log_masks(global);
  publish_pointer(global);
  publish_events(global);
  publish_config(var_add_struct(rootscope, "config")->as_scope());

  var_scope* module = var_add_struct(rootscope, "module")->as_scope();
  var_add_struct(module, "internal");
  module_save_vars_init(var_add_struct(module, "save")->as_scope());
  add_object_array("vol", {"current", ".", "context"});
  add_object_array("renderer", {"context"});
  add_object_array("view", {"current", ".", "context"});
  return create_render_context();
}

void view_vars_exit() {
  var_scope_destroy(rootscope);
  rootscope = nullptr;
  for (varentry** entry : {&functions_array_entry, &functions_view_entry}) {
    if (*entry) var_release(*entry);
    *entry = nullptr;
  }
  if (render_context) cmdContextExit(render_context.get());
  render_context.reset();
  activeuser_set(nullptr);
}

// ---- The render context ----

static varentry* root_member(const char* array, const char* name) {
  const varentry* holder = var_var_find_inscope(rootscope, array);
  return holder && holder->has_scope() ? var_var_find_link_inscope(holder->as_scope(), name) : nullptr;
}

static void point_render_link(const char* name, varentry* target) {
  varentry* link = var_var_find_link_inscope(render_context->scope, name);
  if (link && link->type == VAR_LINK) var_set_pointer(link, target);
}

void view_vars_set_rendercontext(const view* where) {
  if (!render_context) return;
  const renderer* instance = where ? where->current_renderer : nullptr;
  varentry* shown = nullptr;
  varentry* volume = nullptr;
  if (instance) {
    char id[64];
    renderer_get_id(instance, id, sizeof id);
    shown = root_member("renderer", id);
    volume = instance->field[0] ? root_member("vol", instance->field)
                                : var_var_dereflinks(root_member("vol", "current"));
  }
  point_render_link("view", where ? root_member("view", where->name) : nullptr);
  point_render_link("renderer", shown);
  point_render_link("vol", volume);
}

[[gnu::constructor]] static void show_views_to_overlays() {
  view_bind_render_context = view_vars_set_rendercontext;
  view_expand_text = view_vars_expand_in_rendercontext;
}

uint32_t view_vars_expand_in_rendercontext(const char* text, char* buffer, int size) {
  zt_strncpy(buffer, text, static_cast<size_t>(size));
  const auto expand = [&](cmd_context* context) {
    parse_subst_all(buffer, size, static_cast<int>(strlen(buffer)), context);
  };
  if (render_context) {
    expand(render_context.get());
  } else {
    scoped_context context;
    expand(&context);
  }
  return crc32_text(buffer);
}
