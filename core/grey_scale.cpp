#include "core/grey_scale.h"

#include <algorithm>
#include <cmath>
#include <functional>

// The largest -2^n at most that small, so that -1024 is a grey value of 0 in every volume of a patient.
static double power_of_two_below(double value) {
  double power = -1;
  while (power > value) power *= 2;
  return power;
}

grey_scale scale_for(double lowest, double highest, bool whole) {
  if (lowest == highest && !whole) return {1, lowest};
  if (!whole || highest - lowest > largest_grey) return {(highest - lowest) / largest_scaled_grey, lowest};
  if (lowest >= 0) return {1, highest > largest_grey ? lowest : 0};
  const double offset = power_of_two_below(lowest);
  return {1, highest - offset > largest_scaled_grey ? lowest : offset};
}

grey_scale common_scale(std::span<const grey_scale> parts) {
  if (std::ranges::adjacent_find(parts, std::not_equal_to()) == parts.end())
    return parts.empty() ? grey_scale() : parts[0];
  double lowest = HUGE_VAL, highest = -HUGE_VAL;
  for (const grey_scale& part : parts) {
    const double end = part.number(largest_grey);
    lowest = std::min({lowest, part.intercept, end});
    highest = std::max({highest, part.intercept, end});
  }
  return {(highest - lowest) / largest_scaled_grey, lowest};
}
