// Lets rays leap over empty space, each to the first voxel that says 0 in "Depth" or out of the box. They go
// together, so that none waits for its memory alone. All begin in the box.
#pragma once

#include <span>

#include "modules/renderer_common/camera.h"
#include "modules/renderer_common/number_field.h"

struct leap_rule {
  int farthest = 255;  // what lies above says nothing about distances
  int short_of = 0;    // steps that each leap leaves
};
void leap_together(const scene& what, std::span<ray> rays, const leap_rule& rule);

// Lets rays that begin in the box go on to the first place where a value between voxels is one of those
// looked for, or out of the box.
struct value_search {
  number_field values;
  int first, last;
  const leap_table& empty;  // where there are none
};
void find_together(const scene& what, std::span<ray> rays, const value_search& of);

// Lets rays that begin in the box go on to the first part that is not empty, or out of the box.
void leave_together(const scene& what, std::span<ray> rays, const leap_table& empty);
