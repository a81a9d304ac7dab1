#include <algorithm>

#include "core/matrix.h"
#include "volume/placement.h"

bbox global_bbox;

void bbox_copy_parts(const bbox& box, double* min, double* max, double* extent) {
  if (min) std::copy_n(box.min, 3, min);
  if (max) std::copy_n(box.max, 3, max);
  if (extent) std::copy_n(box.extent, 3, extent);
}

void bbox_clip(double* point, const bbox& box) {
  for (int i = 0; i < 3; ++i) {
    if (point[i] < box.min[i]) point[i] = box.min[i];
    if (point[i] > box.max[i]) point[i] = box.max[i];
  }
}

bbox* bbox_clear(bbox* box) {
  std::fill_n(box->min, 3, 1000000);
  std::fill_n(box->max, 3, -1000000);
  std::fill_n(box->extent, 3, 0);
  return box;
}

void bbox_add(bbox* box, const double* point) {
  for (int i = 0; i < 3; ++i) {
    if (!(point[i] >= box->min[i])) box->min[i] = point[i];
    if (point[i] > box->max[i]) box->max[i] = point[i];
    box->extent[i] = box->max[i] - box->min[i];
  }
}

void bbox_add_corners(const ef_vector& size, const affine_map& map, bbox* box) {
  for (int corner = 0; corner < 8; ++corner) {
    const auto at = [&](int axis) { return corner >> axis & 1 ? static_cast<double>(size[axis]) : 0.0; };
    const vector3 point = map({at(0), at(1), at(2)});
    bbox_add(box, &point.x);
  }
}

void gcs_update_bbox_vf2(const voxelfield* volume, bbox* box) {
  bbox_add_corners(volume->size, voxel_to_world(*volume), box);
}

void gcs_get_bbox_vf2(const voxelfield* volume, bbox* box) { gcs_update_bbox_vf2(volume, bbox_clear(box)); }

void gcs_get_bbox_vf(const voxelfield* volume, double* min, double* max, double* extent) {
  bbox box;
  gcs_get_bbox_vf2(volume, &box);
  bbox_copy_parts(box, min, max, extent);
}

void gcs_clip_bbox_vf(double* point, const voxelfield* volume) {
  bbox box;
  gcs_get_bbox_vf2(volume, &box);
  bbox_clip(point, box);
}

void lcs_clip_gcsbbox_vf(double* point, const voxelfield* volume) {
  const affine_map to_world = voxel_to_world(*volume);
  vector3 world = to_world(vector_of(point));
  gcs_clip_bbox_vf(&world.x, volume);
  const vector3 voxel = inverse(to_world).turn(world - to_world.offset);
  std::copy_n(&voxel.x, 3, point);
}

void voxelfield_update_global_bbox(const voxelfield* volume) { gcs_update_bbox_vf2(volume, &global_bbox); }

void voxelfield_setup_global_bbox() {
  bbox_clear(&global_bbox);
  for (const voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    voxelfield_update_global_bbox(volume);
  }
}
