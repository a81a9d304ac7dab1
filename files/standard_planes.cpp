#include "files/standard_planes.h"

#include <vector>

#include "files/blocks.h"
#include "volume/field_access.h"

// Scripts may have put a field of other dimensions in its place.
static extrafield* whole_field(voxelfield* volume, const char* name, int type) {
  extrafield* const field = volume_getfield_checksize_volume(name, volume, type);
  const bool whole = field && field->plane_elements == static_cast<size_t>(volume->mult[2]) &&
                     field->plane_elements * field->plane_count == static_cast<size_t>(volume->mult[7]);
  return whole ? field : nullptr;
}

standard_planes::standard_planes(voxelfield* volume)
    : depth_(whole_field(volume, "Depth", EF_U8)),
      classes_(whole_field(volume, "Class", EF_U8)),
      norm_(whole_field(volume, "Norm", EF_U16)) {}

voxel_pointers standard_planes::at(size_t plane, size_t offset) const {
  return {depth_ ? depth_->plane<uint8_t>(plane) + offset : nullptr,
          classes_ ? classes_->plane<uint8_t>(plane) + offset : nullptr,
          norm_ ? norm_->plane<uint16_t>(plane) + offset : nullptr};
}

void standard_planes::mark_changed() const {
  for (extrafield* field : {norm_, classes_, depth_}) extrafield_changed(field);
}

namespace {

// A block of each value that stands for a field that the volume does not have.
struct absent_fields {
  static constexpr size_t largest_block = block_bytes / sizeof(uint32_t);
  std::vector<uint8_t> depth = std::vector<uint8_t>(largest_block, 1);
  std::vector<uint8_t> classes = std::vector<uint8_t>(largest_block, 0);
  std::vector<uint16_t> norm = std::vector<uint16_t>(largest_block, 0);

  voxel_pointers fill_in(voxel_pointers voxels) {
    if (!voxels.depth) voxels.depth = depth.data();
    if (!voxels.classes) voxels.classes = classes.data();
    if (!voxels.norm) voxels.norm = norm.data();
    return voxels;
  }
};

}  // namespace

bool write_records(FILE* stream, voxelfield* volume, const char* title) {
  const standard_planes planes(volume);
  absent_fields absent;
  const size_t block = volume->mult[2];
  return write_blocks(
      stream, sizeof(uint32_t), volume->mult[7], title, [&](void* records, size_t first, size_t count) {
        split_into_planes(block, first, count, [&](size_t plane, size_t offset, size_t piece, size_t done) {
          join_records(absent.fill_in(planes.at(plane, offset)), piece,
                       static_cast<uint32_t*>(records) + done);
        });
      });
}
