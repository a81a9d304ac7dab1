// The named texts of a volume, each with values for single slices or for the whole volume.
//
// Variables are sorted by name, values by their slice vector. A name that ends in "*" stands for every
// variable that begins with the characters before it.
#pragma once

#include <cstdint>
#include <string>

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

ZT_API volume_metadata* volume_metadata_init(volume_metadata* store);  // of new memory; returns it
ZT_API void volume_metadata_destroy(volume_metadata* store);           // leaves it empty

// Changes. The texts are copied; a line end in one becomes a blank, as every text is a line of a file.
// Without a slice a text is for the whole volume.
//
// 0 replaced, 1 added, -1 failed. A null text erases; without a slice the variable's first value is replaced.
ZT_API int volume_metadata_set_var(volume_metadata* store, const char* name, const char* text,
                                   const ef_vector* slice);
// Appends to the slice's text: 0; or adds it: 1; -1 failed.
ZT_API int volume_metadata_addto_var(volume_metadata* store, const char* name, const char* text,
                                     const ef_vector* slice);
// Only the first of the variables that match; -1 when there is none.
ZT_API int volume_metadata_erase_var(volume_metadata* store, const char* name);
ZT_API void volume_metadata_destroy_varvalue(volume_metadata_value* value);  // its text becomes null

// Lookups. What they return holds until the next change.
//
// The n-th value, from 0, of all variables that match and all slices that are compatible with the given one
// (any, when it is null) or, with `exact`, equal to it. Null outputs are left out; -1 when there is none.
ZT_API int volume_metadata_get_var_byname(const volume_metadata* store, const char* name,
                                          const ef_vector* slice, int n, int exact, volume_metadata_var** var,
                                          volume_metadata_value** value);
// The first value's text.
ZT_API int volume_metadata_get_var_byname_old(const volume_metadata* store, const char* name,
                                              const char** text);
// The same as a result, empty when there is none.
const char* metadata_text(const volume_metadata* store, const char* name);
ZT_API volume_metadata_var* volume_metadata_get_var_bynumber(const volume_metadata* store, int index);
ZT_API volume_metadata_value* volume_metadata_get_varvalue_by_slice(const volume_metadata_var* var,
                                                                    const ef_vector* slice);

// Texts. Slices are written as "*,*,5", all as "*"; the buffer is shared by all callers.
ZT_API const char* volume_metadata_getslicevecstring(const ef_vector* slice);
ZT_API int volume_metadata_parseslicevecstring(const char* text, ef_vector* slice);
ZT_API int volume_metadata_parseslicevecstringptr(char** cursor, ef_vector* slice);
// Splits "name:<tab>value" or "name[slices]:<tab>value" in place. A name that starts with "+" continues an
// earlier value. 1 for any other line, which becomes the value of "Unparseable".
ZT_API int volume_metadata_parse_comment(char* line, char** name, char** value, ef_vector* slice);
// Stores the lines of a file's header. Long texts come in many lines, so a text is stored when it is
// complete: at the next one, or when the reader ends.
class metadata_lines {
 public:
  explicit metadata_lines(volume_metadata* store) : store_(store) {}
  ~metadata_lines() { finish(); }
  metadata_lines(const metadata_lines&) = delete;
  metadata_lines& operator=(const metadata_lines&) = delete;

  // Changes the line. Null, or the text of one that is no metadata.
  const char* add(char* line);
  void finish();

 private:
  volume_metadata* store_;
  bool has_text_ = false;
  bool continues_ = false;  // what the store holds already
  std::string name_;
  std::string text_;
  ef_vector slice_;
};
ZT_API void volume_metadata_dump_vars(const volume_metadata* store);  // to the log

// What happens to volumes happens to their metadata; 1 when a store or a dimension is none.
//
// Values that are equal at every position become one for the whole volume.
ZT_API int volume_metadata_consolidate(volume_metadata* store, const ef_vector* size);
// Merges the source into the target: without the removed position, moved back by the offset, every step-th,
// below the size. Null vectors change nothing.
ZT_API int volume_metadata_copy(volume_metadata* target, const volume_metadata* source,
                                const ef_vector* removed, const ef_vector* offset, const ef_vector* step,
                                const ef_vector* size);
// What belongs to one index along a dimension, into an empty store.
ZT_API int volume_metadata_copy_selected(volume_metadata* target, const volume_metadata* source,
                                         int dimension, int index, int single);
ZT_API int volume_metadata_copy_sub(volume_metadata* target, const volume_metadata* source, int fx, int fy,
                                    int fz);
ZT_API int volume_metadata_shift(volume_metadata* store, int dimension, int delta);
// For what lay at i along a dimension and now begins at i * factor.
int volume_metadata_spread(volume_metadata* store, int dimension, int factor);
ZT_API int volume_metadata_shift_vf(volume_metadata* store, const ef_vector* offset);  // -1 counts as 0
ZT_API int volume_metadata_swapdim(volume_metadata* store, int a, int b);
// Values for any position along the dimension become one for each index from `first` up to `end`.
ZT_API int volume_metadata_expand(volume_metadata* store, int dimension, int first, int end);

// All but the variables: sizes, grey scale and window.
void copy_scales(volume_metadata* target, const volume_metadata& source);

// Adds angles, positions in the slices' own axes and the heart phase, from DICOM attributes.
ZT_API int volume_metadata_set_derived(volume_metadata* store);
