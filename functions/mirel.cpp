// $root.func.mirel: voxels, placement, grey scale and metadata of volumes.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "core/global_state.h"
#include "core/log.h"
#include "core/matrix.h"
#include "core/numbers.h"
#include "files/slices.h"
#include "functions/adapter.h"
#include "language/save_plugins.h"
#include "view/turns.h"
#include "view/view.h"
#include "view/volumes_in_view.h"
#include "volume/elements.h"
#include "volume/field_access.h"
#include "volume/linked_list.h"

// A volume by name; the current one when it is missing or ".". The label is the message for one that does not
// exist.
static bool read_argument(func_call& call, const char* label, voxelfield*& value) {
  const varentry* entry = call.next();
  if (entry && entry->type != VAR_STRING) return call.fail_argument("vfname", "be a string, if given.");
  const char* name = entry ? entry->as_string() : nullptr;
  value = !name || strcmp(name, ".") == 0 ? curvoxelfield : get_voxelfield_by_name(name);
  return value || call.fail(label);
}

static bool read_argument(func_call& call, const char* label, ef_vector& value) {
  return func_parse_ef_vector(&call.rest, value.v) == 0 || call.fail(label);
}

// ---- Voxels ----

// The volume's field of that name, when it fits and the voxel lies in it.
template <class T>
static extrafield* field_at(voxelfield& volume, const char* name, int32_t x, int32_t y, int32_t z) {
  const auto is_inside = [](int32_t index, int32_t size) {
    return static_cast<uint32_t>(index) < static_cast<uint32_t>(size);
  };
  if (!is_inside(x, volume.size[0]) || !is_inside(y, volume.size[1]) || !is_inside(z, volume.size[2])) {
    return nullptr;
  }
  return volume_getfield_checksize_volume(name, &volume, element_type_of<T>);
}

template <class T, literal Field>
static int32_t get_voxel(int32_t x, int32_t y, int32_t z, voxelfield* volume) {
  const extrafield* field = field_at<T>(*volume, Field.text, x, y, z);
  return field ? field->plane<T>()[volume->index(x, y, z)] : -1;
}

template <class T, literal Field>
static void set_voxel(int32_t x, int32_t y, int32_t z, int32_t value, voxelfield* volume) {
  extrafield* field = field_at<T>(*volume, Field.text, x, y, z);
  if (!field) return;
  field->plane<T>()[volume->index(x, y, z)] = static_cast<T>(value);
  extrafield_changed(field);
  volume->changed |= VOLUME_CHANGED;
}

namespace {

// An element of any field; without one when the position lies outside.
struct element {
  extrafield* field = nullptr;
  size_t index = 0;
  size_t plane = 0;
};

}  // namespace

static std::optional<element> find_element(func_call& call, voxelfield* volume, const char* name,
                                           ef_vector position) {
  extrafield* field = field_get(name, GF_VOL, volume);
  if (!field) {
    call.fail("Field not found.");
    return {};
  }
  if (ef_vector_clip(&position, &ef_vector_null, &field->size) != 0) return {};
  element found{field};
  for (int i = 0; i < field->dimensions; ++i) {
    if (i < field->plane_dimensions) {
      found.index += field->plane_mult[i] * position[i];
    } else {
      found.plane += field->outer_mult[i] * position[i];
    }
  }
  return found;
}

static std::optional<double> get_element(func_call& call, voxelfield* volume, const char* name,
                                         const ef_vector& position) {
  const auto at = find_element(call, volume, name, position);
  if (!at) return {};
  return static_cast<double>(extrafield_getval_linear_double(at->field, at->index, at->plane));
}

static void set_element(func_call& call, voxelfield* volume, const char* name, double value,
                        const ef_vector& position) {
  if (const auto at = find_element(call, volume, name, position)) {
    extrafield_setval_linear_double(at->field, at->index, at->plane, value);
    const auto is_it = [&](const extrafield& field) { return &field == at->field; };
    const auto holds_it = [&](const voxelfield& each) { return list_find(each.fields, is_it) != nullptr; };
    if (voxelfield* const owner = list_find(voxelfieldroot, holds_it)) owner->changed |= VOLUME_CHANGED;
  }
}

// Another number after each change of the data.
static int32_t field_version(func_call& call, voxelfield* volume, const char* name) {
  const extrafield* const field = field_get(name, GF_VOL, volume);
  if (!field) call.fail("Field not found.");
  return field ? static_cast<int32_t>(field->version) : 0;
}

// ---- Placement ----

// Nothing when the volume is flat along an axis.
static std::optional<func_vector> if_finite(const func_vector& v) {
  if (!std::isfinite(v.x + v.y + v.z)) return {};
  return v;
}

static func_vector local_to_global(func_vector v, voxelfield* volume) {
  return voxel_to_world(*volume).turn(v);
}
static func_vector local_to_global_move(func_vector v, voxelfield* volume) {
  return voxel_to_world(*volume)(v);
}

static std::optional<func_vector> global_to_local(func_vector v, voxelfield* volume) {
  return if_finite(world_to_voxel(*volume).turn(v));
}

static std::optional<func_vector> global_to_local_move(func_vector v, voxelfield* volume) {
  return if_finite(world_to_voxel(*volume)(v));
}

static func_vector global_to_patient(func_vector v, voxelfield* volume) {
  return world_to_patient(*volume).turn(v);
}

static func_vector global_to_patient_move(func_vector v, voxelfield* volume) {
  return world_to_patient(*volume)(v);
}

static std::optional<func_vector> patient_to_global(func_vector v, voxelfield* volume) {
  return if_finite(inverse(world_to_patient(*volume)).turn(v));
}

namespace {

// A direction in the world: a vector, or an axis by name such as "gz". None when the name is no axis.
struct world_direction {
  std::optional<func_vector> vector;
};

bool read_argument(func_call& call, const char* label, world_direction& value) {
  const varentry* entry = call.peek();
  if (!entry || entry->type != VAR_STRING) return read_argument(call, label, value.vector.emplace());
  call.next();
  const char* axis = entry->value ? entry->as_string() : "";
  while (*axis == 'g' || *axis == 'G') ++axis;
  const func_vector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  const int number = (*axis | 0x20) - 'x';
  if (number >= 0 && number < 3) value.vector = axes[number];
  return true;
}

}  // namespace

static const char* local_axis(world_direction direction) {
  if (!direction.vector || !curvoxelfield) return nullptr;
  const auto local = if_finite(volume_axes_along(*curvoxelfield, *direction.vector));
  if (!local) return nullptr;
  const double components[3] = {local->x, local->y, local->z};
  return vec_getmaxaxis_str(components, 0);
}

// Of the slices across the x, y and z axis. All slices of an oblique volume may come closest to the same
// kind, so each gets one of its own: the three that together come closest.
static std::string slice_kinds(voxelfield* volume) {
  static constexpr std::array names = {"sagittal", "coronal", "axial"};
  const double* const axes = volume_patient_axes(*volume);
  std::array<int, 3> order = {0, 1, 2}, best = order;
  double closest = 0;
  do {
    const double likeness = std::fabs(axes[order[0]] * axes[3 + order[1]] * axes[6 + order[2]]);
    if (likeness <= closest) continue;
    closest = likeness;
    best = order;
  } while (std::ranges::next_permutation(order).found);
  return std::string(names[best[0]]) + " " + names[best[1]] + " " + names[best[2]];
}

static int32_t has_sides(voxelfield* volume) { return volume_has_sides(*volume); }

// ---- Grey values ----

static double to_hu(int32_t stored, voxelfield* volume) {
  if (!voxel_hasHU(volume)) return stored;
  return volume->metadata->hu_factor * stored + volume->metadata->hu_offset;
}

static int32_t from_hu(double value, voxelfield* volume) {
  if (!voxel_hasHU(volume)) return int_of(value + 0.5);
  return int_of(std::nearbyint((value - volume->metadata->hu_offset) / volume->metadata->hu_factor));
}

static int32_t has_hu(voxelfield* volume) { return voxel_hasHU(volume); }
static const char* hu_unit(voxelfield* volume) { return voxel_HU_Unitname(volume); }

// ---- Names of modes ----

static const char* turn_mode_name(int32_t number) {
  for (int i = 0; turnmodes[i]; ++i) {
    if (i == number) return turnmodes[i];
  }
  return "unknown";
}

static std::optional<std::string> record_mode_name(int32_t number) {
  const char* module = nullptr;
  const char* plugin = nullptr;
  if (saveplugin_find_pluginname_by_number(&global_state.save, number, &module, &plugin) != 0) return {};
  return (std::string(module) + ":" + plugin).substr(0, 255);
}

// ---- Metadata ----

static const char* text_of(const varentry* entry) {
  if (!entry || entry->type != VAR_STRING) return nullptr;
  return entry->value ? entry->as_string() : "";
}

static void log_error(const char* function, const char* message) {
  debug_printf(LOG_SYS_FUNCTION, LOG_SEV_ERROR, "func.mirel.meta.%s: %s\n", function, message);
}

// Slices from a selector such as "*,*,5"; all when it is no string.
static bool read_slices(const char* function, const varentry* selector, ef_vector* slices) {
  *slices = ef_vector_all(-1);
  const char* text = text_of(selector);
  if (!text || volume_metadata_parseslicevecstring(text, slices) == 0) return true;
  log_error(function, "Slice selector broken.");
  return false;
}

static const char* get_metadata(voxelfield* volume, const char* name, std::optional<int32_t> number,
                                varentry* selector, std::optional<int32_t> exact) {
  ef_vector slices;
  if (!read_slices("get", selector, &slices)) return nullptr;
  volume_metadata_value* value = nullptr;
  const int result =
      volume_metadata_get_var_byname(volume->metadata, name, text_of(selector) ? &slices : nullptr,
                                     number.value_or(0), exact.value_or(0), nullptr, &value);
  return result == 0 ? value->text : nullptr;
}

static varentry* get_metadata_by_number(func_call& call, voxelfield* volume, int32_t number,
                                        std::optional<int32_t> subnumber) {
  const volume_metadata_var* var = volume_metadata_get_var_bynumber(volume->metadata, number);
  const int32_t index = subnumber.value_or(0);
  if (!var || index < 0 || index >= var->count) return nullptr;
  const volume_metadata_value& value = var->values[index];
  varentry* result = var_add_struct(call.scope, call.name);
  var_add_string(result->as_scope(), "name", var->name);
  var_add_string(result->as_scope(), "value", value.text ? value.text : "");
  var_add_string(result->as_scope(), "scope", volume_metadata_getslicevecstring(&value.slice));
  return result;
}

template <auto Store, literal Function, literal NoName, literal NoText>
static std::optional<int32_t> store_metadata(voxelfield* volume, varentry* name, varentry* value,
                                             varentry* selector) {
  ef_vector slices;
  if (!text_of(name)) {
    log_error(Function.text, NoName.text);
  } else if (!text_of(value)) {
    log_error(Function.text, NoText.text);
  } else if (read_slices(Function.text, selector, &slices)) {
    return Store(volume->metadata, text_of(name), text_of(value), &slices);
  }
  return {};
}

static std::optional<int32_t> delete_metadata(voxelfield* volume, varentry* name) {
  if (text_of(name)) return volume_metadata_erase_var(volume->metadata, text_of(name));
  log_error("delete", "Argument 1 must be a metadata name.");
  return {};
}

// ---- Tables ----

static constexpr literal no_volume = "Given Voxelfield not found.";
static constexpr literal no_field_name = "Field name argument must be a string.";
static constexpr literal bad_position = "Cannot parse position vector.";

template <class T, literal Field>
static constexpr func_callback getter = script_function<get_voxel<T, Field>, "x", "y", "z", no_volume>;
template <class T, literal Field>
static constexpr func_callback setter = script_function<set_voxel<T, Field>, "x", "y", "z", "val", no_volume>;

// ---- Files ----

// Loads the files that $argv names, of which number 0 is the script. How many could not be loaded.
static int32_t load_files(func_call& call, varentry* files) {
  const var_scope* const members = files && files->has_scope() ? files->as_scope() : nullptr;
  if (!members) {
    call.fail("First argument must be an array.");
    return 0;
  }
  std::vector<std::string> names;
  for (int i = 0; i < members->count; ++i) {
    const varentry* const entry = members->entries[i];
    if (entry->type == VAR_STRING && entry->as_string() && strcmp(entry->name, "0") != 0)
      names.emplace_back(entry->as_string());
  }
  return voxel_load_files(curview, names);
}

static const function_row rows[] = {
    {"getvoxelnorm", getter<uint16_t, "Norm">},
    {"setvoxelnorm", setter<uint16_t, "Norm">},
    {"getvoxelclass", getter<uint8_t, "Class">},
    {"setvoxelclass", setter<uint8_t, "Class">},
    {"getvoxeldepth", getter<uint8_t, "Depth">},
    {"setvoxeldepth", setter<uint8_t, "Depth">},
    {"getfield", script_function<get_element, no_volume, no_field_name, bad_position>},
    {"setfield", script_function<set_element, no_volume, no_field_name, "value", bad_position>},
    {"fieldversion", script_function<field_version, no_volume, no_field_name>},
    {"globaltolocal", script_function<global_to_local, "vec", no_volume>},
    {"localtoglobal", script_function<local_to_global, "vec", no_volume>},
    {"globaltolocalmove", script_function<global_to_local_move, "vec", no_volume>},
    {"localtoglobalmove", script_function<local_to_global_move, "vec", no_volume>},
    {"globaltopatient", script_function<global_to_patient, "vec", no_volume>},
    {"patienttoglobal", script_function<patient_to_global, "vec", no_volume>},
    {"globaltopatientmove", script_function<global_to_patient_move, "vec", no_volume>},
    {"hasSides", script_function<has_sides, no_volume>},
    {"getLocalAxis", script_function<local_axis, "hlp">},
    {"getSliceKinds", script_function<slice_kinds, no_volume>},
    {"toHU", script_function<to_hu, "SV", no_volume>},
    {"fromHU", script_function<from_hu, "HU", no_volume>},
    {"hasHU", script_function<has_hu, no_volume>},
    {"HUunit", script_function<hu_unit, no_volume>},
    {"getturnmodename", script_function<turn_mode_name, "modenum">},
    {"getrecordmodename", script_function<record_mode_name, "recordmodenum">},
    {"loadfiles", script_function<load_files, "">},
    {"hideStrangers", script_function<hide_strangers>},
    {"workIn", script_function<command_turn::work_in, "The view must be named.">},
};

// The messages count their arguments from different ones.
static const function_row metadata_rows[] = {
    {"get", script_function<get_metadata, "func.mirel.meta.get: Voxelfield not found.",
                            "metadata name argument must be a string.", "matchnumber", "", "exactmatch">},
    {"get_bynum", script_function<get_metadata_by_number, "func.mirel.meta.get_bynum: Voxelfield not found.",
                                  "num", "subnum">},
    {"set",
     script_function<store_metadata<volume_metadata_set_var, "set", "Argument 2 must be a metadata name.",
                                    "Argument 3 must be a string (value).">,
                     "func.mirel.meta.set: Voxelfield not found.", "", "", "">},
    {"addto",
     script_function<store_metadata<volume_metadata_addto_var, "addto", "Argument 1 must be a metadata name.",
                                    "Argument 2 must be a string (value).">,
                     "func.mirel.meta.addto: Voxelfield not found.", "", "", "">},
    {"delete", script_function<delete_metadata, "func.mirel.meta.delete: Voxelfield not found.", "">},
};

varentry* functions_mirel_init(var_scope* func) {
  var_scope* family = var_add_struct(func, "mirel")->as_scope();
  add_functions(family, rows);
  return add_functions(var_add_struct(family, "meta")->as_scope(), metadata_rows);
}
