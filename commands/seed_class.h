// For commands that work on what surrounds a voxel: where no classes are given, they take that of the voxel.
#pragma once

#include "commands/voxel_call.h"

constexpr uint32_t empty_set = 0;  // stands in for a list that is missing

// Puts the seed's class into the set if it is empty.
inline void need_source(voxel_call* call, const voxel_position& seed, uint32_t from) {
  if (call->answered() || sets_number(from) > 0) return;
  const std::vector<voxel_block> blocks = call->blocks();
  if (!blocks.empty()) sets[blocks.front().classes(seed.x, seed.y, seed.z)] |= from;
}
