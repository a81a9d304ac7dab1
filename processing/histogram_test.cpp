#include "processing/histogram.h"

#include <doctest/doctest.h>

#include <random>
#include <vector>

#include "volume/field_testing.h"
#include "volume/sets.h"

TEST_CASE("histograms count runs, ends of slices and chosen classes") {
  test_volume volume(13, 5, 9);  // slices do not end with a whole group of voxels
  std::mt19937 random(3);
  uint16_t value = 0;
  const auto grey = volume.grey();
  const auto classes = volume.classes();
  for (size_t i = 0; i < grey.size(); ++i) {
    if (random() % 8 == 0) value = static_cast<uint16_t>(random() % 3 * 32767);
    grey.data[i] = value;
    classes.data[i] = random() % 16 == 0;
  }
  sets_zero(SET_SCRATCH);
  sets[0] |= SET_SCRATCH;
  for (const bool all : {false, true}) {
    std::vector<uint64_t> wanted(grey_values, 1);  // adds to what is there
    for (size_t i = 0; i < grey.size(); ++i) wanted[grey.data[i]] += all || classes.data[i] == 0;
    with_workers([&] {
      std::vector<uint64_t> counts(grey_values, 1);
      grey_histogram(grey, all ? voxels<uint8_t>{} : classes, SET_SCRATCH, counts.data());
      CHECK(counts == wanted);
    });
  }
}
