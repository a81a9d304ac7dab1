#include "processing/voxel_block.h"

#include "volume/voxelfield.h"

template <class T>
static voxels<T> part_of(const extrafield* field, const ef_vector& position) {
  T* const data = static_cast<T*>(extrafield_block(field, position));
  return data ? voxels<T>{data, field->size[0], field->size[1], field->size[2]} : voxels<T>{};
}

voxel_block block_at(const extrafield* grey, const extrafield* classes, const extrafield* depth,
                     const ef_vector& position) {
  voxel_block block = {part_of<uint16_t>(grey, position), part_of<uint8_t>(classes, position),
                       part_of<uint8_t>(depth, position), position};
  for (const extrafield* const field : {grey, classes, depth}) {
    if (!field) continue;
    block.width = field->size[0];
    block.height = field->size[1];
    block.slices = field->size[2];
  }
  return block;
}

std::vector<voxel_block> blocks_of(voxelfield* volume, const ef_vector& from, const ef_vector& to) {
  const auto field = [&](const char* name, int type) {
    return volume_getfield_checksize_volume(name, volume, type);
  };
  const extrafield *const grey = field("Norm", EF_U16), *const classes = field("Class", EF_U8),
                          *const depth = field("Depth", EF_U8);
  std::vector<voxel_block> blocks;
  ef_vector position = from;
  do blocks.push_back(block_at(grey, classes, depth, position));
  while (ef_vector_next(&position, 3, from, to));
  return blocks;
}
