// Volumes of an import brought into order by their metadata: groups, sorting, positions in a stack.
//
// The members of a range are the volumes whose group number lies in it, its ends included. A volume's key for
// a metadata name is the first value of the first variable of that name, which may end in "*"; there may be
// none.
#pragma once

#include "core/export.h"
#include "volume/voxelfield.h"

enum key_mode {
  KEY_TEXT,     // as texts
  KEY_MARKER,   // whether it is the given text
  KEY_NUMBER,   // as numbers; splitting: whether it is anything but the given text
  KEY_NUMBERS,  // as lists of numbers; splitting: as numbers, equal within a tolerance
  KEY_VECTOR,   // splitting only: as points, equal within a distance
};

// Both start a new group wherever the key changes, behind all present groups, and return how many there are.
// The vector form finds all members near the first one, wherever they are in the list.
ZT_API int voxelfield_split_meta(const char* name, int lowest, int highest, int mode, const char* parameter);
ZT_API int voxelfield_split_meta_vector(const char* name, int lowest, int highest, const char* tolerance);
// Moves the members to the head of the list, sorted by their keys. 1 when there are none.
ZT_API int voxelfield_sort_meta(const char* name, int lowest, int highest, int mode, const char* marker);
// Members with the same key get the same position along a dimension; `variable` keeps the key's name in their
// metadata. The number of positions, or -1.
ZT_API int voxelfield_cluster_meta(const char* name, int dimension, const char* variable, int lowest,
                                   int highest, int mode, const char* parameter);
// Counts the members and those that share a position, and closes the gaps along dimensions whose flag has bit
// 1, unless positions are shared. 0, or -1 without members.
ZT_API int voxelfield_matrix_analyze(const char* unused, int lowest, int highest, const ef_vector* compact,
                                     int* members, int* duplicates, ef_vector* largest);
// Numbers the groups from `first` on; those that don't fit all become `last`. How many there were, or -1.
ZT_API int voxelfield_group_renumber(int lowest, int highest, int first, int last);
ZT_API int voxelfield_group_select(int group, int n);  // makes the n-th member current

// After slices were cut out or left out: removes what belonged to them and moves the rest.
ZT_API int voxel_kill_metadata_outliers(voxelfield* volume, const ef_vector* removed, const ef_vector* offset,
                                        const ef_vector* step);
// Joins volumes of the same geometry into series, latest trigger time first. How many were joined away.
ZT_API int voxel_autojoin_on_time();

struct volume_text {
  voxelfield* volume;
  const char* text;
};
ZT_API void voxelfield_dump_meta(const volume_text* list, int count, const char* name);
