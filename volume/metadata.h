// The named texts of a volume, each with values for single slices or for the whole volume.
//
// Variables are sorted by name, values by their slice vector. A name that ends in "*" stands for every
// variable that begins with the characters before it.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "volume/index_vector.h"

struct volume_metadata_value {
  ef_vector slice;   // -1: any position along that dimension
  const char* text;  // from the string pool
};

struct volume_metadata_var {
  const char* name;  // from the string pool
  int count;
  int capacity;
  volume_metadata_value* values;
};

struct volume_metadata {
  double physicalsize[3] = {};
  double hu_factor = 0;
  double hu_offset = 0;
  double gwindow_min = 0, gwindow_max = 0;
  int count = 0;
  int capacity = 0;
  volume_metadata_var* vars = nullptr;
  char hu_unit[64] = "US";
  char physicalsize_unit[64] = "AU";
  char physicalsize_for[64] = "";
};

ZT_API volume_metadata* volume_metadata_init(volume_metadata* store);
ZT_API void volume_metadata_destroy(volume_metadata* store);
ZT_API int volume_metadata_set_var(volume_metadata* store, const char* name, const char* text,
                                   const ef_vector* slice);
ZT_API int volume_metadata_addto_var(volume_metadata* store, const char* name, const char* text,
                                     const ef_vector* slice);
ZT_API int volume_metadata_erase_var(volume_metadata* store, const char* name);
ZT_API int volume_metadata_get_var_byname(const volume_metadata* store, const char* name,
                                          const ef_vector* slice, int n, int exact, volume_metadata_var** var,
                                          volume_metadata_value** value);
ZT_API int volume_metadata_get_var_byname_old(const volume_metadata* store, const char* name,
                                              const char** text);
ZT_API volume_metadata_var* volume_metadata_get_var_bynumber(const volume_metadata* store, int index);
ZT_API volume_metadata_value* volume_metadata_get_varvalue_by_slice(const volume_metadata_var* var,
                                                                    const ef_vector* slice);
ZT_API void volume_metadata_destroy_varvalue(volume_metadata_value* value);
ZT_API const char* volume_metadata_getslicevecstring(const ef_vector* slice);
ZT_API int volume_metadata_parseslicevecstring(const char* text, ef_vector* slice);
ZT_API int volume_metadata_parseslicevecstringptr(char** cursor, ef_vector* slice);
ZT_API int volume_metadata_parse_comment(char* line, char** name, char** value, ef_vector* slice);
ZT_API int volume_metadata_consolidate(volume_metadata* store, const ef_vector* size);
ZT_API int volume_metadata_copy(volume_metadata* target, const volume_metadata* source,
                                const ef_vector* removed, const ef_vector* offset, const ef_vector* step,
                                const ef_vector* size);
ZT_API int volume_metadata_copy_selected(volume_metadata* target, const volume_metadata* source,
                                         int dimension, int index, int single);
ZT_API int volume_metadata_copy_sub(volume_metadata* target, const volume_metadata* source, int fx, int fy,
                                    int fz);
ZT_API int volume_metadata_shift(volume_metadata* store, int dimension, int delta);
ZT_API int volume_metadata_shift_vf(volume_metadata* store, const ef_vector* offset);
ZT_API int volume_metadata_swapdim(volume_metadata* store, int a, int b);
ZT_API int volume_metadata_expand(volume_metadata* store, int dimension, int first, int end);
ZT_API void volume_metadata_dump_vars(const volume_metadata* store);
ZT_API int volume_metadata_set_derived(volume_metadata* store);
