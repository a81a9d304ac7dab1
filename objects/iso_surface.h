// Surfaces out of grey values, and fewer corners for surfaces that have too many.
#pragma once

#include <memory>

#include "core/export.h"
#include "objects/tristrip.h"

struct voxelfield;

// The surface around all voxels of "Norm" above the threshold, as runs of one triangle that share corners.
// Null without "Norm" and when the abort key was pressed.
ZT_API_CLASS std::unique_ptr<tristrip> tristrip_create_mt(const voxelfield& volume, uint32_t threshold);
// Merges corners of one colour that lie closer than that; how many went.
ZT_API int tristrip_dedupe_vertices(tristrip* strip, double distance);
// Takes corners away where the triangles around them turn by no more than the angle; how many went.
ZT_API int tristrip_simplify(tristrip* strip, double degrees);
