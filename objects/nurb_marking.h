// NURBS objects as voxels: their lines, their sheets or all that they enclose, sampled on their grid.
//
// All add to a mask of the volume into whose voxels the map leads. See processing/solids.h for what becomes
// of it.
#pragma once

#include "objects/nurb.h"
#include "processing/voxel_mask.h"

// Lines along the parameters: NURB_EDGE_LINES, NURB_FACE_LINES, NURB_INNER_LINES. Pieces with an end outside
// the volume are left out.
ZT_API_CLASS void nurb_mark_lines(const nurb& object, const affine_map& to_voxel, uint32_t lines,
                                  voxel_mask* marked);
// NURB_OUTER_SHEETS, NURB_INNER_SHEETS: they reach from one distance to another along their normals. These
// are world units.
ZT_API_CLASS void nurb_mark_surfaces(const nurb& object, const affine_map& to_voxel, uint32_t sheets,
                                     double from, double to, voxel_mask* marked);
// Nothing for curves and surfaces.
ZT_API_CLASS void nurb_mark_volume(const nurb& object, const affine_map& to_voxel, voxel_mask* marked);
