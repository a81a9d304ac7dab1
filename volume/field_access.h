// Fields by path: "/vol/current/Norm", "/view/Main/Grid", or a name in a given container, aliases followed.
//
// A field is handed out only when its element type and its x, y and z sizes fit the volume.
#pragma once

#include "core/export.h"
#include "volume/voxelfield.h"

enum field_container {
  GF_NONE,
  GF_GLOBAL,
  GF_VOL_CURRENT,
  GF_VOL,
  GF_VIEW_CURRENT,
  GF_VIEW,
  GF_RENDERER_CURRENT,
  GF_RENDERER,
};

ZT_API extrafield* global_fields;
ZT_API aliaslist* global_aliases;

// What a container has; null when it does not exist.
struct field_lists {
  extrafield** fields = nullptr;
  aliaslist** aliases = nullptr;
};
template <class Owner>
field_lists lists_of(Owner* owner) {
  return owner ? field_lists{&owner->fields, &owner->aliases} : field_lists();
}

// The containers that stand above volumes. The views set it.
struct fields_in_views {
  field_lists (*lists)(int kind, void* container) = nullptr;
  void* (*find)(const char* view, const char* renderer) = nullptr;  // the view itself when that is null
  // The voxel that the user picked, and the volume that he saw. False, and nothing written, without a current
  // renderer.
  bool (*selected_point)(ef_vector* point, voxelfield** volume) = nullptr;
};
extern fields_in_views views_with_fields;

// `kind` and `container` say where a name that is no path is looked up.
ZT_API extrafield* field_get(const char* path, int kind, void* container);
// The list that a path leads to, no redirection followed, and the name in it. For commands that change lists.
ZT_API extrafield** field_getdir_nolinks(const char* path, int kind, void* container, const char** name);
ZT_API aliaslist** field_getal_nolinks(const char* path, int kind, void* container, const char** name);

// Fields that fit: _vf and _volume the given volume, _cvf and _defpath the current one. _defpath looks in the
// current view first.
ZT_API extrafield* volume_getfield_checksize_vf(const voxelfield* volume, const char* path, int kind,
                                                void* container, int type);
ZT_API extrafield* volume_getfield_checksize_volume(const char* path, voxelfield* volume, int type);
ZT_API extrafield* volume_getfield_checksize_cvf(const char* path, int kind, void* container, int type);
ZT_API extrafield* volume_getfield_checksize_defpath(const char* path, int type);
// The same, but their planes; the first plane; the 3-D block at a position, null outside the field.
ZT_API void** volume_getfield_dataptrs_checksize_vf(const voxelfield* volume, const char* path, int kind,
                                                    void* container, int type);
ZT_API void** volume_getfield_dataptrs_checksize_cvf(const char* path, int kind, void* container, int type);
ZT_API void* volume_getfield_dataptr_checksize_vf(const voxelfield* volume, const char* path, int kind,
                                                  void* container, int type);
ZT_API void* volume_getfield_dataptr_checksize_cvf(const char* path, int kind, void* container, int type);
ZT_API void* volume_getfield_dataptr_checksize_volume(const char* path, voxelfield* volume, int type);
ZT_API void* volume_getfield_dataptr_checksize_defpath(const char* path, int type);
ZT_API void* volume_getfield_dataptr_checksize_volume_at(const char* path, voxelfield* volume, int type,
                                                         const ef_vector* position);
ZT_API void* volume_getfield_dataptr_checksize_defpath_at(const char* path, int type,
                                                          const ef_vector* position);

// The x-y-z block at the position's higher dimensions; null when they lie outside the field, or for no field.
ZT_API void* extrafield_block(const extrafield* field, const ef_vector& position);

// What the range options of voxel commands mean: 0 one voxel, 1 selected point, 2 clip box, 3 all.
ZT_API void voxelfield_range_setup(int mode, ef_vector* start, ef_vector* end, voxelfield** volume);
ZT_API void voxelfield_range_setup_vf(int mode, ef_vector* start, ef_vector* end, voxelfield* volume);
