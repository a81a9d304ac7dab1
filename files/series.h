// What the headers of slice files say about their series.
#pragma once

#include <vector>

#include "core/slice_stacks.h"
#include "volume/voxelfield.h"

// Moves copies of slices, which some folders hold, out of the list.
void set_copies_apart(std::vector<voxelfield*>* placeholders, std::vector<voxelfield*>* copies);
slice_place place_of(const voxelfield& placeholder);
// Pictures that tell no place lie as their numbers say, when these make one even row: so the place of a
// missing one stays empty, and those behind it stay where they are. Those with other names or in other folders
// are scans of their own.
void place_by_numbers(const std::vector<voxelfield*>& placeholders, std::vector<slice_place>* places);
