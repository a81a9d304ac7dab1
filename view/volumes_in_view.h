// Volumes as a view sees them: in its frame of reference, along its axes.
#pragma once

#include <optional>

#include "volume/placement.h"

struct renderer;
struct view;

// Into the target frame of reference when a registration leads there.
ZT_API_CLASS affine_map voxel_to_world(const voxelfield& volume, const char* target);
ZT_API_CLASS affine_map world_to_voxel(const voxelfield& volume, const char* target);
// The same as twelve doubles: matrix, then offset.
ZT_API int voxelfield_gettrans(const voxelfield* volume, const char* target, double* transform);
// From the middle of the first voxel to where files say that it is, if they do, along the directions that the
// volume has in the world. Slices from DICOM files begin there with its corner.
ZT_API_CLASS std::optional<vector3> way_to_place(const voxelfield& volume, const char* target);
// The record of what a layer of a view draws: it lies over the lowest layer as the files of both say, if
// their patients lie alike.
ZT_API_CLASS voxelfield volume_as_layer(const voxelfield& volume, const view& where);
// Where a view draws its voxels, in its frame of reference.
ZT_API_CLASS affine_map voxel_to_view(const voxelfield& volume, const view& where);
ZT_API_CLASS affine_map view_to_voxel(const voxelfield& volume, const view& where);
// From where the lowest layer is drawn to where its file says, if it does. All others depend on it.
std::optional<vector3> way_of_lowest_layer(const view& where);

// volume_move and volume_turn along and about the right, down and viewing axes of a view.
ZT_API int volume_move_reltoview(voxelfield* volume, const double* vector, const view* where);
ZT_API int volume_turn_reltoview(voxelfield* volume, const double* centre, double a, double b, double c,
                                 const view* where);

// Whether a layer that is drawn shows another patient than the volume.
bool shows_strangers(const view& where, const voxelfield& volume);
// To call when another volume comes to be seen. Layers over it that show other patients would pass for his:
// they are not drawn until one of their own is the current one, or they get another volume.
void hide_strangers();
// Before each picture: is it the turn of another patient, to whom layers belong that were hidden, or do not?
void follow_strangers();

// Puts the centre of a voxel where the view is; the camera's axes stay.
ZT_API void view_go_to_voxel(view* where, const voxelfield& volume, int x, int y, int z);

// Bounding boxes along the right, down and viewing axes. Outputs may be null.
ZT_API void gcs_update_viewaligned_bbox_vf2(const voxelfield* volume, const view* where, bbox* box);
ZT_API void gcs_get_viewaligned_bbox_vf2(const voxelfield* volume, const view* where, bbox* box);
ZT_API void gcs_get_viewaligned_bbox_vf(const voxelfield* volume, const view* where, double* min, double* max,
                                        double* extent);
ZT_API void vcs_clip_viewaligned_bbox_vf(double* point, const voxelfield* volume, const view* where);

// A field as a renderer finds it: that of the view, else its own, else that of the volume, if it shows the
// volume and the field fits.
ZT_API extrafield* volume_getfield_renderer(const char* path, int type, view* where, renderer* instance,
                                            voxelfield* volume);
// Its first plane, or the 3-D block at a position.
ZT_API void* volume_getfield_dataptr_renderer(const char* path, int type, view* where, renderer* instance,
                                              voxelfield* volume);
ZT_API void* volume_getfield_dataptr_renderer_at(const char* path, int type, view* where, renderer* instance,
                                                 voxelfield* volume, const ef_vector* position);

// Marks what the renderer shows of the first 3-D block: 0 visible, 1 hidden; with `clear_only` just the
// zeros.
ZT_API extrafield* voxel_recalc_hide(voxelfield* volume, renderer* instance, int clear_only);
