// What the tests of fields share: plain addressing, values that tell their position, all worker counts.
#pragma once

#include <doctest/doctest.h>

#include <cstdint>
#include <memory>

#include "core/global_state.h"
#include "volume/extrafield.h"
#include "volume/voxels.h"

struct field_delete {
  void operator()(extrafield* field) const { extrafield_free(field); }
};
using field_ptr = std::unique_ptr<extrafield, field_delete>;

// Runs the body with 0, 1, 3 and 32 workers.
template <class Body>
void with_workers(Body&& body) {
  const int before = global_config.threads;
  for (const int workers : {0, 1, 3, 32}) {
    CAPTURE(workers);
    global_config.threads = workers;
    body();
  }
  global_config.threads = before;
}

inline char* element_at(const extrafield& field, const ef_vector& position) {
  size_t element = 0, plane = 0;
  for (int i = field.dimensions; i-- > 0;) {
    size_t& index = i < field.plane_dimensions ? element : plane;
    index = index * field.size[i] + position[i];
  }
  return field.plane<char>(plane) + element * field.element_size;
}

template <class Body>
void each_position(const ef_vector& size, Body&& body) {
  ef_vector position;
  for (int i = 0; i < 8;) {
    body(position);
    for (i = 0; i < 8 && ++position[i] >= size[i]; ++i) position[i] = 0;
  }
}

// The bytes that a test puts at a position.
inline uint64_t mark(const ef_vector& position) {
  uint64_t hash = 1;
  for (int i = 0; i < 8; ++i) hash = (hash + static_cast<uint32_t>(position[i])) * 0x9e3779b97f4a7c15;
  return hash ^ hash >> 29;
}

inline void mark_positions(extrafield& field) {
  each_position(field.size, [&](const ef_vector& position) {
    const uint64_t value = mark(position);
    memcpy(element_at(field, position), &value, std::min<size_t>(field.element_size, 8));
  });
}

// How many elements of the box do not hold the mark of the position that `origin` gives for theirs?
template <class Origin>
size_t misplaced(const extrafield& field, const ef_vector& box, Origin&& origin) {
  size_t wrong = 0;
  each_position(box, [&](const ef_vector& position) {
    const uint64_t value = mark(origin(position));
    wrong += memcmp(element_at(field, position), &value, std::min<size_t>(field.element_size, 8)) != 0;
  });
  return wrong;
}

// The current volume of a test, in no list: axis along axis, with the three standard fields.
struct test_volume : voxelfield {
  test_volume(int x, int y, int z, int t = 1, int echo = 1) : voxelfield() {
    strcpy(name, "test");
    size = clip.max = {{x, y, z, t, echo, 1, 1, 1}};
    dimensions = std::max(3, ef_vector_finddim(&size));
    for (int i = 0; i < 3; ++i) v2w[4 * i] = w2v[4 * i] = scale[i] = 1;
    extrafield_add(&fields, extrafield_alloc_dim("Depth", EF_U8, dimensions, 3, size.v));
    extrafield_add(&fields, extrafield_alloc_dim("Class", EF_U8, dimensions, 3, size.v));
    extrafield_add(&fields, extrafield_alloc_dim("Norm", EF_U16, dimensions, 3, size.v));
    curvoxelfield = this;
  }
  ~test_volume() {
    extrafield_del_all(&fields);
    aliaslist_del_all(&aliases);
    curvoxelfield = nullptr;
  }
  voxels<uint16_t> grey() { return volume_block<uint16_t>(this, "Norm"); }
  voxels<uint8_t> classes() { return volume_block<uint8_t>(this, "Class"); }
  voxels<uint8_t> depth() { return volume_block<uint8_t>(this, "Depth"); }
};
