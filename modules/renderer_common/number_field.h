// What renderers read of a volume, whichever field holds it.
#pragma once

#include <cstdint>
#include <span>

#include "modules/renderer_common/scene.h"

// Elements of a field as numbers: (element >> shift) & mask.
struct number_field {
  const void* data = nullptr;
  int element_bytes = 1;  // or 2
  int shift = 0;
  uint32_t mask = 0xff;
};

// Can values between the voxels of that scene be found for many places at once?
bool serves_many_places(const scene& what);
// Numbers of two bytes between voxels, at places in the volume.
void find_between(const scene& what, const number_field& field, std::span<const rvox> places,
                  uint16_t* values);
