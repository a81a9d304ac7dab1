// Lets rays leap over empty space, each to the first voxel that says 0 in "Depth" or out of the box. They go
// together, so that none waits for its memory alone. All begin in the box.
#pragma once

#include <span>

#include "modules/renderer_common/camera.h"

struct leap_rule {
  int farthest = 255;  // what lies above says nothing about distances
  int short_of = 0;    // steps that each leap leaves
};
void leap_together(const scene& what, std::span<ray> rays, const leap_rule& rule);
