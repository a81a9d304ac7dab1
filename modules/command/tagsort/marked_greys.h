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

class marked_greys {
 public:
  // Fills leave the upper limit open, cuts do not.
  enum upper_limits { below_the_last, to_the_last };

  marked_greys() = default;  // none
  marked_greys(const voxelfield& volume, const renderer* by, upper_limits rule) : rule_(rule) {
    if (!by) return;
    from_ = raw_grey(volume, by->gmark[1].min);
    to_ = raw_grey(volume, by->gmark[1].max);
  }
  // Is a voxel of this class and grey value marked?
  bool cover(uint8_t value, int grey) const {
    if (value > 31 || from_ < 0) return false;
    if (from_ > to_) return grey < to_ || grey > from_;
    return from_ <= grey && grey < to_ + (rule_ == to_the_last);
  }

 private:
  int from_ = -1, to_ = 65536;  // as they are given: the first may be the larger one
  upper_limits rule_ = below_the_last;
};
