// The mode "MIP" where nothing but the colours of voxels decides.
#pragma once

#include <array>
#include <span>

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
inline clut_color just_below(const clut_color& color) {
  const auto channel = [](uint16_t value) { return static_cast<uint16_t>(value - (value > 0)); };
  return {channel(color.r), channel(color.g), channel(color.b), 0};
}

class brightest_search {
 public:
  static bool serves(const raycast_scene& shared);

  brightest_search(const raycast_scene& shared, const brick_ranges& parts);
  void trace(std::span<const ray> rays, rpix* pixels, rvox* hits) const;

 private:
  brick_table<clut_color> brightest(const brick_ranges& parts);

  const raycast_scene& shared_;
  // What voxels show: black where rays pass over them.
  std::array<clut_color, slice_classes * 512 + 256> colors_;
  maximum_search<clut_color> search_;
};
