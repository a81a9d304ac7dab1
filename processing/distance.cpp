#include "processing/distance.h"

#include <algorithm>
#include <cstring>

#include "core/parallel.h"
#include "core/waitbar.h"
#include "volume/field_access.h"

namespace {

// The 3-D blocks whose positions in dimensions 3 and up lie in a range; the first always counts.
template <class Body>
void for_blocks(const voxelfield& volume, const ef_vector* from, const ef_vector* to, Body&& body) {
  ef_vector first = ef_vector_null;
  ef_vector last = volume.size;
  if (from && to) {
    first = *from;
    last = *to;
  }
  ef_vector_limit1(&first, &volume.size);
  ef_vector_limit(&last, &volume.size);
  ef_vector position = first;
  for (;;) {
    size_t plane = 0;
    size_t step = 1;
    for (int d = 3; d < volume.dimensions; ++d) {
      plane += position[d] * step;
      step *= volume.size[d];
    }
    body(plane);
    int d = 3;
    while (d < volume.dimensions && ++position[d] >= last[d]) {
      position[d] = first[d];
      ++d;
    }
    if (d >= volume.dimensions) return;
  }
}

// Runs change(begin, end) over the blocks' elements on the workers, slice by slice.
template <class Element, class Change>
extrafield* change_field(voxelfield* volume, const char* name, int type, const char* title,
                         const ef_vector* from, const ef_vector* to, Change&& change) {
  extrafield* field = volume_getfield_checksize_volume(name, volume, type);
  if (!field) return nullptr;
  const size_t slice = static_cast<size_t>(volume->size[0]) * volume->size[1];
  for_blocks(*volume, from, to, [&](size_t plane) {
    auto* data = field->plane<Element>(plane);
    waitbarInit(title, volume->size[2]);
    parallel_slabs(volume->size[2], [&](int64_t first, int64_t last, int worker) {
      change(data + first * slice, data + last * slice);
      waitbarUpdate(worker, static_cast<int>(last - first), 0);
    });
    waitbarExit();
  });
  extrafield_changed(field);
  return field;
}

}  // namespace

extrafield* voxel_distances_make(voxelfield* volume, const ef_vector* from, const ef_vector* to) {
  extrafield* field = volume_getfield_checksize_volume("Depth", volume, EF_U8);
  if (!field) return nullptr;
  waitbarInit("MakeDist", 1);
  for_blocks(*volume, from, to, [&](size_t plane) {
    make_distance_map(field->plane<uint8_t>(plane), volume->size[0], volume->size[1], volume->size[2]);
  });
  waitbarExit();
  extrafield_changed(field);
  return field;
}

extrafield* voxel_distances_set(voxelfield* volume, int value, const ef_vector* from, const ef_vector* to) {
  return change_field<uint8_t>(volume, "Depth", EF_U8, nullptr, from, to,
                               [=](uint8_t* begin, uint8_t* end) { std::memset(begin, value, end - begin); });
}

extrafield* voxel_norm_set(voxelfield* volume, int value, const ef_vector* from, const ef_vector* to) {
  return change_field<uint16_t>(
      volume, "Norm", EF_U16, nullptr, from, to,
      [=](uint16_t* begin, uint16_t* end) { std::memset(begin, value, (end - begin) * sizeof *begin); });
}

extrafield* voxel_distances_decrement(voxelfield* volume, const ef_vector* from, const ef_vector* to) {
  return change_field<uint8_t>(volume, "Depth", EF_U8, "Distance--", from, to,
                               [](uint8_t* begin, uint8_t* end) {
                                 for (uint8_t* d = begin; d < end; ++d)
                                   *d = static_cast<uint8_t>(*d - (*d != 0));
                               });
}

extrafield* voxel_distances_normalize(voxelfield* volume, int value, const ef_vector* from,
                                      const ef_vector* to) {
  const auto far = static_cast<uint8_t>(value);
  return change_field<uint8_t>(volume, "Depth", EF_U8, "|Distance|", from, to,
                               [=](uint8_t* begin, uint8_t* end) {
                                 for (uint8_t* d = begin; d < end; ++d) *d = *d ? far : uint8_t{0};
                               });
}
