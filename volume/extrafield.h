// The container for bulk numeric data: a named array of one to eight dimensions with one element type.
//
// The lowest dimensions form a plane, one contiguous block; the others select a plane. A volume's fields keep
// x, y and z in the plane, so each plane is a whole 3-D block. Planes lie on huge pages and start as
// untouched zeros. Each change of the data takes a new stamp, so that a consumer can tell whether it has seen
// it.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <span>

#include "core/export.h"
#include "volume/index_vector.h"

struct voxelfield;

enum element_type : uint32_t {
  EF_VOID,
  EF_PRIVATE,
  EF_U8,
  EF_U16,
  EF_U32,
  EF_U64,
  EF_S8,
  EF_S16,
  EF_S32,
  EF_S64,
  EF_F32,
  EF_F64,
  EF_F96,  // the 80-bit format in a 12-byte slot: copy 10 bytes, never cast
};
ZT_API const char* const extrafieldtypenames[14];

struct extrafield {
  extrafield* next;
  char name[32];
  uint32_t version;  // stamp of the last change of the data
  element_type type;
  size_t plane_elements;
  size_t plane_count;
  size_t plane_bytes;
  size_t element_size;
  int32_t dimensions;
  int32_t plane_dimensions;
  ef_vector size;
  int64_t plane_mult[8];  // element offset inside a plane per step of each dimension
  int64_t outer_mult[8];  // planes per step of each dimension
  clip_box clip;
  void* side;
  void (*destructor)(extrafield*);
  void** planes;
  double range[2];  // smallest and largest value, when range_version equals version
  uint32_t range_version;
  char* backing_file;  // deleted with the field

  template <class T>
  T* plane(size_t index = 0) const {
    return static_cast<T*>(planes[index]);
  }
};

ZT_API std::atomic<uint32_t> eversion_current;
// The one place that marks a field's data as changed.
inline void extrafield_changed(extrafield* field) {
  if (field) field->version = eversion_current++;
}

ZT_API int extrafield_gettypesize(int type);
ZT_API int extrafield_gettypefromstring(const char* name);

ZT_API extrafield* extrafield_alloc_1d(const char* name, int type, int count);
ZT_API extrafield* extrafield_alloc_1d_private(const char* name, int element_size, int count);
ZT_API extrafield* extrafield_alloc_2d_private(const char* name, int element_size, int x, int y);
ZT_API extrafield* extrafield_alloc_3d_s3(const char* name, int type, int x, int y, int z);
ZT_API extrafield* extrafield_alloc_dim(const char* name, int type, int dimensions, int plane_dimensions,
                                        const int32_t* sizes);
ZT_API extrafield* extrafield_alloc_dim_private(const char* name, int element_size, int dimensions,
                                                int plane_dimensions, const int32_t* sizes);
ZT_API extrafield* extrafield_clone(const char* name, const extrafield* source);
ZT_API void extrafield_free(extrafield* field);

ZT_API void extrafield_add(extrafield** list, extrafield* field);
ZT_API int extrafield_del(extrafield** list, extrafield* field);
ZT_API extrafield* extrafield_get_bynumber(extrafield** list, int n);
ZT_API extrafield* extrafield_get_byname(extrafield** list, const char* name);
ZT_API int extrafield_del_all(extrafield** list);

ZT_API long double extrafield_getval_linear_double(const extrafield* field, size_t element, size_t plane);
ZT_API int extrafield_setval_linear_double(extrafield* field, size_t element, size_t plane, double value);
ZT_API void extrafield_setbytes(extrafield* field, int byte);
ZT_API void extrafield_set_mults(extrafield* field);
ZT_API int extrafield_save_ascii(FILE* stream, const extrafield* field);
ZT_API int extrafield_load_ascii(FILE* stream, extrafield* field);
ZT_API int extrafield_delta(extrafield* field, int direction);  // 0 encodes differences, else decodes
ZT_API int voxel_delta(voxelfield* volume, int direction);

// Copying and reshaping.
ZT_API int extrafield_checksamegeometry(const extrafield* a, const extrafield* b);
ZT_API int extrafield_checksimplecopy(const extrafield* a, const extrafield* b);
ZT_API int extrafield_simplecopy(const extrafield* source, extrafield* destination);
ZT_API int extrafield_copy(const extrafield* source, extrafield* destination);
ZT_API int extrafield_copy_into(extrafield* destination, const extrafield* source, const ef_vector* offset);
ZT_API int extrafield_copyclip_into(extrafield* destination, const extrafield* source,
                                    const ef_vector* offset);
ZT_API int extrafield_copyup(extrafield* field, const ef_vector* old_sizes);
ZT_API int extrafield_copydown_subspace(extrafield* field, const ef_vector* offset,
                                        const ef_vector* new_sizes);
ZT_API int extrafield_cut_to_subspace(extrafield* field, const ef_vector* offset, const ef_vector* new_sizes);
ZT_API int extrafield_realloc(extrafield* field, const ef_vector* new_sizes);
ZT_API int extrafield_redim(extrafield* field, int dimensions);
ZT_API int extrafield_swap_simple(extrafield* field, int d1, int d2);
ZT_API int extrafield_swap_full(extrafield* field, int d1, int d2);
ZT_API extrafield* extrafield_swap_content_not_priv(extrafield* a, extrafield* b);
ZT_API int extrafield_unmoasic(extrafield* field, int across, int down);
