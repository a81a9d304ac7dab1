// What the files of the volume layer share: standard fields, sizes, and the list of all volumes.
#pragma once

#include "volume/voxelfield.h"

struct standard_field {
  const char* name;
  element_type type;
  uint8_t fill;  // every byte of new voxels
};
constexpr standard_field field_norm = {"Norm", EF_U16, 0};
constexpr standard_field field_class = {"Class", EF_U8, 0};
constexpr standard_field field_depth = {"Depth", EF_U8, 1};
constexpr standard_field standard_fields[] = {field_norm, field_class, field_depth};

// Adds the field in the volume's present sizes. False when memory is short.
bool volume_add_field(voxelfield* volume, const standard_field& kind);
// Writes the sizes into the record with all that follows from them; the clip box becomes the whole volume.
// False, and nothing changed, when memory is short.
bool volume_set_size(voxelfield* volume, const ef_vector& size);
// Frees a volume that is in the list no more.
void volume_end(voxelfield* volume);
