// How much a neighbour counts in the gaussian filters: by its distance, or by how far its value is.
#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

enum class weight_shape {
  GAUSSIAN,
  EXPONENTIAL,
  SOFT_THRESHOLD,       // 0 within the width, beyond it the rest, towards the centre
  GAUSSIAN_DERIVATIVE,  // the first one
};

// Of offset or difference `at`. With the width 0 only the centre itself counts.
inline double filter_weight(weight_shape shape, double width, double at) {
  const double distance = std::abs(at);
  if (shape == weight_shape::SOFT_THRESHOLD) {
    return distance < width ? 0 : std::copysign(distance - width, -at);
  }
  if (width == 0) return at == 0 && shape != weight_shape::GAUSSIAN_DERIVATIVE ? 1 : 0;
  if (shape == weight_shape::EXPONENTIAL) return std::exp(-distance / (2 * width));
  const double gaussian = std::exp(-0.5 * (at / width) * (at / width));
  return shape == weight_shape::GAUSSIAN ? gaussian : -at / (width * width) * gaussian;
}

// Those of the offsets -reach to reach.
inline std::vector<double> filter_weights(weight_shape shape, double width, int reach) {
  std::vector<double> weights;
  for (int i = -reach; i <= reach; ++i) weights.push_back(filter_weight(shape, width, i));
  return weights;
}

// Whole voxels within `factor` widths, at most `limit`.
inline int filter_reach(double width, double factor, int limit) {
  const double reach = width * factor + 0.00001;
  return reach < limit ? static_cast<int>(reach) : limit;
}
