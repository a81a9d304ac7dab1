// Volumes in the world: cached matrices, moving and turning, and what keeps clip box and scale sane.
#include "volume/placement.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <string>
#include <utility>

#include "core/matrix.h"
#include "core/paths.h"

voxelfield* voxel_make_matrix(voxelfield* v) {
  for (int i = 0; i < 3; ++i) {
    for (int k = 0; k < 3; ++k) {
      const double turn = v->turn[3 * i + k];
      v->w2v[3 * i + k] = v->w2v_t[3 * k + i] = turn / v->scale[i];
      v->v2w_t[3 * i + k] = v->v2w[3 * k + i] = v->scaled_turn[3 * i + k] = turn * v->scale[i];
      v->turn_cache[3 * i + k] = turn;
    }
  }
  return v;
}

static constexpr double identity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

const double* volume_patient_axes(const voxelfield& volume) {
  return volume.has_orientation ? volume.orientation : volume.turn;
}

affine_map world_to_patient(const voxelfield& volume) {
  if (!volume.has_orientation) return moved_by(vector_of(volume.patient_shift));
  double back[9];
  matrix_invert(volume.turn, back);
  if (!std::isfinite(std::accumulate(back, back + 9, 0.0)))
    return moved_by({0, 0, 0});  // there is no way back
  affine_map map = {.matrix = {}, .offset = vector_of(volume.patient_shift)};
  for (int i = 0; i < 9; ++i) {
    for (int axis = 0; axis < 3; ++axis)
      map.matrix[i] += volume.orientation[3 * axis + i / 3] * back[i % 3 * 3 + axis];
  }
  return map;
}

// In millimetres; 0 when the volume tells no length.
static double unit_length(const voxelfield& volume) {
  const std::string unit = volume.metadata ? volume.metadata->physicalsize_unit : "";
  return unit == "mm" ? 1 : unit == "um" ? 0.001 : 0;
}

void volume_take_unit(voxelfield* volume, const voxelfield& other) {
  const double from = unit_length(*volume), to = unit_length(other);
  if (from == to || from == 0 || to == 0) return;
  for (double* const lengths : {volume->scale, volume->offset, volume->patient_shift})
    for (int axis = 0; axis < 3; ++axis) lengths[axis] *= from / to;
  voxel_make_matrix(volume);
}

void volume_set_patient_place(voxelfield* volume, const vector3& place) {
  const vector3 shift = place - world_to_patient(*volume).turn(vector_of(volume->offset));
  volume->patient_shift[0] = shift.x;
  volume->patient_shift[1] = shift.y;
  volume->patient_shift[2] = shift.z;
}

void volume_merge_voxels(voxelfield* volume, int axis, int count) {
  vector3 middle = {};
  (axis == 0 ? middle.x : axis == 1 ? middle.y : middle.z) = (count - 1) / 2.0;
  // No file holds such slices.
  if (axis == 2 && count > 1 && volume->metadata) volume_metadata_erase_var(volume->metadata, "Data/Path");
  volume_set_patient_place(volume, world_to_patient(*volume)(voxel_to_world(*volume)(middle)));
  volume->scale[axis] *= count;
  if (volume->metadata) volume->metadata->physicalsize[axis] *= count;
  voxel_make_matrix(volume);
}

void volume_swap_axes(voxelfield* volume, int i, int j) {
  for (double* const lengths : {volume->scale, volume->metadata->physicalsize})
    std::swap(lengths[i], lengths[j]);
  for (double* const axes : {volume->turn, volume->orientation})
    std::swap_ranges(axes + 3 * i, axes + 3 * i + 3, axes + 3 * j);
  voxel_make_matrix(volume);
}

voxelfield* volume_turned(voxelfield* volume) {
  double back[9], change[9], orientation[9];
  for (int i = 0; i < 9; ++i) back[i] = volume->turn_cache[i % 3 * 3 + i / 3];
  matrix_mult(3, 3, volume->turn, 3, 3, back, change);
  matrix_mult(3, 3, change, 3, 3, volume->orientation, orientation);
  std::copy_n(orientation, 9, volume->orientation);
  return voxel_make_matrix(volume);
}

void voxel_turn_matrix_init(voxelfield* volume) {
  std::copy_n(identity, 9, volume->turn);
  voxel_make_matrix(volume);
}

affine_map voxel_to_world(const voxelfield& volume) {
  affine_map map = {.matrix = {}, .offset = vector_of(volume.offset)};
  std::copy_n(volume.v2w, 9, map.matrix);
  return map;
}

affine_map world_to_voxel(const voxelfield& volume) { return inverse(voxel_to_world(volume)); }

vector3 volume_axes_along(const voxelfield& volume, const vector3& direction) {
  const auto along = [&](int axis) {
    const vector3 step = {volume.v2w[axis], volume.v2w[3 + axis], volume.v2w[6 + axis]};
    const double size = length(step);
    return size > 0 ? dot(step, direction) / size : 0;
  };
  return {along(0), along(1), along(2)};
}

int volume_checkclip(voxelfield* volume) {
  for (int i = 0; i < volume->dimensions; ++i) {
    int32_t& min = volume->clip.min[i];
    int32_t& max = volume->clip.max[i];
    if (min > max) std::swap(min, max);
    if (min == max && max < INT32_MAX) ++max;
    min = std::clamp(min, 0, std::max(volume->size[i] - 1, 0));
    max = std::clamp(max, 1, std::max(volume->size[i], 1));
  }
  return 0;
}

// ---- Moving and turning ----

static void transform(const double* matrix, const double* vector, double* result) {
  matrix_mult(3, 3, matrix, 1, 3, vector, result);
}

int volume_move(voxelfield* volume, const double* vector) {
  for (int i = 0; i < 3; ++i) volume->offset[i] += vector[i];
  voxel_make_matrix(volume);
  volume->changed |= VOLUME_CHANGED;
  return 0;
}

bool volume_lies_as_in_patient(const voxelfield& volume) {
  const affine_map to_patient = world_to_patient(volume);
  for (int i = 0; i < 9; ++i)
    if (!(std::fabs(to_patient.matrix[i] - identity[i]) < 0.01)) return false;
  return true;
}

// For commands, which turn a volume as a whole, before they move it: its place in the patient turns about the
// same centre, whatever file it came from. Oblique slices from DICOM files lie elsewhere there, and turn
// about the same voxel.
static void turn_with_place(voxelfield* volume) {
  const affine_map before = voxel_to_world(*volume), to_voxel = world_to_voxel(*volume);
  volume_turned(volume);
  const vector3 corner = vector_of(volume->offset);
  const affine_map to_patient = world_to_patient(*volume);
  const vector3 told = volume_lies_as_in_patient(*volume) ? to_voxel.turn(to_patient(corner) - corner)
                                                          : vector3{0.5, 0.5, 0.5};
  const vector3 way = to_patient.turn(voxel_to_world(*volume).turn(told) - before.turn(told));
  volume->patient_shift[0] += way.x;
  volume->patient_shift[1] += way.y;
  volume->patient_shift[2] += way.z;
}

// The voxel that lies at the centre stays there.
void volume_turn_by(voxelfield* volume, const double* centre, const double* turn) {
  double inverse[9], from_origin[3], voxel[3], turned[9], moved[3];
  matrix_invert(volume->v2w, inverse);
  for (int i = 0; i < 3; ++i) from_origin[i] = centre[i] - volume->offset[i];
  transform(inverse, from_origin, voxel);
  matrix_mult(3, 3, volume->turn, 3, 3, turn, turned);
  std::copy_n(turned, 9, volume->turn);
  turn_with_place(volume);
  transform(volume->v2w, voxel, moved);
  for (int i = 0; i < 3; ++i) volume->offset[i] = centre[i] - moved[i];
}

// The other way round than volume_transform with the map of these angles, which the commands use.
int volume_turn(voxelfield* volume, const double* centre, double a, double b, double c) {
  double turn[9];
  matrix_make_turnmatrix(a, b, c, turn);
  volume_turn_by(volume, centre, turn);
  return 0;
}

void volume_transform(voxelfield* volume, const affine_map& map) {
  for (size_t i = 0; i < 3; ++i) {
    const vector3 axis = map.turn(vector_of(volume->turn + 3 * i));
    volume->turn[3 * i] = axis.x;
    volume->turn[3 * i + 1] = axis.y;
    volume->turn[3 * i + 2] = axis.z;
  }
  turn_with_place(volume);
  const vector3 offset = map(vector_of(volume->offset));
  volume->offset[0] = offset.x;
  volume->offset[1] = offset.y;
  volume->offset[2] = offset.z;
  volume->changed |= VOLUME_CHANGED;
}

// ---- Sizes that files get wrong ----

static constexpr double smallest_size = 1e-6;

// Sets lengths that are too small to a default. Names those worth a warning in `axes`: a single slice needs
// no thickness. False when all were fine.
static bool repair_lengths(double* lengths, double replacement, bool single_slice, std::string* axes) {
  bool repaired = false;
  for (int i = 0; i < 3; ++i) {
    if (lengths[i] >= smallest_size) continue;
    lengths[i] = replacement;
    repaired = true;
    if (i < 2 || !single_slice) *axes += "xyz"[i];
  }
  return repaired;
}

int voxelfield_checkphysicalsize(voxelfield* volume) {
  if (!volume || !volume->metadata) return 1;
  volume_metadata& meta = *volume->metadata;
  const bool single_slice = volume->size[2] <= 1;
  std::string axes;
  bool repaired = repair_lengths(meta.physicalsize, 0, single_slice, &axes);
  if (!axes.empty()) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_WARNING,
                 "%s: Physicalsize too small for axis %s - setting to 0mm.\n", volume->name, axes.c_str());
    const ef_vector everywhere = ef_vector_all(-1);
    volume_metadata_addto_var(&meta, "Volume/Warnings", "No size information", &everywhere);
    std::fill_n(meta.physicalsize, 3, 1.0);
    zt_strncpy(meta.physicalsize_unit, "px", sizeof meta.physicalsize_unit);
    meta.physicalsize_for[0] = 0;
  }
  axes.clear();
  repaired |= repair_lengths(volume->scale, 1, single_slice, &axes);
  if (!axes.empty()) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_WARNING, "%s: Scale too small for axis %s - setting to 1mm.\n",
                 volume->name, axes.c_str());
  }
  voxel_make_matrix(volume);
  return repaired;
}
