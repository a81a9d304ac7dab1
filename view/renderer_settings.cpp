// What scripts see of a renderer instance, and what its resets and copies are made of.
#include <string>

#include "view/view.h"
#include "view/view_settings.h"

static const renderer fresh;

static constexpr int32_t strongest = 1 << 20;  // opacity; renderers multiply it by up to 1024

static const setting rows[] = {
    {fresh.type, SETTING_COPIED},
    {"rendermodenum", fresh.rendermodenum, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN, 0, 255},
    {"finestep", fresh.finestep, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN, 0, 1000},
    {"flags", fresh.flags, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN},
    {"lightmode", fresh.lightmode, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN, 0, 9},
    {"light", fresh.light, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN},
    {"opacity", fresh.opacity, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN, -strongest, strongest},
    {"changed", fresh.changed, 0},
    {"frontcut", fresh.frontcut, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN},
    {"maxdepth", fresh.maxdepth, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN},
    {fresh.cutcolor, SETTING_INITIAL | SETTING_COPIED},
    {fresh.laminas, SETTING_INITIAL | SETTING_COPIED},
    {fresh.classes, SETTING_INITIAL | SETTING_COPIED},
    {"postflags", fresh.postflags, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN},
    {"combinemode", fresh.combinemode, SETTING_RESET | SETTING_COPIED | SETTING_DRAWN, COMBINE_Z,
     COMBINE_OFF},
    {"gwindow.min", fresh.gwindow.min, SETTING_INITIAL | SETTING_COPIED | SETTING_DRAWN},
    {"gwindow.max", fresh.gwindow.max, SETTING_INITIAL | SETTING_COPIED | SETTING_DRAWN},
    {fresh.gmark, SETTING_RESET | SETTING_COPIED},
    {"field", fresh.field, SETTING_INITIAL | SETTING_COPIED | SETTING_DRAWN},
    {"selectedpoint", fresh.selectedpoint, SETTING_RESET | SETTING_DRAWN},
    {fresh.vobject, SETTING_RESET},
    {"clip.min", fresh.clip.min, SETTING_RESET | SETTING_DRAWN},
    {"clip.max", fresh.clip.max, SETTING_RESET | SETTING_DRAWN},
};

static void mark_for_drawing(renderer* instance) { instance->changed |= RENDERER_CHANGED; }

static constexpr auto sent = setting_written<renderer>;
static constexpr auto drawn = setting_written<renderer, mark_for_drawing>;

const settings_table renderer_settings(&fresh, rows, sent, drawn);

static var_scope* renderer_array() {
  const varentry* const array = rootscope ? var_var_find_inscope(rootscope, "renderer") : nullptr;
  return array && array->type == VAR_ARRAY ? array->as_scope() : nullptr;
}

static std::string name_of(const renderer* instance) {
  char id[32];
  renderer_get_id(instance, id, sizeof id);
  return id;
}

static void mark_written(varentry* entry) {
  ovlclut_recalc(static_cast<renderer*>(entry->funcarg));
  drawn(entry);
}

static void publish_classes(const varentry* array, renderer* instance) {
  if (!array) return;
  const var_hooks hooks = {.notify = drawn, .owner = instance};
  for (int i = 0; i < static_cast<int>(std::size(instance->classes)); ++i) {
    const varentry* const row = var_add_struct(array->as_scope(), var_number_name(i));
    if (!row) return;
    clut_class& values = instance->classes[i];
    const auto publish = [&](const char* name, uint32_t& value) {
      var_field(name, reinterpret_cast<int32_t&>(value), hooks).publish(row->as_scope());
    };
    publish("options", values.options);
    publish("opacity", values.opacity);
    publish("specular", values.specular);
  }
}

int renderer_create_vars(renderer* instance) {
  var_scope* const array = renderer_array();
  const varentry* const structure = array ? var_add_struct(array, name_of(instance).c_str()) : nullptr;
  if (!structure) return 1;
  var_scope* const members = structure->as_scope();
  var_field("name", instance->name, {}).publish(members);
  renderer_settings.publish(members, instance);

  const var_hooks mark = {.notify = mark_written, .owner = instance};
  for (int i = 0; i < 7; ++i) {
    const std::string path = "gmark." + std::to_string(i);
    var_field((path + ".min").c_str(), instance->gmark[i].min, mark).publish(members);
    var_field((path + ".max").c_str(), instance->gmark[i].max, mark).publish(members);
  }
  for (int i = 0; i < 16; ++i) {
    const std::string path = "lamina." + std::to_string(i);
    var_field(path.c_str(), instance->laminas[i], {.notify = drawn, .owner = instance}).publish(members);
  }
  publish_classes(var_add_array(members, "clut"), instance);
  return 0;
}

void renderer_remove_vars(renderer* instance) {
  var_scope* const array = renderer_array();
  varentry* const structure = array ? var_var_find_link_inscope(array, name_of(instance).c_str()) : nullptr;
  if (structure) var_var_destroy_inscope(array, structure);
}
