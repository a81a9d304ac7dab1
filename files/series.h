// Slice files of one or several series, whose headers are known: which belong together, and in which order?
#pragma once

#include <vector>

#include "volume/voxelfield.h"

// Placeholders and their positions in the volume that they are to become.
struct slice_stack {
  struct member {
    voxelfield* volume;
    int z, time;
  };
  std::vector<member> members;
};

// Slices of the same series, size and orientation make a stack, in the direction of their normal. Several at
// the same place are several times. A gap in an even row stays a gap. Copies of a slice are left out and
// returned in `copies`.
std::vector<slice_stack> arrange_slices(const std::vector<voxelfield*>& placeholders,
                                        std::vector<voxelfield*>* copies);
