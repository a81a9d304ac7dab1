#include "view/lamina.h"

#include <cmath>
#include <cstring>
#include <new>

#include "core/dicom_uid.h"
#include "core/paths.h"
#include "view/renderer.h"
#include "view/volumes_in_view.h"
#include "volume/linked_list.h"

static lamina* newest = nullptr;

// ---- The list ----

lamina* lamina_create(const char* name) {
  auto* const plane = new (std::nothrow) lamina{};
  if (!plane) return nullptr;
  zt_strncpy(plane->name, name, sizeof plane->name);
  zt_strncpy(plane->FrameOfReference, oid_get_new_instance_id(), sizeof plane->FrameOfReference);
  return plane;
}

void lamina_destroy(lamina* plane) { delete plane; }

lamina* lamina_add(lamina* plane) {
  list_push(&newest, plane);
  return plane;
}

int lamina_del(lamina* plane) { return list_unlink(&newest, plane) ? 0 : 1; }

lamina* lamina_get_bynumber(int n) { return list_at(newest, n); }

lamina* lamina_get_byname(const char* name) {
  return list_find(newest, [name](const lamina& plane) { return strcmp(plane.name, name) == 0; });
}

// ---- Changes ----

void lamina_transform(lamina* plane, const affine_map& map) {
  plane->normal = map.turn(plane->normal);
  plane->distance += dot(plane->normal, map.offset);
}

lamina* lamina_flip(lamina* plane) {
  plane->normal = -plane->normal;
  plane->distance = -plane->distance;
  return plane;
}

int lamina_define_3points(lamina* plane, const vector3* p1, const vector3* p2, const vector3* p3) {
  constexpr double shortest = 1e-7;
  const vector3 across = cross(*p1 - *p2, *p1 - *p3);
  const double size = length(across);
  plane->normal = size > shortest ? 1 / size * across : vector3{};
  plane->distance = dot(plane->normal, *p1);
  return 0;
}

// ---- Among voxels ----

void lamina_mkloccut(const lamina* plane, const voxelfield* volume, lamina_loccut* cut) {
  const affine_map to_world = voxel_to_world(*volume, plane->FrameOfReference);
  const auto along = [&](int axis) {  // how far a step of one voxel leads away from the plane
    return dot(plane->normal, {to_world.matrix[axis], to_world.matrix[3 + axis], to_world.matrix[6 + axis]});
  };
  const double a = along(0), b = along(1), c = along(2);
  const double d = plane->distance - dot(plane->normal, to_world.offset);
  // Volumes in micrometres reach further than the numbers do. Only which side is larger counts, so all may
  // shrink.
  const double longest =
      std::fabs(a) * volume->size[0] + std::fabs(b) * volume->size[1] + std::fabs(c) * volume->size[2];
  const double unit = 65536 * std::fmin(1, 32767 / std::fmax(longest, std::fabs(d)));
  const auto to_fixed = [unit](double value) {
    return static_cast<int32_t>(std::fmin(std::fmax(unit * value, -2147483648.0), 2147483647.0));  // NaN, too
  };
  *cut = {to_fixed(a), to_fixed(b), to_fixed(c), to_fixed(d)};
}

void lamina_renderer_mkloccuts(const renderer* instance, const voxelfield* volume, lamina_loccut cuts[16]) {
  for (const auto& name : instance->laminas) {
    const lamina* const plane = *name ? lamina_get_byname(name) : nullptr;
    *cuts = {};
    if (plane) lamina_mkloccut(plane, volume, cuts);
    ++cuts;
  }
}
