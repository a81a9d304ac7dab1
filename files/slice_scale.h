// Series whose slices scale their grey values differently, as counts of decays do: one scale for all.
#pragma once

#include <span>

#include "files/picture_reader.h"
#include "volume/voxelfield.h"

struct grey_scale {
  double slope = 1, intercept = 0;
  bool operator==(const grey_scale&) const = default;
};

// One that reaches every value that a slice can hold.
grey_scale common_scale(std::span<const grey_scale> slices);
// Changes the picture's grey values from one scale to the other.
void rescale(const slice_picture& picture, const grey_scale& from, const grey_scale& to);
// Takes precedence over what the single slices say.
void set_scale(voxelfield* volume, const grey_scale& scale);
