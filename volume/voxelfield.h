// Volumes: the record, the list of all of them, the current one, selection and naming.
//
// Every volume has the fields "Norm" (u16 grey value or normal code), "Class" (u8) and "Depth" (u8). All
// operations run under the command lock; worker threads touch voxels only.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/log.h"
#include "volume/attachments.h"
#include "volume/extrafield.h"
#include "volume/index_vector.h"
#include "volume/metadata.h"

class MirelVolume;
struct var_scope;
struct view;

enum volume_type : int32_t { VOL_NORMAL = 0x1, VOL_RGB = 0x2, VOL_CAPSULE = 0x4, VOL_NORMRGB = 0x8 };
// What "Norm" holds then is half a colour, or the code of a direction: no number to compute with.
constexpr int32_t VOL_WITHOUT_GREYS = VOL_RGB | VOL_NORMRGB;
enum volume_flags : int32_t {
  VOL_NONSPATIAL = 0x1,
  VOL_INVERTED = 0x2,  // grey values display inverted
  VOL_SELECTED = 0x10000,
  VOL_NOTLOADED = 0x20000,
};
ZT_API const bitname vol_type_bitnames[];
ZT_API const bitname vol_flags_bitnames[];

constexpr uint32_t VOLUME_CHANGED = 0x1;

struct voxelfield {
  voxelfield* next;
  voxelfield* linked;  // owned: destroyed first
  MirelVolume* object;
  var_scope* vars;  // $vol[name]
  char name[32];
  int32_t dimensions;
  ef_vector size;
  int64_t mult[8];  // running products of the sizes: [0] a row, [1] a slice, [2] a 3-D block, [7] everything
  ef_vector grouppos;
  clip_box clip;
  size_t* rowoffs;
  size_t* sliceoffs;
  volume_metadata* metadata;
  double offset[3];  // world position of voxel (0, 0, 0)
  double scale[3];   // voxel edges
  double w2v[9], v2w[9], w2v_t[9], v2w_t[9], turn_cache[9], scaled_turn[9];  // from voxel_make_matrix
  double turn[9];           // row i: world direction of voxel axis i
  double orientation[9];    // patient: row direction, column direction, slice normal
  double patient_shift[3];  // of world_to_patient
  bool has_orientation;     // else the volume lies in the patient as it does in the world
  uint32_t changed;
  extrafield* fields;
  aliaslist* aliases;
  char series_uid[65];
  char FrameOfReference[65];
  int32_t type;
  int32_t flags;
  int32_t selnum;  // 0 not selected, then 1, 2, ...
  int32_t group;
  uint8_t classmap[256];
  uint64_t number;  // no other scan has it; it stays when the volume is renamed or cut

  size_t index(int x, int y, int z) const { return x + rowoffs[y] + sliceoffs[z]; }
};
ZT_API voxelfield* voxelfieldroot;
ZT_API voxelfield* curvoxelfield;

enum volume_create_flags : int { VOLUME_KEEP_NAME = 0x1, VOLUME_NOT_CURRENT = 0x2 };

// Life.
ZT_API voxelfield* voxelfield_create(const char* name, const ef_vector* size, int dimensions, int flags);
ZT_API int voxel_allocate_field(voxelfield* volume, int dimensions, const ef_vector* size, int no_depth,
                                int no_class);
ZT_API void voxelfield_base_init(voxelfield* record);
ZT_API void voxel_free_field(voxelfield* volume);
extern void (*volume_emptied)(const voxelfield*);  // its last step: renderers let go of the volume
ZT_API int voxelfield_destroy(voxelfield* volume);

// The current volume, names and order.
ZT_API int voxelfield_set(const char* text);
ZT_API int voxelfield_set_by_vf(voxelfield* volume);
ZT_API int voxelfield_rename(voxelfield* volume, const char* name);
ZT_API int voxelfield_rename_unique(voxelfield* volume, const char* name);
ZT_API int voxelfield_movetopos(voxelfield* volume, int position);
ZT_API voxelfield* get_voxelfield_by_name(const char* name);
ZT_API voxelfield* get_voxelfield_by_number(int n);  // in the list, from 0

// Selection and groups.
ZT_API void voxelfield_select(voxelfield* volume, int position);
ZT_API void voxelfield_toggleselect(voxelfield* volume, int position);
ZT_API void voxelfield_unselect(voxelfield* volume);
ZT_API void voxelfield_select_all();
ZT_API void voxelfield_unselect_all();
ZT_API void voxelfield_toggle_all();
ZT_API int get_voxelfield_maxselected();
ZT_API void get_voxelfield_grouprange(int* lowest, int* highest);
ZT_API int get_voxelfield_maxgroup();
ZT_API int getvolanz_fromgrouprange(int lowest, int highest);

ZT_API int voxel_fields_have_same_geometry(const voxelfield* a, const voxelfield* b);
ZT_API int volumeMarkDispByFoR(const char* frame_of_reference, uint32_t bits);
ZT_API void voxelfields_remove_changetag(uint32_t bits);
ZT_API int volume_metadata_get_savevar(int index, const char** name, const char** value);

// Counters that others watch; each call counts up and sends.
void volume_list_changed();
void volume_data_changed();
