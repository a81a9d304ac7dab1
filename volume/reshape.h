// Operations that change a volume's shape and keep its data: resize, crop, pad, scale, swap, join.
#pragma once

#include "core/export.h"
#include "volume/voxelfield.h"

ZT_API int voxel_reallocate_field(voxelfield* volume, const ef_vector* size);
ZT_API int voxel_redim_field(voxelfield* volume, int dimensions);
ZT_API int voxel_dim_swap_full(voxelfield* volume, int i, int j);
ZT_API int voxel_dim_swap_simple(voxelfield* volume, int i, int j);
// Each slice shows many, that many across and down: they become slices of their own.
ZT_API int voxel_unmosaic(voxelfield* volume, int across, int down);
ZT_API int voxel_allocate_depth(voxelfield* volume);
ZT_API int voxel_allocate_class(voxelfield* volume);
ZT_API int voxel_copyup(voxelfield* volume, const ef_vector* old_size);
ZT_API int voxel_copy_into(voxelfield* target, const voxelfield* source, const ef_vector* position);
ZT_API int voxel_copyclip_into(voxelfield* target, const voxelfield* source, const ef_vector* position);
ZT_API int voxel_attribute_copy(voxelfield* target, const voxelfield* source);
ZT_API int voxel_sizedown(int sx, int sy, int sz, int x0, int y0, int z0);
ZT_API int voxel_padto(voxelfield* volume, int nx, int ny, int nz, int x0, int y0, int z0, int flags);
ZT_API int voxel_scaleup(int axis, int factor);
ZT_API int voxel_scaledown(int axis, int factor);
ZT_API int voxel_join_fields(voxelfield* a, voxelfield* b, int dimension);
ZT_API int voxel_join_selected_fields(int dimension);
ZT_API int voxelfield_joingroup(const char* name, int lowest, int highest);
