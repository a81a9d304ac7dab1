#include "core/numbers.h"

#include <doctest/doctest.h>

#include <bit>
#include <cstdio>
#include <limits>
#include <random>
#include <string>

static std::string printed(double value) {
  char buffer[400];
  return std::string(buffer, static_cast<size_t>(snprintf(buffer, sizeof buffer, "%f", value)));
}

static std::string written(double value) {
  char buffer[max_fixed_text];
  return std::string(buffer, write_fixed(buffer, value));
}

TEST_CASE("write_fixed writes what printf writes") {
  const double limits[] = {0.0,
                           -0.0,
                           0.5,
                           0.0000005,
                           0.0000015,
                           -0.0000004,
                           0.9999995,
                           0.9999996,
                           1e15,
                           1e16,
                           1e22,
                           1e300,
                           -1e300,
                           5e-324,
                           1e-30,
                           1e-38,
                           4503599627370497.5,
                           9007199254740993.0,
                           999999.9999995,
                           2.5,
                           1.0 / 3,
                           0.00000762939453125,
                           0.0000019073486328125,
                           0.5000005,
                           std::numeric_limits<double>::infinity(),
                           -std::numeric_limits<double>::infinity()};
  for (const double value : limits) CHECK(written(value) == printed(value));

  std::mt19937_64 random(1);
  for (int i = 0; i < 200000; ++i) {
    // All magnitudes, then sixteenths of millionths, which hit the halves.
    const auto any = std::bit_cast<double>(random());
    const double value =
        i % 2 && any == any ? any : static_cast<double>(static_cast<int64_t>(random() >> 20)) / 1024;
    if (written(value) != printed(value)) FAIL("differs for " << printed(value));
  }
}
