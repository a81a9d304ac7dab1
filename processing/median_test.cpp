#include "processing/median.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "volume/field_testing.h"

namespace {

struct seen_value {
  int value, weight;
};

uint16_t plain_median(const std::vector<seen_value>& seen) {
  std::vector<int> values;
  for (const auto& each : seen) values.push_back(each.value);
  std::ranges::sort(values);
  return static_cast<uint16_t>(values[values.size() / 2]);
}

// Counts weights in bins by high byte, then by low byte.
uint16_t plain_weighted_median(const std::vector<seen_value>& seen) {
  int high[256] = {}, low[256] = {}, total = 0, sum = 0, bin = 0, before = 0;
  for (const auto& each : seen) {
    high[each.value >> 8] += each.weight;
    total += each.weight;
  }
  while (sum + high[bin] < total / 2) sum += high[bin++];
  const bool smaller = sum > 0;
  for (const auto& each : seen) {
    if (each.value >> 8 == bin) low[each.value & 255] += each.weight;
  }
  for (int i = 0; i < 256; ++i) {
    if (low[i] == 0) continue;
    sum += low[i];
    if (sum >= total / 2)
      return static_cast<uint16_t>(bin * 256 + (before == 0 && !smaller ? i : (before + i) / 2));
    before = i;
  }
  return 0;
}

uint16_t plain_median_at(const voxels<uint16_t>& grey, const median_cube& cube, int x, int y, int z) {
  std::vector<seen_value> seen;
  for (int dz = -cube.reach; dz <= cube.reach; ++dz) {
    for (int dy = -cube.reach; dy <= cube.reach; ++dy) {
      for (int dx = -cube.reach; dx <= cube.reach; ++dx) {
        if (x + dx < 0 || x + dx >= grey.width || y + dy < 0 || y + dy >= grey.height || z + dz < 0 ||
            z + dz >= grey.depth) {
          continue;
        }
        const double squares = dx * dx + dy * dy + dz * dz;
        const int weight = static_cast<int>(10 * std::exp(-squares / (2 * cube.sigma * cube.sigma)));
        seen.push_back({grey(x + dx, y + dy, z + dz), weight});
      }
    }
  }
  return cube.sigma > 0 ? plain_weighted_median(seen) : plain_median(seen);
}

struct image {
  image(int width, int height, int depth, int range) : data(size_t{1} * width * height * depth) {
    std::mt19937 random(7);
    for (auto& value : data) value = static_cast<uint16_t>(random() % 20 == 0 ? 65535 : random() % range);
    grey = {data.data(), width, height, depth};
  }
  std::vector<uint16_t> data;
  voxels<uint16_t> grey;
};

const median_cube cubes[] = {{1}, {2}, {6}, {1, 0.1}, {2, 1}, {2, 50}};

template <class Body>
void with_images(Body&& body) {
  const int shapes[][3] = {{75, 5, 6}, {9, 4, 5}, {70, 3, 1}, {1, 1, 1}};
  for (const auto& shape : shapes) {
    for (const int range : {3, 700, 65536}) {
      for (const median_cube& cube : cubes) {
        CAPTURE(shape[0]);
        CAPTURE(range);
        CAPTURE(cube.reach);
        CAPTURE(cube.sigma);
        body(image(shape[0], shape[1], shape[2], range), cube);
      }
    }
  }
}

}  // namespace

TEST_CASE("medians go into the back buffer") {
  with_images([](const image& original, const median_cube& cube) {
    const auto& grey = original.grey;
    std::vector<uint16_t> wanted;
    for (int z = 0; z < grey.depth; ++z) {
      for (int y = 0; y < grey.height; ++y) {
        for (int x = 0; x < grey.width; ++x) {
          wanted.push_back(grey(x, y, z) == 65535 ? 65535 : plain_median_at(grey, cube, x, y, z));
        }
      }
    }
    with_workers([&] {
      std::vector<uint8_t> low(wanted.size()), high(wanted.size());
      const int64_t filtered = median_into_back(
          {grey.data, grey.width, grey.height, grey.depth}, {low.data(), grey.width, grey.height, grey.depth},
          {high.data(), grey.width, grey.height, grey.depth}, cube, "test");
      CHECK(filtered == std::ranges::count_if(original.data, [](int value) { return value != 65535; }));
      std::vector<uint16_t> found;
      for (size_t i = 0; i < low.size(); ++i) found.push_back(static_cast<uint16_t>(high[i] << 8 | low[i]));
      CHECK(found == wanted);
    });
  });
}

TEST_CASE("medians in place see the new values before them") {
  with_images([](const image& original, const median_cube& cube) {
    std::vector<uint16_t> wanted = original.data;
    const voxels<uint16_t> plain = {wanted.data(), original.grey.width, original.grey.height,
                                    original.grey.depth};
    for (int z = 0; z < plain.depth; ++z) {
      for (int y = 0; y < plain.height; ++y) {
        for (int x = 0; x < plain.width; ++x) {
          if (plain(x, y, z) != 65535) plain(x, y, z) = plain_median_at(plain, cube, x, y, z);
        }
      }
    }
    with_workers([&] {
      std::vector<uint16_t> found = original.data;
      median_in_place({found.data(), plain.width, plain.height, plain.depth}, cube, "test");
      CHECK(found == wanted);
    });
  });
}
