// Cut planes: named planes in the world, which renderer instances apply to the classes that ask for it.
//
// What lies behind a plane, on the side that its normal points away from, is cut away.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/vectors.h"

struct renderer;
struct voxelfield;

// The points p with dot(normal, p) = distance, in the world of one frame of reference.
struct lamina {
  lamina* next;
  char name[32];
  vector3 normal;
  double distance;
  char FrameOfReference[65];
};

// The same among the voxels of a volume, times 65536 or less: (x, y, z) is cut away when ax + by + cz < d.
// All zeros cut nothing.
struct lamina_loccut {
  int32_t a, b, c, d;

  bool operator==(const lamina_loccut&) const = default;
};

ZT_API lamina* lamina_create(const char* name);  // in no list, in a frame of its own; null without memory
ZT_API void lamina_destroy(lamina* plane);       // once it is in no list
ZT_API lamina* lamina_add(lamina* plane);
ZT_API int lamina_del(lamina* plane);       // 1 when it is not in the list
ZT_API lamina* lamina_get_bynumber(int n);  // 0 is the newest
ZT_API lamina* lamina_get_byname(const char* name);

// All its points go where the map says, which moves and turns only.
ZT_API void lamina_transform(lamina* plane, const affine_map& map);
ZT_API lamina* lamina_flip(lamina* plane);  // the other side is cut away
// Points on one line make a plane that cuts nothing.
ZT_API int lamina_define_3points(lamina* plane, const vector3* p1, const vector3* p2, const vector3* p3);

ZT_API void lamina_mkloccut(const lamina* plane, const voxelfield* volume, lamina_loccut* cut);
// Of the planes that the instance names, in order; all zeros where there is none of that name.
ZT_API void lamina_renderer_mkloccuts(const renderer* instance, const voxelfield* volume,
                                      lamina_loccut cuts[16]);
