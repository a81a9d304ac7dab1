// What the rays of a picture share: the volume with its fields, and where it lies.
//
// Rays walk among voxels. Positions are 16.16 fixed point: 65536 is one voxel, and voxel i holds the
// positions from i to i + 1. Each step is one voxel long, whatever its direction.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "view/lamina.h"
#include "view/render.h"
#include "view/vectors.h"
#include "volume/voxelfield.h"

// Maps p to matrix * p + offset.
struct affine_map {
  double matrix[9];
  vector3 offset;

  vector3 turn(const vector3& v) const { return matrix_times(matrix, v); }
  vector3 operator()(const vector3& p) const { return turn(p) + offset; }
};

struct scene {
  const view* where;
  const renderer* instance;
  const voxelfield* volume;
  const uint16_t* norm;  // of the selected point, as the other two; any may be null
  const uint8_t* classes;
  const uint8_t* depth;
  int size[3];
  ptrdiff_t row, slice;  // elements from a voxel to its neighbours along y and z
  int min[3], max[3];    // only voxels in this box are drawn
  affine_map to_view, to_voxel;
  lamina_loccut cuts[16];
  const uint16_t* columns;  // of the colour table, for each grey value
  const uint8_t* overlay;   // rows of the colour table for marked grey values, else 0xff

  // Of the voxel that holds a position.
  ptrdiff_t element(const rvox& p) const { return (p.x >> 16) + (p.y >> 16) * row + (p.z >> 16) * slice; }
  bool holds(const rvox& p) const {
    const auto within = [this](int32_t place, int axis) {
      return place >> 16 >= min[axis] && place >> 16 < max[axis];
    };
    return within(p.x, 0) && within(p.y, 1) && within(p.z, 2);
  }
  // How many steps a ray can go from a position in the box without leaving it.
  int steps_inside(const rvox& p, const rvox& step) const;
  // By one of the planes that a class record asks for.
  bool is_cut(uint32_t options, const rvox& p) const {
    for (uint32_t asked = options >> 16; asked; asked &= asked - 1) {
      const lamina_loccut& cut = cuts[std::countr_zero(asked)];
      const uint32_t side = static_cast<uint32_t>(cut.a) * (p.x >> 16) +
                            static_cast<uint32_t>(cut.b) * (p.y >> 16) +
                            static_cast<uint32_t>(cut.c) * (p.z >> 16);
      if (static_cast<int32_t>(side) < cut.d) return true;
    }
    return false;
  }
  const clut_color& color(int row_number, int column) const {
    return instance->clut[row_number * 512 + column];
  }
};
