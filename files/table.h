// The formats that volumes are read from: those that the program reads itself, and for the others the program
// that converts them.
#pragma once

#include <list>
#include <span>
#include <string>

#include "core/file_access.h"
#include "files/unlisted_volume.h"
#include "files/volume_source.h"

struct loaded_volume {
  std::string name;  // empty when the file has none for it
  unlisted_volume data;
};

// The functions return 0 or a file_result. `path` is for the metadata only.
struct volume_format {
  file_type type;
  int (*read)(const volume_input& input, const char* path, std::list<loaded_volume>* volumes);
  int (*merge)(const volume_input& input, voxelfield* into);  // the file's first volume
};

const volume_format* find_volume_format(int type);  // null: not one of ours
std::span<const converter> volume_converters();
