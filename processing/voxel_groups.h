// Sorts a list of voxels into groups that touch each other, even at corners only.
#pragma once

#include <vector>

#include "core/export.h"
#include "volume/voxels.h"

// The first group holds the first voxel, and so on; the voxels of a group are in the order in which they were
// reached from its first one.
ZT_API_CLASS std::vector<std::vector<voxel_position>> touching_groups(
    const std::vector<voxel_position>& positions);
