// How volumes begin and end: the record, its standard fields and what is derived from the sizes.
#include "volume/voxelfield.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>
#include <new>
#include <unordered_set>
#include <utility>

#include "core/big_memory.h"
#include "core/dicom_uid.h"
#include "core/paths.h"
#include "volume/linked_list.h"
#include "volume/placement.h"
#include "volume/volume_list.h"
#include "volume/volume_names.h"
#include "volume/volume_object.h"
#include "volume/volume_vars.h"

const bitname vol_type_bitnames[] = {
    {"Normal", VOL_NORMAL}, {"RGB", VOL_RGB}, {"Capsule", VOL_CAPSULE}, {"NormRGB", VOL_NORMRGB}, {}};
const bitname vol_flags_bitnames[] = {
    {"NonSpatial", VOL_NONSPATIAL}, {"Selected", VOL_SELECTED}, {"NotLoaded", VOL_NOTLOADED}, {}};

void voxelfield_base_init(voxelfield* record) {
  *record = voxelfield{};
  static std::atomic<uint64_t> latest = 0;
  record->number = ++latest;
  record->size = ef_vector_all(1);
  record->clip.max = ef_vector_all(1);
  zt_strncpy(record->name, "unnamed", sizeof record->name);
}

// ---- Data parts ----

void volume_fill_offsets(voxelfield* volume) {
  for (int y = 0; y < volume->size[1]; ++y) volume->rowoffs[y] = y * static_cast<size_t>(volume->mult[0]);
  for (int z = 0; z < volume->size[2]; ++z) volume->sliceoffs[z] = z * static_cast<size_t>(volume->mult[1]);
}

bool volume_set_size(voxelfield* volume, const ef_vector& size) {
  int64_t products[8], product = 1;
  for (int i = 0; i < 8; ++i) {
    if (__builtin_mul_overflow(product, size[i], &product)) return false;
    products[i] = product;
  }
  const size_t row_bytes = size[1] * sizeof(size_t), slice_bytes = size[2] * sizeof(size_t);
  if (!big_fits(row_bytes + slice_bytes)) return false;
  auto* const rows = static_cast<size_t*>(malloc(row_bytes));
  auto* const slices = static_cast<size_t*>(malloc(slice_bytes));
  if (!rows || !slices) {
    free(rows);
    free(slices);
    return false;
  }
  free(volume->rowoffs);
  free(volume->sliceoffs);
  volume->rowoffs = rows;
  volume->sliceoffs = slices;
  volume->size = size;
  volume->clip = {ef_vector_null, size};
  std::copy_n(products, 8, volume->mult);
  if (!memory_on_arrival::wanted()) volume_fill_offsets(volume);
  return true;
}

bool volume_add_field(voxelfield* volume, const standard_field& kind) {
  extrafield* const field = extrafield_alloc_dim(kind.name, kind.type, volume->dimensions, 3, volume->size.v);
  if (!field) return false;
  if (kind.fill && !memory_on_arrival::wanted()) extrafield_setbytes(field, kind.fill);
  extrafield_add(&volume->fields, field);
  return true;
}

static void remove_standard_fields(voxelfield* volume) {
  for (const standard_field& kind : standard_fields) {
    extrafield* const field = extrafield_get_byname(&volume->fields, kind.name);
    if (!field) continue;
    extrafield_del(&volume->fields, field);
    extrafield_free(field);
  }
}

static void set_defaults(voxelfield* volume) {
  std::fill_n(volume->offset, 3, 0.0);
  std::fill_n(volume->scale, 3, 1.0);
  voxel_turn_matrix_init(volume);
  constexpr double orientation[9] = {1, 0, 0, 0, 1, 0, 0, 0, -1};
  std::copy_n(orientation, 9, volume->orientation);
  std::fill_n(volume->patient_shift, 3, 0.0);
  volume->has_orientation = false;
  zt_strncpy(volume->series_uid, oid_get_new_series_id(), sizeof volume->series_uid);
  volume->grouppos = ef_vector_all(-1);
  volume->type = VOL_NORMAL;
  volume->flags = 0;
  volume->selnum = 0;
  volume->group = 0;
  for (int i = 0; i < 256; ++i) volume->classmap[i] = static_cast<uint8_t>(i);
}

// What could not be had, or null. The volume is then without sizes and fields.
static const char* allocate_parts(voxelfield* volume, int dimensions, ef_vector size, bool depth,
                                  bool classes) {
  const auto fail = [volume](const char* message) {
    remove_standard_fields(volume);
    return message;
  };
  if (dimensions < 3 || dimensions > 8 || *std::min_element(size.v, size.v + dimensions) < 1) {
    return "Sizes out of range.";
  }
  std::fill(size.v + dimensions, std::end(size.v), 1);
  volume->dimensions = dimensions;
  volume->size = size;
  if (depth && !volume_add_field(volume, field_depth)) return fail("Failed to malloc Depth field.");
  if (classes && !volume_add_field(volume, field_class)) return fail("Failed to malloc Class field.");
  if (!volume_add_field(volume, field_norm)) return fail("Failed to malloc Norm field.");
  if (!volume_set_size(volume, size)) return fail("");
  volume->metadata = new (std::nothrow) volume_metadata;
  if (!volume->metadata) return fail("Failed to malloc metadata helper.");
  volume_metadata_init(volume->metadata);
  volume_vars_bind_metadata(volume);
  set_defaults(volume);
  return nullptr;
}

static void release_parts(voxelfield* volume) {
  if (volume->metadata) {
    volume_vars_release_metadata(volume);
    volume_metadata_destroy(volume->metadata);
    delete volume->metadata;
  }
  volume->metadata = nullptr;
  free(volume->rowoffs);
  free(volume->sliceoffs);
  volume->rowoffs = volume->sliceoffs = nullptr;
  volume->clip = {};
  volume->size = ef_vector_null;
  std::fill(std::begin(volume->mult), std::end(volume->mult), 0);
  extrafield_del_all(&volume->fields);
  aliaslist_del_all(&volume->aliases);
}

void (*volume_emptied)(const voxelfield*);

void voxel_free_field(voxelfield* volume) {
  release_parts(volume);
  if (volume_emptied) volume_emptied(volume);
}

int voxel_allocate_field(voxelfield* volume, int dimensions, const ef_vector* size, int no_depth,
                         int no_class) {
  const ef_vector wanted = *size;  // perhaps the volume's own
  if (volume->metadata) voxel_free_field(volume);
  const char* const failure = allocate_parts(volume, dimensions, wanted, !no_depth, !no_class);
  if (!failure) return 0;
  debug_printf(LOG_SYS_VOLUME, LOG_SEV_ERROR, "voxel_allocate_field: %s\n", failure);
  release_parts(volume);
  return -1;
}

void volume_take(voxelfield* volume, voxelfield* source) {
  voxel_free_field(volume);
  const voxelfield kept = *volume;
  *volume = *source;
  voxelfield_base_init(source);
  volume->next = kept.next;
  volume->linked = kept.linked;
  volume->object = kept.object;
  volume->vars = kept.vars;
  std::copy_n(kept.name, sizeof kept.name, volume->name);
  if (!*volume->FrameOfReference)
    std::copy_n(kept.FrameOfReference, sizeof kept.FrameOfReference, volume->FrameOfReference);
  volume_vars_bind_metadata(volume);
  current_volume_was_chosen |= volume == curvoxelfield;
}

// ---- Volumes ----

// A size that leaves out x, y or z asks for the small default volume.
static ef_vector complete(ef_vector size) {
  if (std::min({size[0], size[1], size[2]}) < 1) {
    size[0] = size[2] = 10;
    size[1] = 1;
  }
  for (int32_t& extent : size.v) extent = std::max(extent, 1);
  return size;
}

static void give_name(voxelfield* volume, const char* name, bool keep) {
  if (name && *name) zt_strncpy(volume->name, name, sizeof volume->name);
  if (keep || !get_voxelfield_by_name(volume->name)) return;
  debug_printf(LOG_SYS_VOLUME, LOG_SEV_INFO, "Voxfield name %s collides. Correcting.\n", volume->name);
  const std::string free = names_of_volumes().free_name(volume->name, volume_names::COUNTED);
  zt_strncpy(volume->name, free.c_str(), sizeof volume->name);
}

voxelfield* voxelfield_create(const char* name, const ef_vector* size, int dimensions, int flags) {
  auto* const volume = new (std::nothrow) voxelfield;
  if (!volume) return nullptr;
  voxelfield_base_init(volume);
  debug_printf(LOG_SYS_VOLUME, LOG_SEV_DEBUG, "VF-Create: simple inits done.\n");
  give_name(volume, name, flags & VOLUME_KEEP_NAME);
  debug_printf(LOG_SYS_VOLUME, LOG_SEV_DEBUG, "VF-Create: naming done.\n");
  zt_strncpy(volume->FrameOfReference, oid_get_new_instance_id(), sizeof volume->FrameOfReference);

  const ef_vector extents = complete(*size);
  if (voxel_allocate_field(volume, dimensions, &extents, 0, 0) != 0) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_DEBUG, "VF-Create: field allocation failed.\n");
    delete volume;
    return nullptr;
  }
  volume_vars_create(volume);
  volume_vars_bind_metadata(volume);
  debug_printf(LOG_SYS_VOLUME, LOG_SEV_DEBUG, "VF-Create: field allocated.\n");

  list_push(&voxelfieldroot, volume);
  names_of_volumes().add(volume);
  add_volume_object(volume);
  if (!(flags & VOLUME_NOT_CURRENT)) {
    curvoxelfield = volume;
    current_volume_was_chosen = true;
    volume_vars_follow_current();
  }
  volume_list_changed();
  return volume;
}

// Of a volume that is in the list no more.
static void end(voxelfield* volume) {
  if (volume->linked) voxelfield_destroy(std::exchange(volume->linked, nullptr));
  del_volume_object(volume);
  names_of_volumes().remove(volume);
  voxel_free_field(volume);
  volume_vars_remove(volume);
  delete volume;
}

int voxelfield_destroy(voxelfield* volume) {
  if (!voxelfieldroot) {
    debug_printf(LOG_SYS_VOLUME, LOG_SEV_DEBUG, "No voxelfield left to destroy.\n");
    return 1;
  }
  if (!volume) return 1;
  voxelfield* const follower = volume->next;
  if (!list_unlink(&voxelfieldroot, volume)) return 1;
  if (curvoxelfield == volume) curvoxelfield = follower ? follower : voxelfieldroot;
  end(volume);
  volume_vars_follow_current();
  volume_list_changed();
  return 0;
}

void volumes_destroy(std::span<voxelfield* const> volumes) {
  const std::unordered_set<const voxelfield*> doomed(volumes.begin(), volumes.end());
  const auto skip_doomed = [&](voxelfield* volume) {
    while (doomed.contains(volume)) volume = volume->next;
    return volume;
  };
  voxelfield* const follower = skip_doomed(curvoxelfield);
  for (voxelfield** link = &voxelfieldroot; (*link = skip_doomed(*link)); link = &(*link)->next) {
  }
  if (curvoxelfield) curvoxelfield = follower ? follower : voxelfieldroot;
  for (voxelfield* volume : volumes) end(volume);
  volume_vars_follow_current();
  volume_list_changed();
}
