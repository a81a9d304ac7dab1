// The grey values that the current renderer marks. Some commands spare them.
#pragma once

#include <algorithm>
#include <cmath>

#include "view/view.h"
#include "volume/voxelfield.h"

// The stored value of one that is displayed in the volume's unit, such as HU.
inline int raw_grey(const voxelfield& volume, double shown) {
  const volume_metadata* const data = volume.metadata;
  const bool scaled = data && data->hu_factor != 0;
  const double raw = scaled ? std::nearbyint((shown - data->hu_offset) / data->hu_factor) : shown + 0.5;
  return std::isnan(raw) ? -1 : static_cast<int>(std::clamp(raw, -1e9, 1e9));
}

struct marked_greys {
  int from = -1, to = 65536;  // as they are given: `from` may be the larger one

  explicit marked_greys(const voxelfield& volume) {
    if (!curview || !curview->current_renderer) return;
    const value_range& mark = curview->current_renderer->gmark[1];
    from = raw_grey(volume, mark.min);
    to = raw_grey(volume, mark.max);
  }
  // Is a voxel of this class and grey value marked?
  bool cover(uint8_t value, int grey) const {
    if (value > 31 || from < 0) return false;
    return from <= to ? from <= grey && grey < to : grey < to || grey > from;
  }
};
