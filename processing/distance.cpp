#include "processing/distance.h"

#include <cstring>

#include "core/waitbar.h"
#include "processing/voxel_block.h"
#include "volume/field_access.h"

namespace {

std::vector<voxel_block> blocks_between(voxelfield* volume, const ef_vector* from, const ef_vector* to) {
  ef_vector first = from && to ? *from : ef_vector_null, last = from && to ? *to : volume->size;
  ef_vector_limit1(&first, &volume->size);
  ef_vector_limit(&last, &volume->size);
  return blocks_of(volume, first, last);
}

// Runs change(begin, end) over the elements of one field, which `Field` picks from a row, on the workers.
template <auto Field, class Change>
extrafield* change_field(voxelfield* volume, const char* name, int type, const char* title,
                         const ef_vector* from, const ef_vector* to, const Change& change) {
  extrafield* const field = volume_getfield_checksize_volume(name, volume, type);
  if (!field) return nullptr;
  const auto body = [&](const slice_rows& rows, int&) {
    const voxel_row first = *rows.begin();
    if (!(first.*Field)) return;
    change(first.*Field, first.*Field + static_cast<size_t>(rows.last - rows.first) * first.width());
  };
  each_slice(title, blocks_between(volume, from, to), 0, body, at_abort::finish);
  extrafield_changed(field);
  return field;
}

}  // namespace

extrafield* voxel_distances_make(voxelfield* volume, const ef_vector* from, const ef_vector* to) {
  extrafield* field = volume_getfield_checksize_volume("Depth", volume, EF_U8);
  if (!field) return nullptr;
  waitbarInit("MakeDist", 1);
  for (const voxel_block& block : blocks_between(volume, from, to)) {
    if (block.depth) make_distance_map(block.depth.data, block.width, block.height, block.slices);
  }
  waitbarExit();
  extrafield_changed(field);
  return field;
}

extrafield* voxel_distances_set(voxelfield* volume, int value, const ef_vector* from, const ef_vector* to) {
  return change_field<&voxel_row::depth>(
      volume, "Depth", EF_U8, nullptr, from, to,
      [=](uint8_t* begin, uint8_t* end) { std::memset(begin, value, end - begin); });
}

extrafield* voxel_norm_set(voxelfield* volume, int value, const ef_vector* from, const ef_vector* to) {
  return change_field<&voxel_row::grey>(
      volume, "Norm", EF_U16, nullptr, from, to,
      [=](uint16_t* begin, uint16_t* end) { std::memset(begin, value, (end - begin) * sizeof *begin); });
}

extrafield* voxel_distances_decrement(voxelfield* volume, const ef_vector* from, const ef_vector* to) {
  return change_field<&voxel_row::depth>(volume, "Depth", EF_U8, "Distance--", from, to,
                                         [](uint8_t* begin, uint8_t* end) {
                                           for (uint8_t* d = begin; d < end; ++d)
                                             *d = static_cast<uint8_t>(*d - (*d != 0));
                                         });
}

extrafield* voxel_distances_normalize(voxelfield* volume, int value, const ef_vector* from,
                                      const ef_vector* to) {
  const auto far = static_cast<uint8_t>(value);
  return change_field<&voxel_row::depth>(volume, "Depth", EF_U8, "|Distance|", from, to,
                                         [=](uint8_t* begin, uint8_t* end) {
                                           for (uint8_t* d = begin; d < end; ++d) *d = *d ? far : uint8_t{0};
                                         });
}
