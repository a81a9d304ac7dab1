// The deformation stack: simple warps of space. What samples a volume may look at each voxel through them, so
// that the volume seems deformed while its data stay.
//
// Commands change the stack under the command lock; workers only read it meanwhile.
#pragma once

#include "core/export.h"
#include "core/vectors.h"
#include "volume/voxels.h"

struct deform_entry {
  vector3 (*map)(const deform_entry& entry, const vector3& point);
  vector3 base, vec, side1, side2;
};

// A position is moved to where its value comes from.
ZT_API_CLASS vector3 deform_map_none(const deform_entry& entry, const vector3& point);
ZT_API_CLASS vector3 deform_map_scale(const deform_entry& entry, const vector3& point);  // about the base
ZT_API_CLASS vector3 deform_map_move(const deform_entry& entry, const vector3& point);
// Bumps around the base against the direction of `vec`, smooth towards their edges: where a side vector times
// the way from the base is 1. The first ends along `vec`, too.
ZT_API_CLASS vector3 deform_map_quad(const deform_entry& entry, const vector3& point);
ZT_API_CLASS vector3 deform_map_quadlin(const deform_entry& entry, const vector3& point);

// -1 for a stack that is full or empty, else 0.
ZT_API int deformstack_push(const deform_entry* entry);
ZT_API int deformstack_settop(const deform_entry* entry);
ZT_API int deformstack_replacetop(const deform_entry* entry);
ZT_API int deformstack_pop();
ZT_API void deformstack_clear();
ZT_API int deformstack_count();
// Maps a position through all entries, the top one first, and cuts it toward zero.
ZT_API void deformstack_apply(int position[3]);

// The value that the voxel shows: 0 where it comes from outside.
template <class T>
T deformed_value(const voxels<T>& field, int x, int y, int z) {
  int at[] = {x, y, z};
  deformstack_apply(at);
  const bool inside = at[0] >= 0 && at[0] < field.width && at[1] >= 0 && at[1] < field.height && at[2] >= 0 &&
                      at[2] < field.depth;
  return inside ? field(at[0], at[1], at[2]) : T{};
}
