// Classes that grow along the axes, one after the other, so that a voxel becomes a box.
//
// A voxel grows when its class is in the from or in the to set. Those that it reaches take the class that the
// change has for its own, or its own when that is one of the to set, and grow along the axes that follow.
// What is blocked stays, but is no wall.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "volume/voxels.h"

// Two bits for each axis, x first: see growth_ways in processing/mask_growth.h.
enum half_axes : uint32_t { all_half_axes = 0b111111, towards_increasing = 0b010101 };

struct class_growth {
  uint32_t from, to, blocked;  // sets of classes, see volume/sets.h
  int size;
};

// Returns how many voxels it changed; some count twice, see the code.
ZT_API_CLASS int64_t grow_classes(const voxels<uint8_t>& classes, const class_growth& how, uint32_t ways);
