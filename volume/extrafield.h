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

ZT_API int extrafield_gettypesize(int type);                // bytes; 0 for void and private
ZT_API int extrafield_gettypefromstring(const char* name);  // -1 for none

// New fields, all zeros, in no list. Null when the sizes are impossible or memory is short. Private fields
// hold a module's own records.
ZT_API extrafield* extrafield_alloc_1d(const char* name, int type, int count);
ZT_API extrafield* extrafield_alloc_1d_private(const char* name, int element_size, int count);
ZT_API extrafield* extrafield_alloc_2d_private(const char* name, int element_size, int x, int y);
ZT_API extrafield* extrafield_alloc_3d_s3(const char* name, int type, int x, int y, int z);
ZT_API extrafield* extrafield_alloc_dim(const char* name, int type, int dimensions, int plane_dimensions,
                                        const int32_t* sizes);
ZT_API extrafield* extrafield_alloc_dim_private(const char* name, int element_size, int dimensions,
                                                int plane_dimensions, const int32_t* sizes);
ZT_API extrafield* extrafield_clone(const char* name, const extrafield* source);
// Calls the destructor first. The field must be in no list any more.
ZT_API void extrafield_free(extrafield* field);

// Lists: the newest field comes first, and is found first.
ZT_API void extrafield_add(extrafield** list, extrafield* field);
ZT_API int extrafield_del(extrafield** list, extrafield* field);
ZT_API extrafield* extrafield_get_bynumber(extrafield** list, int n);
ZT_API extrafield* extrafield_get_byname(extrafield** list, const char* name);
ZT_API int extrafield_del_all(extrafield** list);

// Single elements as numbers: 0 and -1 for what is not there.
ZT_API long double extrafield_getval_linear_double(const extrafield* field, size_t element, size_t plane);
ZT_API int extrafield_setval_linear_double(extrafield* field, size_t element, size_t plane, double value);
ZT_API void extrafield_setbytes(extrafield* field, int byte);  // of all elements; new fields hold 0 already
ZT_API void extrafield_set_mults(extrafield* field);

// All values as text, one a line. 1 when the field holds no numbers, or one could not be written or read.
ZT_API int extrafield_save_ascii(FILE* stream, const extrafield* field);
ZT_API int extrafield_load_ascii(FILE* stream, extrafield* field);
// Differences between neighbours instead of values: direction 0 there, any other back.
ZT_API int extrafield_delta(extrafield* field, int direction);
ZT_API int voxel_delta(voxelfield* volume, int direction);  // of the grey values

// Copies between fields: 0, else nothing was copied. Those of one shape first; extrafield_copy converts.
ZT_API int extrafield_checksamegeometry(const extrafield* a, const extrafield* b);
ZT_API int extrafield_checksimplecopy(const extrafield* a, const extrafield* b);
ZT_API int extrafield_simplecopy(const extrafield* source, extrafield* destination);
ZT_API int extrafield_copy(const extrafield* source, extrafield* destination);
// A whole field into a larger one at an offset, and a part of a larger one into a whole field.
ZT_API int extrafield_copy_into(extrafield* destination, const extrafield* source, const ef_vector* offset);
ZT_API int extrafield_copyclip_into(extrafield* destination, const extrafield* source,
                                    const ef_vector* offset);

// Changes of shape: 0, else the field is as it was.
//
// To grow a field, call extrafield_realloc, which keeps the bytes where they are, and then extrafield_copyup
// with the sizes from before, which brings every element to its position. Elsewhere stands what was there.
ZT_API int extrafield_realloc(extrafield* field, const ef_vector* new_sizes);
ZT_API int extrafield_copyup(extrafield* field, const ef_vector* old_sizes);
// Keeps a box; the first of the two only packs it at the front.
ZT_API int extrafield_copydown_subspace(extrafield* field, const ef_vector* offset,
                                        const ef_vector* new_sizes);
ZT_API int extrafield_cut_to_subspace(extrafield* field, const ef_vector* offset, const ef_vector* new_sizes);
ZT_API int extrafield_redim(extrafield* field, int dimensions);  // what goes must have the size 1
// Exchanges two dimensions; the first refuses when data would have to move.
ZT_API int extrafield_swap_simple(extrafield* field, int d1, int d2);
ZT_API int extrafield_swap_full(extrafield* field, int d1, int d2);
// Data and shape; names, lists, side buffers and destructors stay.
ZT_API extrafield* extrafield_swap_content_not_priv(extrafield* a, extrafield* b);
// Slices that are mosaics of tiles become stacks of slices. The new sizes are set; extrafield_realloc to them
// completes the record.
ZT_API int extrafield_unmoasic(extrafield* field, int across, int down);
