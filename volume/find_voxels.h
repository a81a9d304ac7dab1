// Searches the current volume for voxels by grey value, depth and class.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "core/export.h"
#include "volume/index_vector.h"

struct cmd_context;

// What a voxel must be. A field that the volume lacks counts as 0 everywhere.
struct voxel_constraints {
  uint32_t grey_from = 0, grey_to = 65535;
  uint32_t depth_from = 0, depth_to = 255;
};
// Reads one constraint of a command: "g from to", "d from to", or "c classes" into the class set. 0; 1 when
// no word is left; 2 for a word that is none, which stays in the buffer; -1 after the error was answered.
ZT_API int get_constraints(voxel_constraints* constraints, uint32_t set, char** cursor, cmd_context* context,
                           char* word, int size);

// The first such voxel of the first 3-D block from an index on, x fastest.
std::optional<size_t> find_voxel(const voxel_constraints& constraints, uint32_t set, size_t from);
// The box around all of them, both corners inclusive.
std::optional<clip_box> find_voxel_box(const voxel_constraints& constraints, uint32_t set);
