#include "view/volumes_in_view.h"

#include <algorithm>

#include "core/matrix.h"
#include "core/parallel.h"
#include "core/waitbar.h"
#include "view/registration.h"
#include "view/transforms.h"
#include "view/view.h"
#include "volume/field_access.h"

int voxelfield_gettrans(const voxelfield* volume, const char* target, double* transform) {
  const MRRegistration* const map =
      target && *target ? MRRegistrationFindByTargets(volume->FrameOfReference, target) : nullptr;
  if (map) {
    matrix_mult(3, 3, map->matrix, 3, 3, volume->v2w, transform);
    matrix_mult(3, 3, map->matrix, 1, 3, volume->offset, transform + 9);
    for (int i = 0; i < 3; ++i) transform[9 + i] += map->translation[i];
  } else {
    std::copy_n(volume->v2w, 9, transform);
    std::copy_n(volume->offset, 3, transform + 9);
  }
  return 0;
}

int volume_move_reltoview(voxelfield* volume, const double* vector, const view* where) {
  const vector3 relative = {vector[0], vector[1], vector[2]};
  vector3 move;
  view_make_movevec_reltoview(where, &relative, &move);
  const double components[] = {move.x, move.y, move.z};
  return volume_move(volume, components);
}

int volume_turn_reltoview(voxelfield* volume, const double* centre, double a, double b, double c,
                          const view* where) {
  double turn[9];
  view_make_turnmatrix_reltoview(where, a, c, b, turn);  // it takes the viewing axis before the down axis
  volume_turn_by(volume, centre, turn);
  return 0;
}

void gcs_update_viewaligned_bbox_vf2(const voxelfield* volume, const view* where, bbox* box) {
  double to_world[12];
  voxelfield_gettrans(volume, where->FrameOfReference, to_world);
  const ef_vector& size = volume->size;
  for (int corner = 0; corner < 8; ++corner) {
    const auto at = [&](int axis) { return corner >> axis & 1 ? static_cast<double>(size[axis]) : 0.0; };
    const vector3 point = matrix_times(to_world, {at(0), at(1), at(2)}) + vector_of(to_world + 9);
    const double projected[] = {dot(point, where->vright), dot(point, where->vdown), dot(point, where->vdir)};
    bbox_add(box, projected);
  }
}

void gcs_get_viewaligned_bbox_vf2(const voxelfield* volume, const view* where, bbox* box) {
  gcs_update_viewaligned_bbox_vf2(volume, where, bbox_clear(box));
}

void gcs_get_viewaligned_bbox_vf(const voxelfield* volume, const view* where, double* min, double* max,
                                 double* extent) {
  bbox box;
  gcs_get_viewaligned_bbox_vf2(volume, where, &box);
  bbox_copy_parts(box, min, max, extent);
}

void vcs_clip_viewaligned_bbox_vf(double* point, const voxelfield* volume, const view* where) {
  bbox box;
  gcs_get_viewaligned_bbox_vf2(volume, where, &box);
  bbox_clip(point, box);
}

extrafield* voxel_recalc_hide(voxelfield* volume, renderer* instance, int clear_only) {
  extrafield* depth = volume_getfield_checksize_volume("Depth", volume, EF_U8);
  const extrafield* classes = volume_getfield_checksize_volume("Class", volume, EF_U8);
  if (!depth || !classes || !instance) return nullptr;
  uint8_t hidden[256];
  for (int c = 0; c < 256; ++c) hidden[c] = instance->classes[c].opacity == 0;
  const auto* marks = classes->plane<const uint8_t>();
  auto* data = depth->plane<uint8_t>();
  const size_t slice = static_cast<size_t>(volume->size[0]) * volume->size[1];
  waitbarInit("MARKDC_VIS", volume->size[2]);
  parallel_slabs(volume->size[2], [&](int64_t first, int64_t last, int worker) {
    for (size_t i = first * slice; i < last * slice; ++i) {
      const uint8_t hides = hidden[marks[i]];
      data[i] = clear_only ? static_cast<uint8_t>(hides ? data[i] : 0) : hides;
    }
    waitbarUpdate(worker, static_cast<int>(last - first), 0);
  });
  waitbarExit();
  extrafield_changed(depth);
  return depth;
}
