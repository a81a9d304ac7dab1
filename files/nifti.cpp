// NIfTI-1 files of the grey values, header and data in one.
#include <algorithm>
#include <cstring>

#include "core/file_access.h"
#include "files/blocks.h"
#include "files/volume_files.h"
#include "volume/field_access.h"
#include "volume/placement.h"

namespace {

// All numbers have their low byte first.
struct nifti_header {
  int32_t sizeof_hdr = 348;
  char unused_1[34] = {};
  char regular = 'r';
  char dim_info = 0;
  int16_t dim[8] = {};
  char unused_2[14] = {};
  int16_t datatype = 512;  // 16 bits without sign
  int16_t bitpix = 16;
  int16_t slice_start = 0;
  float pixdim[8] = {};
  float vox_offset = 352;
  float scl_slope = 0, scl_inter = 0;  // a slope of 0: the numbers are as they stand
  char unused_3[3] = {};
  char units = 0;  // millimetres for everybody
  char unused_4[24] = {};
  char descrip[80] = {};
  char aux_file[24] = {};
  int16_t qform_code = 0;
  int16_t sform_code = 1;
  float quaternion_and_offset[6] = {};
  float srow[3][4] = {};
  char intent_name[16] = {};
  char magic[4] = {'n', '+', '1', 0};
  char extension[4] = {};
};
static_assert(sizeof(nifti_header) == 352 && offsetof(nifti_header, units) == 123 &&
              offsetof(nifti_header, descrip) == 148 && offsetof(nifti_header, srow) == 280);

// In the volume's unit. The format's x runs to the right and its y to the front, ours the other way.
void set_placement(nifti_header* header, const voxelfield& volume) {
  const double* const axes = volume_patient_axes(volume);
  const vector3 place = world_to_patient(volume)(vector_of(volume.offset));
  const double offset[] = {place.x, place.y, place.z};
  for (int row = 0; row < 3; ++row) {
    const double sign = row < 2 ? -1 : 1;
    for (int axis = 0; axis < 3; ++axis) {
      const double step = volume.scale[axis] * axes[3 * axis + row];
      header->srow[row][axis] = static_cast<float>(sign * step + 0.0);  // no negative zeros
    }
    header->srow[row][3] = static_cast<float>(sign * offset[row] + 0.0);
  }
}

}  // namespace

int voxel_save_grey_NIFTI(voxelfield* volume, const char* path) {
  const extrafield* const field = volume_getfield_checksize_defpath("Norm", EF_U16);
  if (!volume || !field) return FILE_NO_FIELD;
  if (volume->type & VOL_WITHOUT_GREYS) {
    debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "A volume of colours has no grey values.\n");
    return FILE_NO_FIELD;
  }
  const size_t voxels = volume->mult[7];
  if (field->plane_elements * field->plane_count != voxels) return FILE_NO_FIELD;
  const int dimensions = volume->dimensions;
  if (dimensions > 7 || std::ranges::any_of(volume->size.v, [](int extent) { return extent > INT16_MAX; })) {
    debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "The volume is too large for NIfTI-1.\n");
    return FILE_NO_FIELD;
  }
  nifti_header header;
  header.dim[0] = static_cast<int16_t>(dimensions);
  for (int i = 0; i < 7; ++i) header.dim[i + 1] = static_cast<int16_t>(volume->size[i]);
  for (int i = 0; i < 3; ++i) header.pixdim[i + 1] = static_cast<float>(volume->scale[i]);
  memcpy(header.descrip, volume->name, strnlen(volume->name, sizeof header.descrip));
  set_placement(&header, *volume);
  constexpr char micrometres = 3;
  if (volume->metadata && strcmp(volume->metadata->physicalsize_unit, "um") == 0) header.units = micrometres;
  if (voxel_hasHU(volume)) {
    header.scl_slope = static_cast<float>(volume->metadata->hu_factor);
    header.scl_inter = static_cast<float>(volume->metadata->hu_offset);
  }

  saved_file file(path);
  if (!file) return FILE_NOT_OPENED_TO_SAVE;
  fwrite(&header, sizeof header, 1, file.stream());
  const bool written = write_blocks(
      file.stream(), sizeof(uint16_t), voxels, "Saving NIFTI", [&](void* block, size_t first, size_t count) {
        split_into_planes(field->plane_elements, first, count,
                          [&](size_t plane, size_t offset, size_t piece, size_t done) {
                            memcpy(static_cast<uint16_t*>(block) + done,
                                   field->plane<uint16_t>(plane) + offset, piece * sizeof(uint16_t));
                          });
      });
  return written && file.commit() ? 0 : int{FILE_NOT_WRITTEN};
}
