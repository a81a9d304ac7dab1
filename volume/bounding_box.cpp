#include <algorithm>

#include "core/matrix.h"
#include "volume/placement.h"

bbox global_bbox;

namespace {

// From voxels to world coordinates: a matrix, then a translation.
struct placement {
  double values[12];

  explicit placement(const voxelfield* volume) {
    std::copy_n(volume->v2w, 9, values);
    std::copy_n(volume->offset, 3, values + 9);
  }
  void apply(const double* point, double* result) const {
    for (size_t i = 0; i < 3; ++i) {
      const double* row = values + 3 * i;
      result[i] = row[0] * point[0] + row[1] * point[1] + row[2] * point[2] + values[9 + i];
    }
  }
};

// The eight corners of the voxel block in world coordinates.
void add_corners(const voxelfield* volume, const placement& place, bbox* box) {
  for (int corner = 0; corner < 8; ++corner) {
    double voxel[3], point[3];
    for (int i = 0; i < 3; ++i) voxel[i] = corner >> i & 1 ? volume->size[i] : 0;
    place.apply(voxel, point);
    bbox_add(box, point);
  }
}

}  // namespace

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

void gcs_update_bbox_vf2(const voxelfield* volume, bbox* box) {
  add_corners(volume, placement(volume), box);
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
  const placement place(volume);
  double inverse[9], world[3];
  matrix_invert(place.values, inverse);
  place.apply(point, world);
  gcs_clip_bbox_vf(world, volume);
  for (int i = 0; i < 3; ++i) world[i] -= place.values[9 + i];
  matrix_mult(3, 3, inverse, 1, 3, world, point);
}

void voxelfield_update_global_bbox(const voxelfield* volume) { gcs_update_bbox_vf2(volume, &global_bbox); }

void voxelfield_setup_global_bbox() {
  bbox_clear(&global_bbox);
  for (const voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    voxelfield_update_global_bbox(volume);
  }
}
