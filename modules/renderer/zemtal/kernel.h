// The kernel of the ray caster.
#pragma once

#include <optional>

#include "modules/renderer/zemtal/brightest.h"
#include "modules/renderer/zemtal/clouds.h"
#include "modules/renderer/zemtal/scene.h"

class raycast_kernel {
 public:
  raycast_kernel(const scene& what, const camera& from) : shared_(what, from) {}
  void study(const brick_ranges& parts);
  void trace(std::span<ray> rays, rpix* pixels, rvox* hits) const;

 private:
  const raycast_scene shared_;
  leap_table empty_;  // around what is visible
  // For modes in simple circumstances.
  std::optional<brightest_search> brightest_;
  std::optional<cloud_tracer> clouds_;
};
