// The voxels of a volume as the records of its file see them.
#pragma once

#include <cstdio>

#include "files/records.h"
#include "volume/voxelfield.h"

// The standard fields of a volume by plane; what it does not have, or in another form, is null.
class standard_planes {
 public:
  explicit standard_planes(voxelfield* volume);
  voxel_pointers at(size_t plane, size_t offset) const;
  void mark_changed() const;

 private:
  extrafield *depth_, *classes_, *norm_;
};

// Writes a record for every voxel. False as soon as writing fails.
[[nodiscard]] bool write_records(FILE* stream, voxelfield* volume, const char* title);
