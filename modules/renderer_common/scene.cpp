#include "modules/renderer_common/scene.h"

#include <algorithm>
#include <climits>

int scene::steps_inside(const rvox& p, const rvox& step) const {
  const auto along = [this](int32_t place, int32_t speed, int axis) {
    if (speed > 0) return ((max[axis] << 16) - 1 - place) / speed;
    return speed < 0 ? (place - (min[axis] << 16)) / -speed : INT_MAX;
  };
  return std::min({along(p.x, step.x, 0), along(p.y, step.y, 1), along(p.z, step.z, 2)});
}
