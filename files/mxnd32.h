// mXnD32 files: several volumes in one, each a complete 3D32 or nD32 file behind lines that name it.
#pragma once

#include "files/table.h"

int mxnd32_read(const volume_input& input, const char* path, std::list<loaded_volume>* volumes);
int mxnd32_merge(const volume_input& input, voxelfield* into);  // which takes over the name, too
