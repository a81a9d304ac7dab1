#include "processing/filter_weights.h"

#include <doctest/doctest.h>

TEST_CASE("weights fall with the distance") {
  using enum weight_shape;
  const struct {
    weight_shape shape;
    double width, at, weight;
  } cases[] = {
      {GAUSSIAN, 1, -1, std::exp(-0.5)},
      {EXPONENTIAL, 1, 2, std::exp(-1)},
      {SOFT_THRESHOLD, 3, 5, -2},
      {SOFT_THRESHOLD, 3, -5, 2},
      {SOFT_THRESHOLD, 3, 2, 0},
      {GAUSSIAN_DERIVATIVE, 2, 2, -0.5 * std::exp(-0.5)},
      {GAUSSIAN_DERIVATIVE, 2, -2, 0.5 * std::exp(-0.5)},
      {GAUSSIAN, 0, 0, 1},  // the centre alone
      {GAUSSIAN, 0, 1, 0},
      {EXPONENTIAL, 0, 0, 1},
      {GAUSSIAN_DERIVATIVE, 0, 0, 0},
  };
  for (const auto& c : cases) {
    CAPTURE(c.width);
    CAPTURE(c.at);
    CHECK(filter_weight(c.shape, c.width, c.at) == doctest::Approx(c.weight));
  }
  CHECK(filter_reach(0.7, 10, 100) == 7);
  CHECK(filter_reach(1e300, 1e300, 100) == 100);
}
