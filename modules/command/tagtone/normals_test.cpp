#include <doctest/doctest.h>

#include <cmath>

#include "processing/surface_normals.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "volume/placement.h"

namespace {

// Sums up the ways to the voxels of one class. What is left where they cancel out is no direction.
vector3 plain_direction(const plain_block& block, size_t from, int object, double sigma, int radius) {
  const auto [x, y, z] = block.position(from);
  long double sum[3] = {};
  for (size_t i = 0; i < block.classes.size(); ++i) {
    if (block.classes[i] != object || i == from) continue;
    const auto p = block.position(i);
    const int way[] = {p[0] - x, p[1] - y, p[2] - z};
    if (std::max({std::abs(way[0]), std::abs(way[1]), std::abs(way[2])}) > radius) continue;
    const int squared = way[0] * way[0] + way[1] * way[1] + way[2] * way[2];
    const double weight = std::exp(-squared / (2 * sigma * sigma)) / std::sqrt(squared);
    for (int k = 0; k < 3; ++k) sum[k] += static_cast<long double>(weight) * way[k];
  }
  const auto rounded = [](long double value) {
    return static_cast<double>(std::nearbyint(value * 0x1p30L) * 0x1p-30L);
  };
  return {rounded(sum[0]), rounded(sum[1]), rounded(sum[2])};
}

uint16_t plain_code(const vector3& direction, double shortest) {
  int code = 0;
  double size = 0;
  vectopolarindex(&direction.x, &code, &size);
  return static_cast<uint16_t>(size < shortest ? 65491 - 50 * size / shortest : code);
}

bool touches(const plain_block& block, size_t voxel, int value) {
  const auto [x, y, z] = block.position(voxel);
  for (int n = 0; n < 27; ++n) {
    const int at[] = {x + n % 3 - 1, y + n / 3 % 3 - 1, z + n / 9 - 1};
    if (block.contains(at[0], at[1], at[2]) && block.classes[block.index(at[0], at[1], at[2])] == value) {
      return true;
    }
  }
  return false;
}

auto surface(int target, double sigma, int radius, double shortest) {
  return [=](const random_volume&, std::vector<plain_block>& blocks) {
    const plain_block before = blocks[0];
    for (size_t i = 0; i < before.classes.size(); ++i) {
      if (before.classes[i] != 0) continue;
      blocks[0].classes[i] = 1;
      if (!touches(before, i, 2)) continue;
      blocks[0].classes[i] = static_cast<uint8_t>(target);
      blocks[0].distance[i] = 0;
      blocks[0].grey[i] = plain_code(plain_direction(before, i, 2, sigma, radius), shortest);
    }
    return "303 O.K. Normals " + std::to_string(target) + " now.";
  };
}

}  // namespace

TEST_CASE("surfaces get normals") {
  const staged_module module("command", "tagtone");
  const marking_sets classes;
  CHECK(compare_all("NORM 33", surface(33, 2, 4, 0)));
  CHECK(compare_all("NORM 2 1.5 6 0.6", surface(2, 1.5, 6, 0.6)));
  CHECK(compare_all("NORM 3 20 80 0.5", surface(3, 20, 80, 0.5), 30));
  CHECK(compare_all("NORM 3 0 4 1", surface(3, 1, 0, 1)));
  const auto of_class_one = [](auto value) {
    return [=](plain_block& block) {
      int64_t count = 0;
      for (size_t i = 0; i < block.classes.size(); ++i) {
        if (block.classes[i] != 1) continue;
        block.grey[i] = value(block, i);
        ++count;
      }
      return count;
    };
  };
  compare("NORM2 1 3 2.5 3 0.4", works_on::first_block, of_class_one([](const plain_block& block, size_t i) {
            return plain_code(plain_direction(block, i, 3, 2.5, 3), 0.4);
          }));
  compare("NORM2 1 3 2 4 -0.001", works_on::first_block, of_class_one([](const plain_block& block, size_t i) {
            return static_cast<uint16_t>(length(plain_direction(block, i, 3, 2, 4)) / 0.001);
          }));
}

TEST_CASE("normals are turned") {
  const staged_module module("command", "tagtone");
  const marking_sets classes;
  test_volume volume(1, 1, 1);
  volume.classes()(0, 0, 0) = 3;
  const struct {
    std::string line;
    int code, turned;
  } cases[] = {
      {"NORMAL_FLIP 3", 0, 64980},
      {"NORMAL_FLIP 3", 64800, 180},
      {"NORMAL_FLIP 3", 65416, 65416},
      {"NORMAL_TRANSP 0 3", 77, 65416},
      {"NORMAL_AFFIN 3", 12345, 12345},
      {"NORMAL_AFFIN 3 1 90", 32400, 32490},
      {"NORMAL_AFFIN 3 1 0 1 10", 175 * 360, 4 * 360},         // 95 degrees are -86
      {"NORMAL_AFFIN 3 1 -30 -1", 40 * 360, 140 * 360 + 330},  // -50 degrees are 50
      {"NORMAL_AFFIN 3 1e300 0 1e300 0", 65200, 65200},
  };
  for (const auto& c : cases) {
    CAPTURE(c.line);
    volume.grey()(0, 0, 0) = static_cast<uint16_t>(c.code);
    CHECK(answer(c.line).substr(0, 8) == (c.line[7] == 'F' ? "303 O.K." : "305 O.K."));
    CHECK(volume.grey()(0, 0, 0) == c.turned);
  }
}
