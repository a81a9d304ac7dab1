// Lines and solids, marked in a mask of voxels. What is made of several of them is collected in one mask, and
// the classes change once:
//
//   voxel_mask marked(width, height, depth);
//   marked.clear();
//   for (const auto& cell : cells) voxel_mark_3d_cuboid(world_to_voxel(volume), cell, &marked);
//   marked.keep(voxel_mask(classes, change.from()));
//   change.apply(classes, marked);
//
// Several workers may mark in one mask. The corners of solids are mapped into voxels first. What lies on a
// face belongs to the solid, and one without volume has no voxels.
#pragma once

#include "core/vectors.h"
#include "processing/voxel_mask.h"

// Both ends and what lies between them, as far as the mask reaches.
ZT_API_CLASS void voxel_mark_3d_line_iv(const voxel_position& from, const voxel_position& to,
                                        voxel_mask* marked);
ZT_API_CLASS void voxel_mark_3d_tetraeder(const affine_map& to_voxel, const vector3 (&corners)[4],
                                          voxel_mask* marked);
// Three corners, and the three over them in the same order.
ZT_API_CLASS void voxel_mark_3d_triprism(const affine_map& to_voxel, const vector3 (&corners)[6],
                                         voxel_mask* marked);
// Four corners around one face, and the four over them in the same order.
ZT_API_CLASS void voxel_mark_3d_cuboid(const affine_map& to_voxel, const vector3 (&corners)[8],
                                       voxel_mask* marked);
