// Where classes meet.
#pragma once

#include "processing/voxel_mask.h"

// Marks the voxels that touch one of another class, even at a corner only. The edge of the block is none.
ZT_API_CLASS void mark_class_borders(const voxels<const uint8_t>& classes, voxel_mask* borders);
