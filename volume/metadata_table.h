// What the operations on metadata share: order, lookup and room in the sorted tables. Not for other files.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>

#include "volume/metadata.h"

inline bool slice_before(const ef_vector& a, const ef_vector& b) {
  return std::lexicographical_compare(a.v, a.v + 8, b.v, b.v + 8);
}

inline std::span<volume_metadata_value> values_of(const volume_metadata_var& var) {
  return {var.values, static_cast<size_t>(var.count)};
}

inline std::span<volume_metadata_var> vars_of(const volume_metadata& store) {
  return {store.vars, static_cast<size_t>(store.count)};
}

// A name as it is looked up: with a "*" at its end it stands for all names that begin like it.
class name_pattern {
 public:
  explicit name_pattern(const char* text) : text_(text), length_(strlen(text)) {
    is_prefix_ = length_ > 0 && text[length_ - 1] == '*';
    if (is_prefix_) --length_;
  }
  int compare(const char* name) const {
    return is_prefix_ ? strncmp(name, text_, length_) : strcmp(name, text_);
  }
  bool matches(const volume_metadata_var& var) const { return compare(var.name) == 0; }

 private:
  const char* text_;
  size_t length_;
  bool is_prefix_;
};

// The variables that match, which are neighbours.
std::span<volume_metadata_var> find_vars(const volume_metadata& store, const char* name);
// The variable of exactly this name, "*" or not; added when it is missing, null when memory runs out.
volume_metadata_var* exact_var(volume_metadata& store, const char* name);
// The first variable that matches, else a new one of that name.
volume_metadata_var* first_or_new_var(volume_metadata& store, const char* name);

// The first value that does not lie before the slice; may be the end.
volume_metadata_value* value_at_or_behind(const volume_metadata_var& var, const ef_vector& slice);
volume_metadata_value* value_at(const volume_metadata_var& var, const ef_vector& slice);  // null: none
bool reserve_values(volume_metadata_var& var, int64_t count);

// References to the texts of many values; neighbours with the same text are counted at once.
void take_texts(std::span<const volume_metadata_value> values);
void drop_texts(std::span<const volume_metadata_value> values);

// Reads numbers with backslashes between them, as DICOM writes lists, and returns how many there were; a null
// text has none.
int read_number_list(const char* text, std::span<double> numbers);
