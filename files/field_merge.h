// Merging values from files into a field of a volume.
#pragma once

#include <algorithm>

#include "files/volume_files.h"
#include "files/volume_source.h"

// Calls body(combine) with the function of the rule: combine(current, value) is the new value.
template <class T, class Body>
void with_merge_rule(int rule, Body&& body) {
  switch (rule) {
    case MERGE_OR:
      return body([](T current, T value) { return static_cast<T>(current | value); });
    case MERGE_XOR:
      return body([](T current, T value) { return static_cast<T>(current ^ value); });
    case MERGE_ADD:
      return body([](T current, T value) { return static_cast<T>(current + value); });
    case MERGE_SUBTRACT:
      return body([](T current, T value) { return static_cast<T>(current - value); });
    case MERGE_MIN:
      return body([](T current, T value) { return std::min(current, value); });
    case MERGE_MAX:
      return body([](T current, T value) { return std::max(current, value); });
    default:
      return body([](T, T value) { return value; });
  }
}

// Tells everybody that the field of the current volume has new values.
void field_merged(extrafield* field);

// --- Volumes of other programs, NIfTI and MetaImage. Their voxels come to where they lie in the patient.

bool is_foreign(const volume_source& source);
// Return a file_result. Labels become classes of the current volume.
int merge_foreign_labels(volume_source& source, const char* path, int rule);
int merge_foreign_voxels(volume_source& source, const char* path, voxelfield* volume);
