#include "volume/join.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <new>
#include <optional>
#include <utility>
#include <vector>

#include "core/file_numbers.h"
#include "core/grey_scale.h"
#include "core/paths.h"
#include "volume/field_storage.h"
#include "volume/placement.h"
#include "volume/reshape.h"
#include "volume/volume_list.h"

namespace {

// ---- Voxels ----

// Members must have all fields that the target has: what they lack is as in a new volume.
bool complete_fields(voxelfield* target, voxelfield* member) {
  return each_standard_field(target, [member](const extrafield*, const standard_field& kind) {
    return extrafield_get_byname(&member->fields, kind.name) || volume_add_field(member, kind);
  });
}

// Blocks that fit the target as a whole change places with those there; nothing is copied.
void exchange_planes(extrafield* target, extrafield* source, const ef_vector& position) {
  const field_layout layout(*target);
  const size_t first = layout.plane(position);
  box_walk walk(source->size, 3, 8, 0);
  for (size_t plane = 0; plane < source->plane_count; ++plane, ++walk) {
    std::swap(target->planes[first + layout.plane(*walk)], source->planes[plane]);
  }
  extrafield_changed(target);
}

// Puts the voxels of a volume that is about to end at the position in the target.
int move_into(voxelfield* target, voxelfield* member, const ef_vector& position) {
  const bool whole = std::equal(target->size.v, target->size.v + 3, member->size.v);
  if (!whole) return voxel_copy_into(target, member, &position);
  each_standard_field(target, [&](extrafield* field, const standard_field& kind) {
    exchange_planes(field, extrafield_get_byname(&member->fields, kind.name), position);
  });
  return 0;
}

// ---- Grey values ----

// Those of each scan may stand for numbers in a way of their own, as in every PET, or for themselves. Joined
// ones need a common way; nothing when they have one. Placeholders get it when their slices are read.
std::optional<grey_scale> shared_scale(std::span<voxelfield* const> members) {
  const auto has_numbers = [](voxelfield* member) {
    return !(member->flags & VOL_NOTLOADED) && !(member->type & VOL_WITHOUT_GREYS) && volume_greys(*member);
  };
  const auto differ = [](const voxelfield* a, const voxelfield* b) {
    return volume_scale(*a) != volume_scale(*b);
  };
  if (!std::ranges::all_of(members, has_numbers) ||
      std::ranges::adjacent_find(members, differ) == members.end())
    return {};
  number_range all = {HUGE_VAL, -HUGE_VAL};
  for (const voxelfield* member : members) {
    const number_range numbers = volume_numbers(*member);
    all = {std::min(all.lowest, numbers.lowest), std::max(all.highest, numbers.highest),
           all.whole && numbers.whole};
  }
  return scale_for(all.lowest, all.highest, all.whole);
}

// ---- Geometry ----

void inherit_flags(voxelfield* target, const voxelfield* member) {
  target->flags |= member->flags & (VOL_NOTLOADED | VOL_SELECTED | VOL_NONSPATIAL);
}

// Lets a volume lie where the other one does.
void inherit_placement(voxelfield* target, const voxelfield* source) {
  voxel_attribute_copy(target, source);
  target->group = 0;
  target->clip = {ef_vector_null, target->size};
  zt_strncpy(target->FrameOfReference, source->FrameOfReference, sizeof target->FrameOfReference);
  copy_scales(target->metadata, *source->metadata);
}

// ---- Growing ----

bool fits(const voxelfield* a, const voxelfield* b, int dimension) {
  if ((a->type ^ b->type) & VOL_WITHOUT_GREYS) return false;
  for (int i = 0; i < 8; ++i) {
    if (i != dimension && a->size[i] != b->size[i]) return false;
  }
  return true;
}

int grow(voxelfield* volume, int dimension, int64_t extent) {
  const ef_vector old_size = volume->size;
  ef_vector size = old_size;
  if (extent > INT32_MAX) return -1;
  size[dimension] = static_cast<int32_t>(extent);
  if (voxel_reallocate_field(volume, &size) != 0) return -1;
  return voxel_copyup(volume, &old_size);
}

// Values for all positions along a dimension become values for those that the volume takes in a larger one.
void place_metadata(volume_metadata* store, int dimension, int first, int extent) {
  volume_metadata_shift(store, dimension, first);
  volume_metadata_expand(store, dimension, first, first + extent);
}

void add_metadata(volume_metadata* target, const volume_metadata* source) {
  volume_metadata_copy(target, source, nullptr, nullptr, nullptr, nullptr);
}

}  // namespace

static void read_attributes(voxelfield* volume) {
  volume_metadata_consolidate(volume->metadata, &volume->size);
  for (const char* any : {"Dicom/*", "**Dicom/*"}) {
    if (volume_metadata_get_var_byname_old(volume->metadata, any, nullptr) != 0) continue;
    voxel_getfromvars(volume, 1);
    break;
  }
}

void volume_follow_metadata(voxelfield* volume) {
  read_attributes(volume);
  voxelfield_checkphysicalsize(volume);
}

void volume_follow_metadata_in_place(voxelfield* volume) {
  volume_metadata& store = *volume->metadata;
  const volume_metadata before = store;
  voxelfield elsewhere = *volume;  // with the same metadata
  read_attributes(&elsewhere);
  volume->flags = elsewhere.flags;
  std::copy_n(elsewhere.FrameOfReference, sizeof elsewhere.FrameOfReference, volume->FrameOfReference);
  std::copy_n(before.physicalsize, 3, store.physicalsize);
  std::copy_n(before.physicalsize_unit, sizeof before.physicalsize_unit, store.physicalsize_unit);
  std::copy_n(before.physicalsize_for, sizeof before.physicalsize_for, store.physicalsize_for);
  if (!(volume->flags & VOL_NOTLOADED)) {
    store.hu_factor = before.hu_factor;
    store.hu_offset = before.hu_offset;
    std::copy_n(before.hu_unit, sizeof before.hu_unit, store.hu_unit);
  }
  voxelfield_checkphysicalsize(volume);
}

static vector3 place_of_slice(const voxelfield& volume, int z) {
  return world_to_patient(volume)(voxel_to_world(volume)({0, 0, static_cast<double>(z)}));
}

// From a single slice to the next one in the patient, when the other volume's last one is so many behind it.
// 0: nobody knows.
static vector3 slice_step(const voxelfield& slice, const voxelfield& other, int64_t slices) {
  if (slices < 1 || slice.size[2] > 1 || slice.has_orientation != other.has_orientation) return {};
  return (1.0 / static_cast<double>(slices)) *
         (place_of_slice(other, other.size[2] - 1) - place_of_slice(slice, 0));
}

// A single slice knows how thick it is, not how far it is to the next one and on which side that lies.
static void set_slice_step(voxelfield* volume, vector3 step) {
  const double* const rows = volume_patient_axes(*volume);
  const vector3 normal = unit_vector(cross(vector_of(rows), vector_of(rows + 3)));
  const double along = dot(normal, step);
  if (!(std::fabs(along) > 0.1 * length(step) + 1e-5)) return;  // they lie in one plane
  if (!volume->has_orientation) step = along * normal;          // axes in the world are at right angles
  const double distance = length(step);
  const vector3 place = place_of_slice(*volume, 0);
  if (dot(vector_of(rows + 6), step) < 0)
    std::transform(volume->turn + 6, volume->turn + 9, volume->turn + 6, std::negate<>());
  const double direction[] = {step.x / distance, step.y / distance, step.z / distance};
  std::copy_n(direction, 3, volume->orientation + 6);
  volume->scale[2] = volume->metadata->physicalsize[2] = distance;
  volume_set_patient_place(volume, place);
  voxel_make_matrix(volume);
}

int volumes_join(voxelfield* target, std::span<voxelfield* const> members, int dimension) {
  const int first = target->size[dimension];
  int64_t extent = first;
  int dimensions = std::max(target->dimensions, dimension + 1);
  for (const voxelfield* member : members) {
    if (!fits(target, member, dimension)) return -1;
    extent += member->size[dimension];
    dimensions = std::max(dimensions, member->dimensions);
  }
  for (voxelfield* member : members) {
    if (!complete_fields(target, member)) throw std::bad_alloc();
  }
  std::vector<voxelfield*> all = {target};
  all.insert(all.end(), members.begin(), members.end());
  const std::optional<grey_scale> scale = shared_scale(all);
  const bool slices = dimension == 2 && !members.empty();
  const vector3 step = slices ? slice_step(*target, *members.back(), extent - 1) : vector3{};
  const ef_vector old_size = target->size;
  const int old_dimensions = target->dimensions;
  if (voxel_redim_field(target, dimensions) != 0 || grow(target, dimension, extent) != 0) {
    voxel_redim_field(target, old_dimensions);
    throw std::bad_alloc();
  }

  if (scale) volume_rescale(target, ef_vector_null, old_size, volume_scale(*target), *scale);
  volume_metadata_expand(target->metadata, dimension, 0, first);
  ef_vector position;
  position[dimension] = first;
  for (voxelfield* member : members) {
    const int size = member->size[dimension];
    place_metadata(member->metadata, dimension, position[dimension], size);
    add_metadata(target->metadata, member->metadata);
    voxel_redim_field(member, dimensions);
    move_into(target, member, position);
    if (scale) volume_rescale(target, position, member->size, volume_scale(*member), *scale);
    extrafield_del_all(&member->fields);
    inherit_flags(target, member);
    position[dimension] += size;
  }
  volumes_destroy(members);
  if (scale) volume_set_scale(target, *scale);
  set_slice_step(target, step);
  volume_follow_metadata_in_place(target);
  target->changed |= VOLUME_CHANGED;
  volume_data_changed();
  return 0;
}

int voxel_join_fields(voxelfield* a, voxelfield* b, int dimension) {
  if (!a || !b || a == b || a->dimensions != b->dimensions || dimension < 0 || dimension >= a->dimensions ||
      !fits(a, b, dimension) || !complete_fields(a, b)) {
    return -1;
  }
  const std::optional<grey_scale> scale = shared_scale(std::array{a, b});
  const ef_vector old_size = a->size;
  const int first = old_size[dimension], size = b->size[dimension];
  const vector3 step = slice_step(*a, *b, dimension == 2 ? size : 0);
  if (grow(a, dimension, int64_t{first} + size) != 0) return -1;
  ef_vector position;
  position[dimension] = first;
  if (voxel_copy_into(a, b, &position) != 0) return -1;
  if (scale) {
    volume_rescale(a, ef_vector_null, old_size, volume_scale(*a), *scale);
    volume_rescale(a, position, b->size, volume_scale(*b), *scale);
  }

  volume_metadata_expand(a->metadata, dimension, 0, first);
  volume_metadata copy;
  add_metadata(&copy, b->metadata);
  place_metadata(&copy, dimension, first, size);
  add_metadata(a->metadata, &copy);
  volume_metadata_destroy(&copy);
  if (scale) volume_set_scale(a, *scale);
  set_slice_step(a, step);
  volume_follow_metadata_in_place(a);
  inherit_flags(a, b);
  a->changed |= VOLUME_CHANGED;
  volume_data_changed();
  return 0;
}

int voxel_join_selected_fields(int dimension) {
  if (dimension < 0 || dimension > 7) return -1;
  std::vector<voxelfield*> selected;
  for (voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    if (volume->selnum > 0) selected.push_back(volume);
  }
  std::ranges::stable_sort(selected, {}, &voxelfield::selnum);
  if (selected.empty() || selected[0]->selnum != 1) return -1;
  // One that was joined before is still the first: others would become a part of it, or it of them.
  if (std::ranges::adjacent_find(selected, {}, &voxelfield::selnum) != selected.end()) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "Two volumes are selected by the same number.\n");
    return -1;
  }
  return volumes_join(selected[0], std::span(selected).subspan(1), dimension);
}

static ef_vector stack_position(const voxelfield* member) {
  ef_vector position = member->grouppos;
  return *ef_vector_max(&position, &ef_vector_null);
}

// Would two of them give the same voxels? Imports have thousands of slices: only those of one place are
// compared.
static bool overlap(const std::vector<voxelfield*>& members) {
  struct slice {
    ef_vector at;  // its first voxel in the stack
    const voxelfield* of;
  };
  std::vector<slice> slices;
  for (const voxelfield* member : members) {
    box_walk walk(member->size, 2, 8, 0);
    for (size_t left = box_walk::count(member->size, 2, 8); left > 0; --left, ++walk) {
      slice& next = slices.emplace_back(slice{stack_position(member), member});
      for (int i = 2; i < 8; ++i) next.at[i] += (*walk)[i];
    }
  }
  std::ranges::sort(slices, [](const slice& a, const slice& b) {
    return std::lexicographical_compare(a.at.v + 2, a.at.v + 8, b.at.v + 2, b.at.v + 8);
  });
  const auto cover_each_other = [](const slice& a, const slice& b, int axis) {
    return a.at[axis] < b.at[axis] + b.of->size[axis] && b.at[axis] < a.at[axis] + a.of->size[axis];
  };
  for (size_t i = 0; i < slices.size(); ++i) {
    const slice& a = slices[i];
    for (size_t j = i + 1; j < slices.size() && std::equal(a.at.v + 2, a.at.v + 8, slices[j].at.v + 2); ++j)
      if (cover_each_other(a, slices[j], 0) && cover_each_other(a, slices[j], 1)) return true;
  }
  return false;
}

voxelfield* volumes_stack(const char* name, const std::vector<voxelfield*>& members) {
  if (members.empty()) return nullptr;
  ef_vector size = ef_vector_all(1);
  for (const voxelfield* member : members) {
    const ef_vector position = stack_position(member);
    ef_vector_max(&size, &member->size);
    ef_vector_max1(&size, &position);
  }
  // A member that is larger than one along a dimension of the stack would cover its neighbours.
  for (const voxelfield* member : members) {
    for (int i = 0; i < 8; ++i) {
      if (int64_t{stack_position(member)[i]} + member->size[i] > size[i]) return nullptr;
    }
  }
  if (overlap(members)) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "Volumes for %s lie at the same position.\n", name);
    return nullptr;
  }
  voxelfield* const stack = voxelfield_create(name, &size, std::max(ef_vector_finddim(&size), 3), 0);
  if (!stack) return nullptr;
  for (voxelfield* member : members) {
    if (complete_fields(stack, member) && voxel_redim_field(member, stack->dimensions) == 0) continue;
    voxelfield_destroy(stack);
    return nullptr;
  }
  const std::optional<grey_scale> scale = shared_scale(members);
  const auto depth = [](const voxelfield* member) { return stack_position(member)[2]; };
  const auto [first, last] = std::ranges::minmax(members, {}, depth);
  const vector3 step = slice_step(*first, *last, int64_t{depth(last)} + last->size[2] - 1 - depth(first));
  const ef_vector place = stack_position(first);
  inherit_placement(stack, first);
  // DICOM tells how its files lie. Volumes may lie otherwise by now.
  const bool is_dicom = first->flags & VOL_NOTLOADED && *metadata_text(first->metadata, "Dicom/(0020,0032)*");
  for (voxelfield* member : members) {
    const ef_vector position = stack_position(member);
    for (int i = 0; i < 8; ++i) {
      if (stack->size[i] == member->size[i]) continue;
      place_metadata(member->metadata, i, position[i], member->size[i]);
    }
    add_metadata(stack->metadata, member->metadata);
    move_into(stack, member, position);
    if (scale) volume_rescale(stack, position, member->size, volume_scale(*member), *scale);
    extrafield_del_all(&member->fields);
    inherit_flags(stack, member);
  }
  volumes_destroy(members);
  if (scale) volume_set_scale(stack, *scale);
  if (is_dicom) {
    volume_follow_metadata(stack);
  } else {
    set_slice_step(stack, step);
    const vector3 corner = voxel_to_world(*stack)(
        {-static_cast<double>(place[0]), -static_cast<double>(place[1]), -static_cast<double>(place[2])});
    stack->offset[0] = corner.x;
    stack->offset[1] = corner.y;
    stack->offset[2] = corner.z;
    volume_follow_metadata_in_place(stack);
  }
  stack->changed = VOLUME_CHANGED;
  return stack;
}

int voxelfield_joingroup(const char* name, int lowest, int highest) {
  std::vector<voxelfield*> members;
  for (voxelfield* volume = voxelfieldroot; volume; volume = volume->next) {
    if (volume->group < lowest || volume->group > highest) continue;
    members.push_back(volume);
    if ((volume->type ^ members[0]->type) & VOL_WITHOUT_GREYS) return -1;
  }
  return volumes_stack(name, members) ? 0 : -1;
}
