// All formats of volume files, a row each: who reads it, who saves it.
#pragma once

#include <list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/file_access.h"
#include "files/unlisted_volume.h"
#include "files/volume_source.h"

struct view;

struct loaded_volume {
  std::string name;  // empty when the file has none for it
  unlisted_volume data;
};

// Of a volume that a converter made: has a number far from all others, such as a damaged voxel, left them
// only few of the 16-bit grey values? The log tells more.
bool tell_of_lost_differences(const voxelfield& volume, const char* path);

struct save_option {
  char letter;
  int bit;
};
// Saves what is current for a command: when its options name the letter. One row of each command has none.
struct volume_saver {
  const char* command = "";
  char letter = 0;
  int (*save)(view* where, const char* path, int options) = nullptr;  // 0 or a file_result
  std::span<const save_option> options = {};                          // what else may be chosen
};

struct volume_format {
  file_type type;
  // Formats that the program reads itself. The functions return 0 or a file_result; `path` is for the
  // metadata only.
  int (*read)(const volume_input& input, const char* path, std::list<loaded_volume>* volumes) = nullptr;
  // The file's first volume; null when it can only be loaded.
  int (*merge)(const volume_input& input, voxelfield* into) = nullptr;
  // For others the program that makes one of those of them.
  std::vector<std::string> converter = {};
  volume_saver saver = {};
};

const volume_format* find_volume_format(int type);  // null: not one that the program reads itself
std::span<const converter> volume_converters();

std::vector<const volume_saver*> savers_of(std::string_view command);
