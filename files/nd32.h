// 3D32 and nD32 files: a short text header, the metadata as comment lines, then a record for every voxel.
#pragma once

#include "files/table.h"

int nd32_read(const volume_input& input, const char* path, std::list<loaded_volume>* volumes);
int nd32_merge(const volume_input& input, voxelfield* into);
