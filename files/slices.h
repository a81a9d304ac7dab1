// Volumes from single pictures, one per slice: DICOM, PNM, PNG, JPEG, GIF, 16HL and MIREL_FST files.
//
// A list of such files first becomes placeholders: volumes of one voxel that carry only the file's header,
// so that series can be sorted and joined before any pixel is read. The slices of a joined volume are loaded
// on request, from the files that its metadata names.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "core/export.h"
#include "files/volume_files.h"
#include "volume/voxelfield.h"

class converter_crew;
struct view;

// --- One file.

// What the header of a picture says, packed or not, as comment lines. Runs on workers.
std::string picture_comments(const std::string& path, converter_crew& converters, int worker);

// A stream that the slice reader understands, or with `header` the picture's metadata as comment lines (type
// MAGIC_IMAGE_COMMENTS). Slice -1 stands for all. Null when the format cannot be converted. Close with
// fclose.
ZT_API FILE* open_picture_file_for_load_as_pnm(const char* path, int* type, int header, int slice);

// Takes one picture of a file. `planes` holds the grey values (16 bits, high byte first), then the classes,
// then the depths, a byte each; `picture` counts within the file.
using slice_store = int (*)(voxelfield* volume, const ef_vector* position, int merge, const char* path,
                            int slice, int picture, const uint8_t* planes, int width, int height,
                            void* context);

// Hands every picture of the file to `store`, each one slice above the last. 0 or a file_result.
ZT_API int voxel_read_slice(voxelfield* volume, const ef_vector* position, const char* path, int slice,
                            int merge, slice_store store, void* context);
// Puts a picture into the volume's standard fields at the position. With `merge`, protected classes stay.
ZT_API int voxel_store_slice(voxelfield* volume, const ef_vector* position, int merge, const char* path,
                             int slice, int picture, const uint8_t* planes, int width, int height,
                             void* context);

enum save_stack_options : int {
  STACK_FST = 0x1,         // multi-field slices instead of PGM pictures
  STACK_ONE_PATH = 0x100,  // every slice to the same path, such as "|command"
};
// The current volume's first 3-D block as numbered pictures. 0 or a file_result.
ZT_API int voxel_save_P5(view* where, const char* path, int options);

// --- Lists of files. Names stand one after another, each with its zero byte.
//
// `mode` is a load_mode: which older volumes go once there are new ones.

struct slice_file {
  const char* path;
  voxelfield* volume;
};
// The files that exist when the number in the first one's name is counted up. `count` holds the largest
// number wanted (0: any), then the number found. The caller frees the names.
ZT_API int voxel_numbered_names(const char* first, int* count, char** names);
// One placeholder per file, all in a group of their own. The number of them, -1 without memory. The caller
// frees the entries.
ZT_API int voxel_make_placeholders(const char* names, int count, slice_file** entries);
ZT_API int voxel_load_P5(const char* first, int maximum, int mode);
ZT_API int voxel_load_numbered(const char* first, int mode);
ZT_API int voxel_load_P5list(const char* names, int count, int mode);
ZT_API int voxel_load_pfl(const char* path, int mode);  // 1 when the file is no picture file list

// Reads the volume's slices from the files that its metadata names. 0, or -1 when there was none to read.
ZT_API int voxel_load_slices(voxelfield* volume, int merge);
// `unread` tells how many of the slices that have a file stayed as they were.
int load_all_slices(voxelfield* volume, int* unread);

// --- Files as a user names them.

// Loads every file, and all below a folder. Slices that belong together become volumes with all their voxels,
// sorted by where they lie; a single slice file stands for all of its numbered series. How many could not be
// loaded, which is logged. `told` gets the bits of load_result for all that were.
int voxel_load_files(view* where, const std::vector<std::string>& names, int* told = nullptr);
