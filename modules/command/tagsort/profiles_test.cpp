#include <doctest/doctest.h>

#include <cmath>
#include <numbers>

#include "core/vectors.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

// Calls body(voxel, way) for all that exist in a box around a voxel.
template <class Body>
void each_in_box(const plain_block& block, size_t i, std::array<int, 3> reach, const Body& body) {
  const auto [x, y, z] = block.position(i);
  for (int dz = -reach[2]; dz <= reach[2]; ++dz) {
    for (int dy = -reach[1]; dy <= reach[1]; ++dy) {
      for (int dx = -reach[0]; dx <= reach[0]; ++dx) {
        if (!block.contains(x + dx, y + dy, z + dz)) continue;
        body(block.index(x + dx, y + dy, z + dz), vector3{dx + 0.0, dy + 0.0, dz + 0.0});
      }
    }
  }
}

vector3 slope(const plain_block& block, size_t i) {
  double along[3];
  for (int axis = 0; axis < 3; ++axis) {
    along[axis] =
        block.grey[block.along(axis, i, 1).value_or(i)] - block.grey[block.along(axis, i, -1).value_or(i)];
  }
  return vector_of(along);
}

}  // namespace

TEST_CASE("voxels with some grey values nearby are marked") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    std::string line, reply;
    int min, max;
    double distance;
    int greyset;  // the last class
  } cases[] = {{"3 4 0 0-6 20 2", "3-4 within 0.00", 3, 4, 0, 2},
               {"3 5 2.3 0-6 20 0-3", "3-5 within 2.30", 3, 5, 2.3, 3},
               {"97 1 4 0-6 20", "97-1 within 4.00", 97, 1, 4, 31}};
  for (const auto& c : cases) {
    CHECK(compare_all("MARKCG_NEARBY " + c.line, [&](const random_volume&, std::vector<plain_block>& blocks) {
      const plain_block before = blocks[0];
      plain_remark({0, 1, 2, 3, 4, 6}, {20}, [&](const plain_block&, size_t i) {
        bool found = false;
        each_in_box(before, i, {4, 4, 4}, [&](size_t near, const vector3& way) {
          const int grey = before.grey[near];
          const bool fits = c.min <= c.max ? grey >= c.min && grey <= c.max : grey < c.max || grey > c.min;
          const bool chosen = c.greyset == 2 ? before.classes[near] == 2 : before.classes[near] <= c.greyset;
          found |= fits && chosen && dot(way, way) <= std::floor(c.distance * c.distance);
        });
        return found;
      })(blocks[0]);
      return "303 O.K. Mindist if " + c.reply + ".";
    }));
  }
}

TEST_CASE("ramps are marked") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    std::string line;
    std::array<int, 3> reach;
    int level;
  } cases[] = {{"1 1 1", {1, 1, 1}, 0}, {"3 2 0 -500", {3, 2, 0}, -500}, {"100 1 2 9000", {100, 1, 2}, 9000}};
  for (const auto& c : cases) {
    compare("MARKCG_RAMP 0-6 20 " + c.line, works_on::first_block,
            plain_remark({0, 1, 2, 3, 4, 6}, {20}, [&](const plain_block& block, size_t i) {
              const auto centre = block.position(i);
              int64_t sum = 0;
              each_in_box(block, i, c.reach, [&](size_t near, const vector3& way) {
                const int at[] = {centre[0] - int(way.x), centre[1] - int(way.y), centre[2] - int(way.z)};
                if (!block.contains(at[0], at[1], at[2])) return;
                sum += int64_t{block.grey[near] - block.grey[i]} *
                       (block.grey[block.index(at[0], at[1], at[2])] - block.grey[i]);
              });
              return sum < c.level;
            }));
  }
  CHECK(answer("MARKCG_RAMP") == "501 Usage: MARKCG_RAMP (from to sx sy sz [level])");
  test_volume bright(3, 1, 1);  // the sums pass 32 bits
  for (const int x : {0, 1, 2}) bright.grey()(x, 0, 0) = static_cast<uint16_t>(x == 1 ? 0 : 65535);
  CHECK(answer("MARKCG_RAMP 0 20 1 0 0 2147483647") == "305 O.K. 2 voxels changed");
}

TEST_CASE("gradients are marked") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    std::string line;
    double low, high;
    vector3 direction;
    double nearest, farthest;
  } cases[] = {{"", 0, 1e6, {}, 0, 180},
               {" 30 45", 30, 45, {}, 0, 180},
               {" 10 60 1 2 -1 20 80", 10, 60, {1, 2, -1}, 20, 80}};
  for (const auto& c : cases) {
    compare("MARKCG_GRAD 0-6 20" + c.line, works_on::first_block,
            plain_remark({0, 1, 2, 3, 4, 6}, {20}, [&](const plain_block& block, size_t i) {
              const vector3 v = slope(block, i);
              const double size = length(v) / 2;
              if (size < c.low || size > c.high) return false;
              if (c.direction == vector3{}) return true;
              const double cosine =
                  (size > 0 ? dot(c.direction, v) / length(v) : c.direction.x) / length(c.direction);
              const double angle = std::acos(std::clamp(cosine, -1.0, 1.0)) * 180 / std::numbers::pi;
              return angle >= c.nearest && angle <= c.farthest;
            }));
  }
  test_volume ramp(9, 1, 1);
  for (int x = 0; x < 9; ++x) ramp.grey()(x, 0, 0) = static_cast<uint16_t>(3 * x);
  CHECK(answer("MARKCG_GRAD 0 1 3 3 0.3 0 0 0 0") == "305 O.K. 7 voxels changed");  // exactly that way
  CHECK(answer("MARKCG_GRAD 0 1 0 1 1 0 0 30 20") == "506 Parameter 7 (maxdev=0..180) invalid");
}

TEST_CASE("valleys and ridges are marked") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  for (const int sign : {1, -1}) {
    for (const int width : {2, 4}) {
      const std::string line =
          "MARKCG_RIDGE 0-6 20 " + std::to_string(width) + " " + std::to_string(sign * 20.5);
      compare(line, works_on::first_block,
              plain_remark({0, 1, 2, 3, 4, 6}, {20}, [=](const plain_block& block, size_t i) {
                for (int axis = 0; axis < 3; ++axis) {
                  bool closed[] = {false, false}, fails = false;
                  for (int step = 0; step < width; ++step) {
                    for (const int side : {0, 1}) {
                      const auto at = block.along(axis, i, side ? step : -step);
                      if (closed[side] || !at) continue;
                      const int height = sign * (block.grey[*at] - block.grey[i]);
                      fails |= height < 0;
                      closed[side] = height > 20;
                    }
                    if (fails || (closed[0] && closed[1])) break;
                  }
                  if (!fails && closed[0] && closed[1]) return true;
                }
                return false;
              }));
    }
  }
  test_volume volume(9, 9, 9);
  CHECK(answer("MARKCG_RIDGE 0 1 1 0") == "305 O.K. 0 voxels changed");
}

TEST_CASE("quills grow away from an object") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  CHECK(compare_all("MARKCG_HEDGEHOG 3 2 1.5 3 0.2 40 6 0-1,5 6 7", [](const random_volume&,
                                                                       std::vector<plain_block>& blocks) {
    plain_block& block = blocks[0];
    const plain_block before = block;
    std::vector<char> passed(before.grey.size()), ends(passed);
    for (size_t i = 0; i < before.grey.size(); ++i) {
      if (before.classes[i] != 3) continue;
      vector3 away = {};
      each_in_box(before, i, {3, 3, 3}, [&](size_t near, const vector3& way) {
        if (before.classes[near] != 2 || near == i) return;
        away = away - std::exp(-dot(way, way) / 4.5) / length(way) * way;
      });
      if (length(away) < 0.2) continue;
      away = 1 / length(away) * away;
      const auto [x, y, z] = before.position(i);
      int grey = before.grey[i];
      for (int k = 1; k <= 6; ++k) {
        const int at[] = {int(x + 0.5 + k * away.x), int(y + 0.5 + k * away.y), int(z + 0.5 + k * away.z)};
        if (!before.contains(at[0], at[1], at[2])) break;
        const size_t here = before.index(at[0], at[1], at[2]);
        const bool jumps = std::abs(before.grey[here] - grey) > 40;
        (jumps ? ends : passed)[here] = 1;
        if (jumps) break;
        grey = before.grey[here];
      }
    }
    int64_t count = 0;
    for (size_t i = 0; i < passed.size(); ++i) {
      const bool out = before.classes[i] <= 1;
      if (ends[i] && (out || before.classes[i] == 6)) {
        block.classes[i] = 7;
      } else if (passed[i] && out) {
        block.classes[i] = 6;
      }
      count += out && (passed[i] || ends[i]);
    }
    return "305 O.K. " + std::to_string(count) + " voxels changed";
  }));
  // Without classes for quills and tips nothing changes.
  test_volume volume(9, 1, 1);
  volume.classes()(3, 0, 0) = 1;
  volume.classes()(4, 0, 0) = 2;
  CHECK(answer("MARKCG_HEDGEHOG 2 1 2 4 0 3 30 0") == "305 O.K. 0 voxels changed");
  CHECK(answer("MARKCG_HEDGEHOG 2 1 2 4 0 3 30 0 3 4") == "305 O.K. 4 voxels changed");
  CHECK(volume.changed == VOLUME_CHANGED);
  CHECK(answer("MARKCG_HEDGEHOG 2 1 2 21") == "506 Parameter 4 (sigmago=1..20) invalid");
}
