#include "files/slice_scale.h"

#include <algorithm>
#include <cmath>

constexpr double largest_grey = 65535;

grey_scale common_scale(std::span<const grey_scale> slices) {
  double lowest = HUGE_VAL, highest = -HUGE_VAL;
  for (const grey_scale& slice : slices) {
    const double end = slice.intercept + slice.slope * largest_grey;
    lowest = std::min({lowest, slice.intercept, end});
    highest = std::max({highest, slice.intercept, end});
  }
  return {(highest - lowest) / largest_grey, lowest};
}

void rescale(const slice_picture& picture, const grey_scale& from, const grey_scale& to) {
  if (from == to || !(to.slope > 0)) return;
  const double factor = from.slope / to.slope, offset = (from.intercept - to.intercept) / to.slope + 0.5;
  uint8_t* const planes = picture.planes;
  for (size_t i = 0; i < picture.pixels(); ++i) {
    const double value = (planes[2 * i] << 8 | planes[2 * i + 1]) * factor + offset;
    const auto grey = static_cast<uint16_t>(std::clamp(value, 0.0, largest_grey));
    planes[2 * i] = static_cast<uint8_t>(grey >> 8);
    planes[2 * i + 1] = static_cast<uint8_t>(grey);
  }
}

void set_scale(voxelfield* volume, const grey_scale& scale) {
  const ef_vector everywhere = ef_vector_all(-1);
  const auto set = [&](const char* name, double number) {
    char text[32];
    snprintf(text, sizeof text, "%.9g", number);
    volume_metadata_set_var(volume->metadata, name, text, &everywhere);
  };
  set("**Dicom/(0028,1052)RescaleIntercept", scale.intercept);
  set("**Dicom/(0028,1053)RescaleSlope", scale.slope);
  volume->metadata->hu_offset = scale.intercept;
  volume->metadata->hu_factor = scale.slope;
}
