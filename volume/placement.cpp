// Volumes in the world: cached matrices, moving and turning, and what keeps clip box and scale sane.
#include "volume/placement.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "processing/matrix.h"

voxelfield* voxel_make_matrix(voxelfield* v) {
  for (int i = 0; i < 3; ++i) {
    for (int k = 0; k < 3; ++k) {
      const double turn = v->turn[3 * i + k];
      v->w2v[3 * i + k] = v->w2v_t[3 * k + i] = turn / v->scale[i];
      v->v2w_t[3 * i + k] = v->v2w[3 * k + i] = v->scaled_turn[3 * i + k] = turn * v->scale[i];
      v->turn_cache[3 * i + k] = turn;
    }
  }
  return v;
}

void voxel_turn_matrix_init(voxelfield* volume) {
  for (int i = 0; i < 9; ++i) volume->turn[i] = i % 4 == 0;
  voxel_make_matrix(volume);
}

int voxelfield_gettrans(const voxelfield* volume, const char*, double* transform) {
  std::copy_n(volume->v2w, 9, transform);
  std::copy_n(volume->offset, 3, transform + 9);
  return 0;
}

int volume_checkclip(voxelfield* volume) {
  for (int i = 0; i < volume->dimensions; ++i) {
    int32_t& min = volume->clip.min[i];
    int32_t& max = volume->clip.max[i];
    if (min > max) std::swap(min, max);
    if (min == max) ++max;
    min = std::clamp(min, 0, std::max(volume->size[i] - 1, 0));
    max = std::clamp(max, 1, std::max(volume->size[i], 1));
  }
  return 0;
}
