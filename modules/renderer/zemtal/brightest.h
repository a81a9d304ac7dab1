// The mode "MIP" where nothing but the colours of voxels decides.
#pragma once

#include "modules/renderer/zemtal/scene.h"
#include "modules/renderer_common/maximum_search.h"

inline bool exceeds(const clut_color& a, const clut_color& b) {
  return (a.r > b.r) | (a.g > b.g) | (a.b > b.b);
}
inline clut_color larger(const clut_color& a, const clut_color& b) {
  return {std::max(a.r, b.r), std::max(a.g, b.g), std::max(a.b, b.b), 0};
}
inline clut_color part_of(const clut_color& color, int part, int whole) {
  const auto channel = [=](uint16_t value) { return static_cast<uint16_t>(value * part / whole); };
  return {channel(color.r), channel(color.g), channel(color.b), 0};
}

class brightest_search {
 public:
  static bool serves(const raycast_scene& shared);

  brightest_search(const raycast_scene& shared, const brick_ranges& parts);
  void trace(const ray& start, rpix* pixel, rvox* hit) const;

 private:
  brick_table<clut_color> brightest(const brick_ranges& parts);

  // What a class shows: a colour by grey value, or always the first one.
  struct class_look {
    const clut_color* colors;
    uint16_t columns;  // a mask
  };

  const raycast_scene& shared_;
  class_look looks_[256];
  maximum_search<clut_color> search_;
};
