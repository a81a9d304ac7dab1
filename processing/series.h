// Volumes that are reduced along one axis: of a series of pictures remains one, or a few.
//
// Every voxel of the result is computed from the voxels that lie behind one another along the axis. The
// engine hands out strips of such series side by side, so that a kernel passes through the source row by row
// and computes many voxels at once:
//
//   each_series({"Sum", source, result, axis, from, to}, [](const series_strip& strip) {
//     for (const series_row& sample : strip.samples)
//       for (int x = 0; x < strip.count; ++x) strip.results[0].norm[x] += sample.norm[x];
//   });
#pragma once

#include <functional>
#include <span>

#include "core/export.h"
#include "volume/voxelfield.h"

// Neighbouring voxels at one position of the axis. The bytes are null where the volume has no such field.
struct series_row {
  uint16_t* norm;
  uint8_t *classes, *depth;
};

struct series_strip {
  int count;                            // series side by side
  std::span<const series_row> samples;  // by the source's positions along the axis; only to be read
  std::span<const series_row> results;  // by the result's
};

struct series_work {
  const char* title;  // of the progress bar; null for none
  voxelfield *source, *result;
  int axis;
  const ef_vector *from, *to;  // the blocks of the result to compute, by their positions from dimension 3 on
  int strip = 2048;            // how many series at most a kernel wants together
};

// Runs on the workers, between which nothing is shared but the kernel. How many voxels of the result were
// computed: fewer than all when the abort key ended it, 0 without grey values.
int64_t each_series(const series_work& work, const std::function<void(const series_strip&)>& kernel);

// The result lies where the source does and keeps its metadata, as far as they belong to what is left: sample
// `first` of the source came first, then every step-th. `removed` is a position that was left out, or -1.
// With `selected` all comes from sample `first` alone.
struct series_origin {
  int first = 0, step = 1, removed = -1;
  bool selected = false;
  bool single_values = false;  // takes the one value of that sample without a look at the others
};
void describe_result(voxelfield* result, const voxelfield& source, int axis, const series_origin& origin);
// For a result whose voxels were computed: no file holds its slices.
void forget_files(volume_metadata* store);
// For one that measures something else than the source: what is said of its greys does not hold, either.
void forget_greys(volume_metadata* store);
