// The mode "VFG" where nothing but class and grey value decides: rays go side by side through what is not
// empty.
#pragma once

#include <array>

#include "modules/renderer/zemtal/scene.h"

class cloud_tracer {
 public:
  static bool serves(const raycast_scene& shared);

  cloud_tracer(const raycast_scene& shared, const brick_ranges& parts);
  void trace(std::span<const ray> rays, rpix* pixels, rvox* hits) const;

  struct class_look {
    uint32_t r, g, b, a;
    uint32_t opacity;
  };

 private:
  const raycast_scene& shared_;
  leap_table empty_;
  std::array<class_look, 256> looks_;
  std::vector<uint8_t> percents_;  // of the grey window, for each grey value
};
