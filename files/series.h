// What the headers of slice files say about their series.
#pragma once

#include <vector>

#include "core/slice_stacks.h"
#include "volume/voxelfield.h"

// Moves copies of slices, which some folders hold, out of the list.
void set_copies_apart(std::vector<voxelfield*>* placeholders, std::vector<voxelfield*>* copies);
slice_place place_of(const voxelfield& placeholder);
