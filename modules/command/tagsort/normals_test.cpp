#include <doctest/doctest.h>

#include <cmath>
#include <numbers>

#include "processing/neighbours.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "volume/placement.h"

namespace {

// Normals that point everywhere, in place of the grey values.
void spread_normals(random_volume* volume, std::vector<plain_block>* blocks) {
  for (std::vector<plain_block>* all : {&volume->blocks, blocks}) {
    for (plain_block& block : *all) {
      for (uint16_t& code : block.grey) code = static_cast<uint16_t>(code * 653);
    }
  }
}

vector3 normal(uint16_t code) {
  return {polartab[code][0] + 0.0, polartab[code][1] + 0.0, polartab[code][2] + 0.0};
}
bool deviates_less(const vector3& a, const vector3& b, double degrees) {
  return dot(unit_vector(a), unit_vector(b)) > std::cos(degrees * std::numbers::pi / 180);
}

}  // namespace

TEST_CASE("normals near a direction are marked") {
  vec_init();
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    std::string line;
    vector3 direction;
    double angle;
  } cases[] = {{"1 -2 0.5 70", {1, -2, 0.5}, 70}, {"0 0 0 60", {1, 0, 0}, 60}, {"0 0 1 120", {0, 0, 1}, 120}};
  for (const auto& c : cases) {
    CHECK(compare_all("MARKCG_NORM " + c.line + " 0-6 20,21", [&](random_volume& volume, auto& blocks) {
      spread_normals(&volume, &blocks);
      const auto remark = plain_remark({0, 1, 2, 3, 4, 6}, {20, 21}, [&](const plain_block& block, size_t i) {
        return deviates_less(c.direction, normal(block.grey[i]), c.angle);
      });
      return "305 O.K. " + std::to_string(remark(blocks[0])) + " voxels changed";
    }));
  }
}

TEST_CASE("a part of a surface is filled while its normals agree") {
  vec_init();
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const double size[] = {0.5, 1, 2};
  for (const size_t unconditional : {0, 40}) {
    for (const bool stops : {false, true}) {
      const std::string line = "MARKCG_FILL_BOUND_NORM 0 0 1 6 100 0 20 21 " + std::to_string(unconditional) +
                               " " + std::to_string(stops);
      CHECK(compare_all(
          line,
          [&](random_volume& volume, std::vector<plain_block>& blocks) {
            spread_normals(&volume, &blocks);
            for (size_t i = 0; i < 3; ++i) volume.v2w[4 * i] = size[i];
            plain_block& block = blocks[0];
            const auto in_world = [&](size_t i) {
              const vector3 n = normal(block.grey[i]);
              return vector3{n.x / size[0], n.y / size[1], n.z / size[2]};
            };
            const size_t start = block.index(0, 0, 1);
            block.classes[start] = 20;
            std::vector<size_t> taken = {start};
            bool stopped = false;
            for (size_t n = 0; n < taken.size(); ++n) {
              const auto [x, y, z] = block.position(taken[n]);
              for (const voxel_position& by : all_neighbours) {
                if (!block.contains(x + by.x, y + by.y, z + by.z)) continue;
                const size_t i = block.index(x + by.x, y + by.y, z + by.z);
                if (block.classes[i] != 0) continue;
                const double distance =
                    std::hypot(size[0] * (x + by.x), size[1] * (y + by.y), size[2] * (z + by.z - 1));
                if (taken.size() > unconditional &&
                    (stopped || distance > 6 || !deviates_less(in_world(start), in_world(i), 100))) {
                  block.classes[i] = 21;
                  stopped = stops;
                } else {
                  block.classes[i] = 20;
                  taken.push_back(i);
                }
              }
            }
            return "303 O.K. Remarked " + std::to_string(taken.size()) + " voxels.";
          },
          2));
    }
  }
}

TEST_CASE("fills of surfaces refuse what they cannot do") {
  vec_init();
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(3, 3, 3);
  CHECK(answer("MARKCG_FILL_BOUND_NORM 3 0 0 500 90 0 1 2") == "506 Parameter 1 (startvoxel) invalid");
  CHECK(answer("MARKCG_FILL_BOUND_NORM 0 0 0 500 200 0 1 2") == "506 Parameter 3 (maxdev=0..180) invalid");
  CHECK(answer("MARKCG_FILL_BOUND_NORM 0 0 0 500 90 1 1 2") == "303 O.K. Remarked -1 voxels.");
  CHECK(answer("MARKCG_FILL_BOUND_NORM 0 0 0 500 90 5 1 2") == "303 O.K. Remarked 1 voxels.");
}
