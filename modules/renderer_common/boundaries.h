// Distances for renderers that look for surfaces between voxels: rays may leap until they come near a voxel
// whose neighbours are not all as opaque as itself.
#pragma once

#include <functional>

#include "commands/voxel_call.h"

// Sets the bits of the voxels of a row that are opaque. The row begins at that element of the block's fields.
using opacity_test = std::function<void(const voxel_block& block, size_t row, uint64_t* bits)>;
// As a renderer instance shows the volume.
using opacity_rule = opacity_test (*)(renderer* instance, const voxelfield& volume);

// Prepare "Depth" for a distance map: 0 on both sides of each boundary, or for all that is opaque, and 1
// elsewhere, unless earlier marks are kept.
enum earlier_marks { RENEW_MARKS, KEEP_MARKS };
void mark_boundaries(const voxel_range& range, const opacity_test& test, earlier_marks earlier);
void mark_opaque(const voxel_range& range, const opacity_test& test, earlier_marks earlier);

// The command "<MODULE>_MAKEDIST accel": 1 makes the distances of the current volume, 0 takes them away.
int make_surface_distances(cmdentry* row, cmd_context* context, char* args, opacity_rule rule);
