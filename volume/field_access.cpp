#include "volume/field_access.h"

#include <cstring>
#include <string>

#include "core/log.h"
#include "volume/field_storage.h"

extrafield* global_fields;
aliaslist* global_aliases;
fields_in_views views_with_fields;

// ---- Paths ----

namespace {

constexpr int deepest = 100;         // steps of one resolution: more are a cycle
constexpr size_t longest_name = 63;  // of the objects in a path, their "/" included

// Where a name is looked up.
struct place {
  int kind;
  void* container;
  field_lists lists = {};
};

// Finds the lists of the place's container; false when it does not exist.
bool open(place* where) {
  switch (where->kind) {
    case GF_NONE:
      debug_printf(LOG_SYS_MACROS, LOG_SEV_WARNING, "field_get: GF_NONE and relative path.\n");
      return false;
    case GF_GLOBAL:
      where->lists = {&global_fields, &global_aliases};
      break;
    case GF_VOL_CURRENT:
      where->lists = lists_of(curvoxelfield);
      break;
    case GF_VOL:
      where->lists = lists_of(static_cast<voxelfield*>(where->container));
      break;
    default:
      where->lists = views_with_fields.lists(where->kind, where->container);
  }
  return where->lists.fields;
}

bool skip(const char** path, const char* prefix) {
  const size_t length = strlen(prefix);
  if (strncmp(*path, prefix, length) != 0) return false;
  *path += length;
  return true;
}

// Takes the name of an object and the "/" behind it, if both are within the room.
bool take_name(const char** path, size_t* room, std::string* name) {
  const auto* const slash = static_cast<const char*>(memchr(*path, '/', strnlen(*path, *room)));
  if (!slash) return false;
  name->assign(*path, slash);
  *room -= slash + 1 - *path;
  *path = slash + 1;
  return true;
}

// The object that a path names behind its prefix; null when there is none.
void* named_container(const char** path, int kind) {
  size_t room = longest_name;
  std::string name, layer;
  if (!take_name(path, &room, &name)) return nullptr;
  if (kind == GF_VOL) return get_voxelfield_by_name(name.c_str());
  if (kind == GF_VIEW) return views_with_fields.find(name.c_str(), nullptr);
  return take_name(path, &room, &layer) ? views_with_fields.find(name.c_str(), layer.c_str()) : nullptr;
}

// Goes to the container that an absolute path names; false when there is none.
bool enter(const char** path, place* where) {
  where->container = nullptr;
  if (skip(path, "/global/")) {
    where->kind = GF_GLOBAL;
    return true;
  }
  static const struct {
    const char* prefix;
    int current, named;
  } kinds[] = {{"/vol/", GF_VOL_CURRENT, GF_VOL},
               {"/view/", GF_VIEW_CURRENT, GF_VIEW},
               {"/renderer/", GF_RENDERER_CURRENT, GF_RENDERER}};
  for (const auto& [prefix, current, named] : kinds) {
    if (!skip(path, prefix)) continue;
    where->kind = skip(path, "current/") ? current : named;
    if (where->kind == current) return true;
    where->container = named_container(path, named);
    return where->container;
  }
  return false;
}

// Follows prefixes and redirections to a container and the name of something in it.
bool field_resolve(const char* path, bool follow, place* where, const char** name) {
  for (int step = 0; step < deepest; ++step) {
    if (*path == '*') {
      follow = false;
      ++path;
    } else if (*path == '/') {
      if (!enter(&path, where)) return false;
    } else {
      if (!open(where)) return false;
      const aliaslist* const alias = follow ? aliaslist_get_byfrom(where->lists.aliases, path) : nullptr;
      if (!alias) {
        if (name) *name = path;
        return true;
      }
      path = alias->to;
    }
  }
  return false;
}

}  // namespace

extrafield* field_get(const char* path, int kind, void* container) {
  place where = {kind, container};
  const char* name = nullptr;
  return field_resolve(path, true, &where, &name) ? extrafield_get_byname(where.lists.fields, name) : nullptr;
}

extrafield** field_getdir_nolinks(const char* path, int kind, void* container, const char** name) {
  place where = {kind, container};
  return field_resolve(path, false, &where, name) ? where.lists.fields : nullptr;
}

aliaslist** field_getal_nolinks(const char* path, int kind, void* container, const char** name) {
  place where = {kind, container};
  return field_resolve(path, false, &where, name) ? where.lists.aliases : nullptr;
}

// ---- Fields that fit a volume ----

extrafield* volume_getfield_checksize_vf(const voxelfield* volume, const char* path, int kind,
                                         void* container, int type) {
  if (!volume) return nullptr;
  extrafield* const field = field_get(path, kind, container);
  const bool fits = field && static_cast<int>(field->type) == type && field->dimensions >= 3 &&
                    std::equal(field->size.v, field->size.v + 3, volume->size.v);
  return fits ? field : nullptr;
}

extrafield* volume_getfield_checksize_volume(const char* path, voxelfield* volume, int type) {
  return volume_getfield_checksize_vf(volume, path, GF_VOL, volume, type);
}

extrafield* volume_getfield_checksize_cvf(const char* path, int kind, void* container, int type) {
  return volume_getfield_checksize_vf(curvoxelfield, path, kind, container, type);
}

extrafield* volume_getfield_checksize_defpath(const char* path, int type) {
  extrafield* const own = volume_getfield_checksize_cvf(path, GF_VIEW_CURRENT, nullptr, type);
  return own ? own : volume_getfield_checksize_cvf(path, GF_VOL_CURRENT, nullptr, type);
}

// ---- Their data ----

static void** planes_of(const extrafield* field) { return field ? field->planes : nullptr; }

static void* first_plane(const extrafield* field) {
  return field && field->plane_count ? field->planes[0] : nullptr;
}

void* extrafield_block(const extrafield* field, const ef_vector& where) {
  if (!field) return nullptr;
  ef_vector position = where;
  position[0] = position[1] = position[2] = 0;
  for (int i = 3; i < field->dimensions; ++i) {
    if (position[i] < 0 || position[i] >= field->size[i]) return nullptr;
  }
  const field_layout layout(*field);
  return field->plane<char>(layout.plane(position)) + layout.element(position) * field->element_size;
}

void** volume_getfield_dataptrs_checksize_vf(const voxelfield* volume, const char* path, int kind,
                                             void* container, int type) {
  return planes_of(volume_getfield_checksize_vf(volume, path, kind, container, type));
}

void** volume_getfield_dataptrs_checksize_cvf(const char* path, int kind, void* container, int type) {
  return planes_of(volume_getfield_checksize_cvf(path, kind, container, type));
}

void* volume_getfield_dataptr_checksize_vf(const voxelfield* volume, const char* path, int kind,
                                           void* container, int type) {
  return first_plane(volume_getfield_checksize_vf(volume, path, kind, container, type));
}

void* volume_getfield_dataptr_checksize_cvf(const char* path, int kind, void* container, int type) {
  return first_plane(volume_getfield_checksize_cvf(path, kind, container, type));
}

void* volume_getfield_dataptr_checksize_volume(const char* path, voxelfield* volume, int type) {
  return first_plane(volume_getfield_checksize_volume(path, volume, type));
}

void* volume_getfield_dataptr_checksize_defpath(const char* path, int type) {
  return first_plane(volume_getfield_checksize_defpath(path, type));
}

void* volume_getfield_dataptr_checksize_volume_at(const char* path, voxelfield* volume, int type,
                                                  const ef_vector* position) {
  return extrafield_block(volume_getfield_checksize_volume(path, volume, type), *position);
}

void* volume_getfield_dataptr_checksize_defpath_at(const char* path, int type, const ef_vector* position) {
  return extrafield_block(volume_getfield_checksize_defpath(path, type), *position);
}

// ---- Ranges ----

// The voxel that the user picked, as a range. Nothing is written without a current renderer.
static void choose_selected_point(ef_vector* start, ef_vector* end, voxelfield** volume) {
  if (!views_with_fields.selected_point(end, volume)) return;
  ef_vector_incall(end);
  for (int i = 0; i < 8; ++i) (*start)[i] = (*end)[i] - 1;  // one voxel, also at the end of all numbers
}

void voxelfield_range_setup_vf(int mode, ef_vector* start, ef_vector* end, voxelfield* volume) {
  *start = ef_vector_null;
  *end = ef_vector_all(1);
  if (mode == 1) {
    choose_selected_point(start, end, &volume);
  } else if (!volume) {
    return;
  } else if (mode == 2) {
    *start = volume->clip.min;
    *end = volume->clip.max;
  } else if (mode != 0) {
    *end = volume->size;
  }
}

void voxelfield_range_setup(int mode, ef_vector* start, ef_vector* end, voxelfield** volume) {
  if (mode == 1) {
    choose_selected_point(start, end, volume);
  } else if (mode < 0 || mode > 3) {
    *start = *end = ef_vector_null;
    *volume = nullptr;
  } else {
    *volume = curvoxelfield;
    voxelfield_range_setup_vf(mode, start, end, curvoxelfield);
  }
}
