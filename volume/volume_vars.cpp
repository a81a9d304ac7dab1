#include "volume/volume_vars.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "core/paths.h"
#include "language/var_fields.h"
#include "language/vars.h"
#include "volume/placement.h"

namespace {

// ---- What a write by a script entails ----

voxelfield* owner_of(const varentry* entry) { return static_cast<voxelfield*>(entry->funcarg); }

// The name is checked, written into the record and then announced, all in one assignment.
char name_before[sizeof voxelfield::name];

int check_name(varentry* entry, const void* incoming) {
  zt_strncpy(name_before, owner_of(entry)->name, sizeof name_before);
  return *static_cast<const char*>(incoming) ? 0 : 1;
}

// Everybody else still knows the old name.
void name_written(varentry* entry) {
  voxelfield* const volume = owner_of(entry);
  const std::string wanted = volume->name;
  zt_strncpy(volume->name, name_before, sizeof volume->name);
  voxelfield_rename_unique(volume, wanted.c_str());
}

// Of lengths and directions: products of several, and their inverses, have to stay finite.
constexpr double largest_length = 1e30;

int check_scale(varentry*, const void* incoming) {
  const double edge = std::abs(*static_cast<const double*>(incoming));
  return edge <= largest_length && edge >= 1 / largest_length ? 0 : 1;
}

void placement_written(varentry* entry) { volume_turned(owner_of(entry))->changed |= VOLUME_CHANGED; }

void record_written(varentry* entry) { owner_of(entry)->changed |= VOLUME_CHANGED; }

void order_written(varentry*) { volume_list_changed(); }

// A corner moves within the volume and takes the other one along, so that the box is never empty and scripts
// may write both in any order.
void clip_min_written(varentry* entry) {
  voxelfield* const volume = owner_of(entry);
  for (int i = 0; i < 8; ++i) {
    volume->clip.min[i] = std::clamp(volume->clip.min[i], 0, std::max(volume->size[i] - 1, 0));
    volume->clip.max[i] = std::max(volume->clip.max[i], volume->clip.min[i] + 1);
  }
  volume->changed |= VOLUME_CHANGED;
}

void clip_max_written(varentry* entry) {
  voxelfield* const volume = owner_of(entry);
  for (int i = 0; i < 8; ++i) {
    volume->clip.max[i] = std::clamp(volume->clip.max[i], 1, std::max(volume->size[i], 1));
    volume->clip.min[i] = std::min(volume->clip.min[i], volume->clip.max[i] - 1);
  }
  volume->changed |= VOLUME_CHANGED;
}

// ---- The array ----

using vector = double[3];
vector& row(double (&matrix)[9], size_t i) { return *reinterpret_cast<vector*>(matrix + 3 * i); }

var_scope* volume_array(const char* message) {
  const varentry* array = rootscope ? var_var_find_inscope(rootscope, "vol") : nullptr;
  if (array && array->type == VAR_ARRAY) return array->as_scope();
  if (message) debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "%s", message);
  return nullptr;
}

// Several volumes may bear the name.
varentry* structure_of(const var_scope* array, const voxelfield* volume) {
  varentry* const first = var_var_find_link_inscope(array, volume->name);
  if (!first || (first->has_scope() && first->as_scope() == volume->vars)) return first;
  for (int i = first->slot; i < array->count; ++i) {
    varentry* const entry = array->entries[i];
    if (entry->has_scope() && entry->as_scope() == volume->vars) return entry;
  }
  return nullptr;
}

varentry* structure_of(const voxelfield* volume) {
  const var_scope* const array = volume->vars ? volume_array(nullptr) : nullptr;
  return array ? structure_of(array, volume) : nullptr;
}

void publish_record(voxelfield* v) {
  const var_hooks fixed = {.check = var_readonly};
  const var_hooks placed = {
      .notify = placement_written, .owner = v, .minimum = -largest_length, .maximum = largest_length};
  const var_hooks record = {.notify = record_written, .owner = v};
  constexpr double highest = 1 << 30;  // later volumes count on from there
  const var_hooks order = {.notify = order_written, .minimum = -highest, .maximum = highest};
  var_add_array(v->vars, "turn");
  const var_field fields[] = {
      {"name", v->name, {.check = check_name, .notify = name_written, .owner = v}},
      {"dimensions", v->dimensions, fixed},
      {"size", v->size.v, fixed},
      {"clip.min", v->clip.min.v, {.notify = clip_min_written, .owner = v}},
      {"clip.max", v->clip.max.v, {.notify = clip_max_written, .owner = v}},
      {"offset", v->offset, placed},
      {"scale", v->scale, {.check = check_scale, .notify = placement_written, .owner = v}},
      {"turn.0", row(v->turn, 0), placed},
      {"turn.1", row(v->turn, 1), placed},
      {"turn.2", row(v->turn, 2), placed},
      {"type", v->type, record},
      {"flags", v->flags, record},
      {"selnum", v->selnum, order},
      {"group", v->group, order},
      {"FrameOfReference", v->FrameOfReference, record},
  };
  publish_fields(v->vars, fields);
  var_add_int(v->vars, "shown", 0);   // set by the scripts that show volumes
  var_add_int(v->vars, "faults", 0);  // what a LOAD tells of it
}

}  // namespace

void volume_vars_create(voxelfield* volume) {
  var_scope* const array = volume_array("vol_create_vars: no 'vol'-Array in rootscope.\n");
  const varentry* const structure = array ? var_add_struct(array, volume->name) : nullptr;
  if (!structure) return;
  volume->vars = structure->as_scope();
  publish_record(volume);
}

void volume_vars_remove(voxelfield* volume) {
  var_scope* const array = volume_array("no 'vol'-Array in rootscope.\n");
  varentry* const structure = array ? structure_of(array, volume) : nullptr;
  if (structure) {
    var_var_destroy_inscope(array, structure);
  } else if (array) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "Aieee: Can't find vol[%s] variable?!\n", volume->name);
  } else {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "Aieee: Can't find vol scope?!\n");
  }
  volume->vars = nullptr;
}

bool volume_vars_rename(voxelfield* volume, const char* name) {
  const var_scope* const array = volume_array("voxelfield_rename: no 'vol'-Array in rootscope.\n");
  if (!array) return false;
  varentry* const structure = structure_of(array, volume);
  if (!structure) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "voxelfield_rename: no old name (%s) link in vol-Array.\n",
                 volume->name);
    return false;
  }
  var_rename(structure, name);
  return true;
}

void volume_vars_bind_metadata(voxelfield* volume) {
  if (!structure_of(volume)) return;
  volume_metadata& m = *volume->metadata;
  const var_field fields[] = {
      {"meta.hu.offset", m.hu_offset},
      {"meta.hu.factor", m.hu_factor},
      {"meta.hu.unit", m.hu_unit},
      {"meta.physicalsize", m.physicalsize},
      {"meta.physicalsize.unit", m.physicalsize_unit},
      {"meta.physicalsize.FoR", m.physicalsize_for},
      {"meta.gwindow.min", m.gwindow_min},
      {"meta.gwindow.max", m.gwindow_max},
  };
  publish_fields(volume->vars, fields);
  // From where the file says that it is seen, once the scripts that show volumes have asked.
  var_add_string(var_var_find_inscope(volume->vars, "meta")->as_scope(), "origin", "?");
}

void volume_vars_release_metadata(voxelfield* volume) {
  if (!structure_of(volume)) return;
  varentry* const meta = var_var_find_link_inscope(volume->vars, "meta");
  if (meta && meta->type == VAR_STRUCT) {
    var_var_destroy_inscope(volume->vars, meta);
  } else {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "no meta member in $vol[%s].\n", volume->name);
  }
}

void volume_vars_follow_current() {
  const var_scope* const array = volume_array(nullptr);
  if (!array) return;
  varentry* const target = curvoxelfield ? structure_of(array, curvoxelfield) : nullptr;
  for (const char* name : {"current", "."}) {
    varentry* const link = var_var_find_link_inscope(array, name);
    if (link && link->type == VAR_LINK && link->as_link() != target) var_set_pointer(link, target);
  }
}
