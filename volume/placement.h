// Where a volume lies in the world, and the vector and rotation functions that the program shares.
//
// Matrices are 3 x 3, row by row. A voxel position v lies at world position v2w * v + offset.
#pragma once

#include "core/export.h"
#include "core/vectors.h"
#include "volume/voxelfield.h"

struct grey_scale;
struct number_range;

ZT_API voxelfield* voxel_make_matrix(voxelfield* volume);  // after every change of scale or turn
ZT_API void voxel_turn_matrix_init(voxelfield* volume);
ZT_API_CLASS affine_map voxel_to_world(const voxelfield& volume);
ZT_API_CLASS affine_map world_to_voxel(const voxelfield& volume);  // not finite when the volume is flat
// How closely each axis follows a direction in the world, however long the voxels are.
ZT_API_CLASS vector3 volume_axes_along(const voxelfield& volume, const vector3& direction);
// The directions of the voxel axes in the patient, row by row, as other programs want them. DICOM slices lie
// unturned in the world, whatever their orientation, until somebody turns them.
const double* volume_patient_axes(const voxelfield& volume);
// Points of the world in the patient, where x runs to the left, y to the back and z to the head. From the
// corner of a voxel, where it begins, the map leads to its middle, which files tell. So it only changes, by
// less than a voxel, when the volume turns or gets other voxels.
ZT_API_CLASS affine_map world_to_patient(const voxelfield& volume);
// Except that files tell the middle of a voxel. False for oblique slices from DICOM files.
ZT_API bool volume_lies_as_in_patient(const voxelfield& volume);
// Lengths and places count in the unit of the other volume from now on, if both tell theirs. The metadata,
// which the copy for a layer shares, keep the old one: once is enough.
ZT_API void volume_take_unit(voxelfield* volume, const voxelfield& other);
// To call when both places of the volume are new: its first voxel lies there.
void volume_set_patient_place(voxelfield* volume, const vector3& place);
// To call when so many voxels along an axis have become one. The volume begins where it did, but files tell
// the middle of its first voxel, which lies elsewhere in the patient now.
void volume_merge_voxels(voxelfield* volume, int axis, int count);
// After the data's: all voxels stay where they lie in space.
ZT_API void volume_swap_axes(voxelfield* volume, int i, int j);
// To call when the turn was changed: the orientation in the patient follows, and the matrices.
voxelfield* volume_turned(voxelfield* volume);
ZT_API int volume_checkclip(voxelfield* volume);
ZT_API int voxelfield_checkphysicalsize(voxelfield* volume);
ZT_API int volume_move(voxelfield* volume, const double* vector);
ZT_API int volume_turn(voxelfield* volume, const double* centre, double a, double b, double c);
// Every point p of the volume comes to map(p), which turns and moves only.
ZT_API void volume_transform(voxelfield* volume, const affine_map& map);
void volume_turn_by(voxelfield* volume, const double* centre, const double* matrix);

ZT_API void mat_get_turnmat(const char* axis, double angle, double* matrix);
ZT_API int matrix_make_turnmatrix(double a, double b, double c, double* matrix);
ZT_API int euler_to_tmatrix(double x, double y, double z, double* matrix);
ZT_API int tmatrix_to_euler(const double* matrix, double* angles);

ZT_API int32_t polartab[65536][4];  // directions times 4096: azimuth + 360 * (elevation + 90)
ZT_API uint16_t fast_sqrt_table[65536];
ZT_API void vec_init();
ZT_API void vectopolarindex(const double* vector, int* index, double* length);
ZT_API int vecindex_flip(int index);
ZT_API const char* vec_getmaxaxis_str(const double* vector, int mode);
ZT_API void vec_lfp(const double* p1, const double* d1, const double* p2, const double* d2, double* a,
                    double* b);

// Bounding boxes in world coordinates. Outputs may be null.
struct bbox {
  double min[3];
  double max[3];
  double extent[3];
};
ZT_API bbox* bbox_clear(bbox* box);  // empty: from +1000000 to -1000000
ZT_API void bbox_add(bbox* box, const double* point);
// The corners of a block of that size, as the map places them.
void bbox_add_corners(const ef_vector& size, const affine_map& map, bbox* box);
void bbox_copy_parts(const bbox& box, double* min, double* max, double* extent);
void bbox_clip(double* point, const bbox& box);                        // moves the point into the box
ZT_API void gcs_update_bbox_vf2(const voxelfield* volume, bbox* box);  // adds the volume's corners
ZT_API void gcs_get_bbox_vf2(const voxelfield* volume, bbox* box);
ZT_API void gcs_get_bbox_vf(const voxelfield* volume, double* min, double* max, double* extent);
ZT_API void gcs_clip_bbox_vf(double* point, const voxelfield* volume);
ZT_API void lcs_clip_gcsbbox_vf(double* point, const voxelfield* volume);  // a point in voxels
ZT_API bbox global_bbox;                                                   // around all volumes
ZT_API void voxelfield_setup_global_bbox();
ZT_API void voxelfield_update_global_bbox(const voxelfield* volume);

// Between the record and the metadata keys that files carry. Flag 1: the DICOM rules, 2: the system's own
// keys.
ZT_API int voxel_getfromvars(voxelfield* volume, int flags);
ZT_API int voxel_settovars(voxelfield* volume);
ZT_API int voxel_hasHU(const voxelfield* volume);
// The numbers that the grey values stand for: themselves, when the metadata say nothing.
grey_scale volume_scale(const voxelfield& volume);
void volume_set_scale(voxelfield* volume, const grey_scale& scale);  // of all slices
const extrafield* volume_greys(const voxelfield& volume);  // null when a script's field is in their place
number_range volume_numbers(const voxelfield& volume);     // of all its grey values
// Other grey values for the same numbers, in the part with that size at the position.
void volume_rescale(voxelfield* volume, const ef_vector& position, const ef_vector& size,
                    const grey_scale& from, const grey_scale& to);
// The volume's scale becomes that of each slice, in place of those in the files that the slices came from.
void settle_scale(volume_metadata* store);
ZT_API const char* voxel_HU_Unitname(const voxelfield* volume);
// Of photographs, and of scans whose files do not tell where the patient lay, nobody knows the sides.
ZT_API bool volume_has_sides(const voxelfield& volume);
