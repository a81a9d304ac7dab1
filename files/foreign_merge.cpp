// Merging volumes of other programs by place. Their voxels often run otherwise: DICOM has the front first,
// most NIfTI files the back. Labels may cover a part of the scan only, or have larger voxels.
#include <algorithm>
#include <climits>
#include <cmath>
#include <list>
#include <mutex>
#include <optional>

#include "core/file_numbers.h"
#include "core/grey_scale.h"
#include "core/matrix.h"
#include "core/parallel.h"
#include "files/field_merge.h"
#include "files/standard_planes.h"
#include "files/table.h"
#include "volume/placement.h"
#include "volume/sets.h"
#include "volume/volume_object.h"
#include "volume/voxels.h"

namespace {

int refuse(int result, const char* message, const char* path) {
  debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, message, path);
  return result;
}

// From the voxels of a volume to those of another one that lie at the same place in the patient.
affine_map way_in_patient(const voxelfield& volume, const voxelfield& other) {
  const affine_map patient_to_world = inverse(world_to_patient(other));
  const auto in_other = [&](const vector3& voxel) {
    const vector3 place = world_to_patient(volume)(voxel_to_world(volume)(voxel));
    return world_to_voxel(other)(patient_to_world(place));
  };
  const vector3 start = in_other({0, 0, 0});
  const vector3 x = in_other({1, 0, 0}) - start, y = in_other({0, 1, 0}) - start,
                z = in_other({0, 0, 1}) - start;
  return {{x.x, y.x, z.x, x.y, y.y, z.y, x.z, y.z, z.z}, start};
}

// Whether an axis of one volume is that of the other: 1, or -1 when it runs backwards, or 0. Programs differ
// in what they tell of slices from a tilted gantry.
int same_axis(const voxelfield& volume, int own, const voxelfield& other, int axis) {
  const double cosine =
      dot(vector_of(volume_patient_axes(volume) + 3 * own), vector_of(volume_patient_axes(other) + 3 * axis));
  const bool same = std::fabs(cosine) > 0.85 && volume.size[own] == other.size[axis] &&
                    std::fabs(volume.scale[own] / other.scale[axis] - 1) < 0.25;
  return !same ? 0 : cosine > 0 ? 1 : -1;
}

// The way between the voxels of the same scan, however they run; nothing when the first one of the other
// volume lies in no corner of this one. Some programs tell the corner of a voxel in place of its middle.
std::optional<affine_map> way_in_scan(const voxelfield& volume, const voxelfield& other) {
  const vector3 place = way_in_patient(other, volume).offset;
  const double first[] = {place.x, place.y, place.z};
  affine_map way = {};
  double start[3];
  for (int axis = 0; axis < 3; ++axis) {
    int own = 0;
    while (own < 3 && !same_axis(volume, own, other, axis)) ++own;
    if (own == 3) return {};
    const int step = same_axis(volume, own, other, axis), last = volume.size[own] - 1;
    if (!(std::fabs(first[own] - (step > 0 ? 0 : last)) < 0.51)) return {};
    way.matrix[3 * axis + own] = step;
    start[axis] = step > 0 ? 0 : last;
  }
  way.offset = vector_of(start);
  return way;
}

// Nothing when one of them does not tell where it lies. The other one gets the unit of the volume, unless its
// file has the same numbers: older ones of micrometres did not tell so.
std::optional<affine_map> way_between(const voxelfield& volume, voxelfield& other) {
  if (!volume_has_sides(volume) || !volume_has_sides(other)) return {};
  if (const auto in_scan = way_in_scan(volume, other)) return in_scan;
  volume_take_unit(&other, volume);
  if (const auto in_scan = way_in_scan(volume, other)) return in_scan;
  const vector3 told = world_to_patient(other)(vector_of(other.offset));
  if (length(told) < 1e-5) return {};  // written by programs that know no place
  return way_in_patient(volume, other);
}

struct foreign_volume {
  std::list<loaded_volume> volumes;
  affine_map way;  // to its voxels from those of the volume that gets them

  voxelfield& get() { return *volumes.front().data.get(); }
};

int read_foreign(volume_source& source, const char* path, const voxelfield& volume, foreign_volume* found) {
  const volume_format* const format = source.stream() ? find_volume_format(source.type()) : nullptr;
  if (!format) return FILE_NOT_OPENED_TO_LOAD;
  const int result = format->read(source.input(), path, &found->volumes);
  if (result != 0) return result;
  if (!source.arrived_whole()) return FILE_BAD_FORMAT;
  voxelfield& other = found->get();
  const std::optional<affine_map> way = way_between(volume, other);
  if (!way && !std::equal(other.size.v, other.size.v + 3, volume.size.v))
    return refuse(FILE_OTHER_SIZE, "%s: Cannot merge if size doesn't match.\n", path);
  found->way = way.value_or(moved_by({0, 0, 0}));
  return 0;
}

// What a merge has met.
struct merged_values {
  bool any = false;               // else the volumes lie beside each other
  int least = INT_MAX, most = 0;  // of those that were taken

  void add(const merged_values& more) {
    any |= more.any;
    least = std::min(least, more.least);
    most = std::max(most, more.most);
  }
};

// Each voxel gets the nearest one of the other volume, unless its class is protected; those beside that stay.
// All is taken by value: what bytes are written to might be any of it else, and be read again for each voxel.
template <class From, class To, class Combine>
merged_values merge_slices(const voxels<From> from, const affine_map way, const voxels<To> to,
                           const uint8_t* classes, const Combine combine, int64_t first, int64_t last) {
  const vector3 half = {0.4999, 0.4999, 0.4999};  // noise must not decide where two are equally near
  const vector3 step = way.turn({1, 0, 0});
  const auto inside = [](double place, int size) { return place >= 0 && place < size; };
  merged_values merged;
  size_t voxel = first * to.slice_size();
  for (int64_t z = first; z < last; ++z) {
    for (int y = 0; y < to.height; ++y) {
      const vector3 start = way({0, static_cast<double>(y), static_cast<double>(z)}) + half;
      for (int x = 0; x < to.width; ++x, ++voxel) {
        const vector3 at = start + x * step;
        if (!inside(at.x, from.width) || !inside(at.y, from.height) || !inside(at.z, from.depth)) continue;
        merged.any = true;
        if (is_protected(classes, voxel)) continue;
        const From value = from(static_cast<int>(at.x), static_cast<int>(at.y), static_cast<int>(at.z));
        merged.least = std::min<int>(merged.least, value);
        merged.most = std::max<int>(merged.most, value);
        to.data[voxel] = combine(to.data[voxel], value);
      }
    }
  }
  return merged;
}

template <class From, class To, class Combine>
merged_values merge_nearest(const voxels<From>& from, const affine_map& way, const voxels<To>& to,
                            const uint8_t* classes, const Combine& combine) {
  merged_values all;
  std::mutex lock;
  parallel_slabs(to.depth, [&](int64_t first, int64_t last, int) {
    const merged_values part = merge_slices(from, way, to, classes, combine, first, last);
    const std::lock_guard guard(lock);
    all.add(part);
  });
  return all;
}

}  // namespace

bool is_foreign(const volume_source& source) { return source.is_or_was({MAGIC_ANALYZE, MAGIC_ITK}); }

int merge_foreign_labels(volume_source& source, const char* path, int rule) {
  extrafield* const field = volume_getfield_checksize_defpath("Class", EF_U8);
  if (!field) return FILE_NO_FIELD;
  foreign_volume map;
  const int result = read_foreign(source, path, *curvoxelfield, &map);
  if (result != 0) return result;
  const number_range labels = volume_numbers(map.get());
  if (map.get().type & VOL_WITHOUT_GREYS || labels.lowest < -0.5 || labels.highest >= 255.5)
    return refuse(FILE_BAD_FORMAT, "%s has labels that are no classes from 0 to 255.\n", path);
  merged_values merged;
  // Labels of a series come to their times, those without times to the first.
  ef_vector position, common;
  std::ranges::transform(field->size.v, map.get().size.v, common.v, std::ranges::min);
  do {
    const auto from = volume_block<uint16_t>(&map.get(), "Norm", position);
    const voxels<uint8_t> to = {static_cast<uint8_t*>(extrafield_block(field, position)), field->size[0],
                                field->size[1], field->size[2]};
    with_merge_rule<uint8_t>(rule, [&](auto combine) {
      merged.add(merge_nearest(from, map.way, to, to.data,
                               [combine, scale = volume_scale(map.get())](uint8_t current, uint16_t grey) {
                                 return combine(current, static_cast<uint8_t>(scale.number(grey) + 0.5));
                               }));
    });
  } while (ef_vector_next(&position, 3, ef_vector_null, common));
  if (!merged.any) return refuse(FILE_OTHER_SIZE, "%s lies beside the volume.\n", path);
  field_merged(field);
  return 0;
}

int merge_foreign_voxels(volume_source& source, const char* path, voxelfield* volume) {
  foreign_volume other;
  const int result = read_foreign(source, path, *volume, &other);
  if (result != 0) return result;
  const bool colours = volume->type == VOL_RGB;  // they fill the classes, too
  if (colours != (other.get().type == VOL_RGB))
    return refuse(FILE_BAD_FORMAT, "%s: Cannot merge colours with grey values.\n", path);
  const grey_scale from_scale = volume_scale(other.get()), to_scale = volume_scale(*volume);
  const grey_coder code(from_scale, to_scale);
  merged_values merged;
  for_each_block(*volume, [&](const ef_vector& position, size_t) {
    const auto from = volume_block<uint16_t>(&other.get(), "Norm", position);
    const auto to = volume_block<uint16_t>(volume, "Norm", position);
    const auto classes = volume_block<uint8_t>(volume, "Class", position);
    if (!from || !to) return;
    merged.add(merge_nearest(from, other.way, to, colours ? nullptr : classes.data,
                             [code](uint16_t, uint16_t grey) { return code(grey); }));
    // Rays pass over empty space, as VOL_PAD makes it, and must see what has come into it.
    if (const auto depths = volume_block<uint8_t>(volume, "Depth", position))
      merge_nearest(from, other.way, depths, colours ? nullptr : classes.data,
                    [](uint8_t depth, uint16_t) { return static_cast<uint8_t>(depth == 1 ? 0 : depth); });
    if (colours && classes)
      merge_nearest(volume_block<uint8_t>(&other.get(), "Class", position), other.way, classes, nullptr,
                    [](uint8_t, uint8_t value) { return value; });
  });
  if (!merged.any) return refuse(FILE_OTHER_SIZE, "%s lies beside the volume.\n", path);
  standard_planes(volume).mark_changed();
  volume->changed |= VOLUME_CHANGED;
  update_volume_object(volume);
  const auto fits = [&](int grey) {
    const double own = (from_scale.number(grey) - to_scale.intercept) / to_scale.slope;
    return own > -1 && own < largest_grey + 1;
  };
  const bool taken = !colours && merged.least <= merged.most;
  if (taken && !(fits(merged.least) && fits(merged.most))) return MERGED_CUT;
  return tell_of_lost_differences(other.get(), path) ? LOADED_COARSE : LOADED_VOLUME;
}
