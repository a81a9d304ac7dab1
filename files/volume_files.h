// Loading and saving: whole volumes in the program's own formats, and single fields for other programs.
//
// A volume appears in the list only when it has been read completely; what a file was to replace goes only
// then. A file replaces an older one only when it has been written completely.
#pragma once

#include <cstdio>
#include <vector>

#include "core/export.h"
#include "volume/voxelfield.h"

enum file_result : int {
  FILE_NO_VOLUME = -1000,
  FILE_NO_MEMORY = -1001,
  FILE_NOT_OPENED_TO_SAVE = -1101,
  FILE_NOT_OPENED_TO_LOAD = -1102,
  FILE_BAD_FORMAT = -1103,  // or cut short
  FILE_NOT_WRITTEN = -1104,
  FILE_MERGED_PART = -1105,  // the file is damaged, but not from its beginning
  FILE_NO_FIELD = -1200,
  FILE_OTHER_SIZE = -1201,
};

// --- Any file, by what is in it.

enum load_mode : int {
  LOAD_NEW,      // adds a volume
  LOAD_INTO,     // replaces what the given volume holds
  LOAD_INSTEAD,  // removes all other volumes
};
// What a load replaces when it has succeeded, by its load_mode: the current volume, all, or none.
std::vector<voxelfield*> volumes_to_replace(int mode);
enum load_result : int {
  LOADED_VOLUME = 0,
  LOADED_OBJECT = 2,
  LOADED_VOLUMES = 4,
  LOADED_PART = 8,  // of several files, or volumes that lack slices
  LOADED_LIST = 16,
  LOADED_UNEVEN = 32,   // volumes whose slices lie at other places than their voxels say
  MERGED_CUT = 64,      // with numbers that are beyond those of the volume
  LOADED_COARSE = 128,  // numbers that differed have become equal
};

// One of load_result, both LOADED_PART and LOADED_UNEVEN, or negative.
ZT_API int voxel_load_autodetect(voxelfield* volume, view* where, const char* path, int list_mode, int mode);
// Puts the file's voxels into the volume, except where their class is protected.
ZT_API int voxel_merge_autodetect(voxelfield* volume, view* where, const char* path);

// --- 3D32 and nD32 (one volume), mXnD32 (several).

enum save_options : int {
  SAVE_DIFFERENCES = 1,
  SAVE_SOURCE = 2,  // the slices as their own files hold them, for volumes whose slices are not loaded
  SAVE_HEADERS = 4,
};
ZT_API int voxel_save_scenery_3D_file(voxelfield* volume, view* where, FILE* stream, int options);
ZT_API int voxel_save_scenery_3D(voxelfield* volume, view* where, const char* path, int options);
ZT_API int voxel_save_scenery_all(view* where, const char* path, int options);

// Brings the metadata up to date as all writers do: global values, placement, the camera (if any), program
// and date.
void volume_stamp_metadata(voxelfield* volume, view* where);
// Writes all of it as header lines.
void volume_write_metadata(FILE* stream, const char* prefix, const volume_metadata& store);

// --- Single fields of the current volume.

ZT_API int voxel_save_grey(voxelfield* volume, const char* path, int nifti);
ZT_API int voxel_save_grey_NIFTI(voxelfield* volume, const char* path);
ZT_API int voxel_save_class(const char* path, int meta_image);

enum merge_rule : int { MERGE_SET, MERGE_OR, MERGE_XOR, MERGE_ADD, MERGE_SUBTRACT, MERGE_MIN, MERGE_MAX };
ZT_API int voxel_merge_grey(const char* path, int rule);
ZT_API int voxel_merge_class(const char* path, int rule);
ZT_API int voxel_merge_roi(view* where, const char* path, int rule, int class_value);
