// Where the light comes from: with the ray, from beside the eye, or the same for all rays.
#pragma once

#include "core/vectors.h"

struct light_frame {
  vector3 right, down, forward;
};

enum light_mode : int { LIGHT_FLAT_TOP = 7, LIGHT_PARALLEL = 8 };

// Of a ray with that direction, not of length 1 yet; not for LIGHT_PARALLEL.
inline vector3 light_of_ray(int mode, const vector3& direction, const light_frame& view) {
  static constexpr vector3 shares[] = {{},
                                       {0.1, 0.2, 0},
                                       {-0.1, 0.2, 0},
                                       {-0.1, -0.2, 0},
                                       {0.1, -0.2, 0},
                                       {0, 0, 0.2},
                                       {0, 0.3, 0},
                                       {0, 0.3, 0},
                                       {},
                                       {0, 0, -0.6}};
  const vector3& share = shares[mode];
  return direction + share.x * view.right + share.y * view.down + share.z * view.forward;
}
