#include "core/grey_scale.h"

#include <doctest/doctest.h>

#include <cmath>
#include <vector>

TEST_CASE("numbers come back from their grey values") {
  const struct {
    double lowest, highest;
    bool whole;
    double error;  // of what comes back
  } cases[] = {{0, 65535, true, 0},     {-1000, 3000, true, 0}, {-40000, 20000, true, 0},
               {70000, 70010, true, 0}, {0, 1, false, 1e-5},    {-1e-9, 1e-9, false, 2e-14},
               {0, 1e9, true, 1e4},     {0.5, 0.5, false, 0},   {5e15, 5e15, true, 0}};
  for (const auto& c : cases) {
    CAPTURE(c.lowest);
    CAPTURE(c.highest);
    const grey_scale scale = scale_for(c.lowest, c.highest, c.whole);
    const grey_coder coded(scale);
    for (const double number : {c.lowest, c.highest})
      CHECK(std::abs(scale.number(coded(number)) - number) <= c.error);
  }
  CHECK(scale_for(-1000, 3000, true) == scale_for(-1024, 100, true));  // all volumes of a patient alike
}

TEST_CASE("the highest number is not taken for a voxel without data") {
  CHECK(grey_coder(scale_for(0.1, 900, false))(900) < 65535);
  CHECK(grey_coder(scale_for(-5, 1e6, true))(1e6) < 65535);
  CHECK(grey_coder(scale_for(-20000, 32767, true))(32767) < 65535);
  // Slices of a PET, each with a scale that reaches as far as its numbers.
  const std::vector<grey_scale> slices = {{0.5, -16384}, {0.25, -8192}};
  CHECK(grey_coder(slices[0], common_scale(slices))(65535) < 65535);
}

TEST_CASE("slices of several scales get one that holds them all") {
  const std::vector<grey_scale> parts = {{1, -1000}, {0.5, 0}, {-2, 10}};
  const grey_scale all = common_scale(parts);
  for (const grey_scale& part : parts) {
    const grey_coder changed(part, all);
    for (const int grey : {0, 1000, 65535})
      CHECK(std::abs(all.number(changed(grey)) - part.number(grey)) <= all.slope);
  }
  CHECK(common_scale(std::vector<grey_scale>{{3, 4}, {3, 4}}) == grey_scale{3, 4});
}
