#include <doctest/doctest.h>

#include <cmath>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "view/view_testing.h"

namespace {

template <class Inside>
auto marked(const std::string& which, const Inside& inside) {
  return plain_remark({0, 1, 2}, {20}, [=](const plain_block& block, size_t i) {
    const auto [x, y, z] = block.position(i);
    return inside(x, y, z) == (which == "i");
  });
}

// Distances in whole numbers; 0 does not limit an axis.
auto ellipsoid(std::array<int, 3> centre, std::array<int64_t, 3> radii) {
  return [=](int x, int y, int z) {
    const int64_t way[] = {x - centre[0], y - centre[1], z - centre[2]};
    int64_t sum = 0, one = 1;
    for (const int64_t r : radii) one *= r ? r * r : 1;
    for (int k = 0; k < 3; ++k) sum += radii[k] ? way[k] * way[k] * (one / (radii[k] * radii[k])) : 0;
    return sum <= one;
  };
}

// What a cut leaves of a volume of one class, seen from the centre: how far it reached along each axis.
std::string cut(const std::string& line, std::array<double, 3> scale = {1, 1, 1}) {
  test_volume volume(9, 9, 9);
  std::copy(scale.begin(), scale.end(), volume.scale);
  std::string reach;
  CHECK(answer(line).substr(0, 3) != "506");
  for (const auto& [x, y, z] : {std::array{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}}) {
    int steps = 0;
    while (steps < 5 && volume.classes()(4 + x * steps, 4 + y * steps, 4 + z * steps) == 7) ++steps;
    reach += std::to_string(steps - 1) + " ";
  }
  return reach;
}

}  // namespace

TEST_CASE("boxes and ellipsoids are marked, or all the rest") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  for (const std::string which : {"i", "o"}) {
    const auto one_voxel = [](int x, int y, int z) { return x == 0 && y == 0 && z == 1; };
    CHECK(compare_all("MARKC_CUBE " + which + " 0 0 1 0 0 1 0-2 20", [&](const random_volume&,
                                                                         std::vector<plain_block>& blocks) {
      return "305 O.K. " + std::to_string(marked(which, one_voxel)(blocks[0])) + " voxels changed";
    }));
    compare("MARKC_SPHERE " + which + " 3 2 1 5 5 5 0-2 20", works_on::first_block,
            marked(which, ellipsoid({3, 2, 1}, {5, 5, 5})));
    compare("MARKC_SPHERE " + which + " 60 4 1 10 4 0 0-2 20", works_on::first_block,
            marked(which, ellipsoid({60, 4, 1}, {10, 4, 0})));
  }
}

TEST_CASE("the corners of a box may come in any order") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(9, 9, 9);
  CHECK(answer("MARKC_CUBE i 5 1 8 2 3 8 0 1") == "305 O.K. 12 voxels changed");
  CHECK(volume.classes()(2, 3, 8) == 1);
  CHECK(answer("MARKC_CUBE i 9 1 8 2 3 8 0 1") == "506 Parameter 2 (x1=0..maxx) invalid");
  CHECK(answer("MARKC_SPHERE x 9 1 8 2 3 8 0 1") == "506 Parameter 1 (inside=i/o) invalid");
  CHECK(answer("MARKC_SPHERE i nan 1 8 2 3 8 0 1") == "506 Parameter 2 (x1=-1e6..1e6) invalid");
}

TEST_CASE("cuts reach as far as they are wide") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    std::string line, reach;
  } cases[] = {
      {"MARKC_CUTCUBE 4 4 4 7 0", "0 0 0 0 "},
      {"MARKC_CUTCUBE 4 4 4 7 1.4", "1 1 1 1 "},
      {"MARKC_CUTCUBE 4 4 4 7 1.5 0 3", "2 0 3 0 "},
      {"MARKC_CUTCUBE 4 4 4 7 1e300", "4 4 4 4 "},
      {"MARKC_CUTSPHERE 4 4 4 7 0", "0 0 0 0 "},
      {"MARKC_CUTSPHERE 4 4 4 7 3", "3 3 3 2 "},
      {"MARKC_CUTSPHERE 4 4 4 7 4 2 1", "4 2 1 1 "},
      {"MARKC_CUTSPHERE 4 4 4 7 2147483647", "4 4 4 4 "},
      {"MARKC_CUTSPHERE 4 4 4 7 2147483647 2147483647 0", "4 4 0 4 "},
  };
  for (const auto& c : cases) {
    CAPTURE(c.line);
    CHECK(cut(c.line) == c.reach);
  }
  CHECK(cut("MARKC_CUTCUBE -m 4 4 4 7 2", {1, 2, 0.5}) == "2 1 4 1 ");
}

TEST_CASE("cuts go on with the class that they found first") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  for (const std::string name : {"MARKC_CUTCUBE", "MARKC_CUTSPHERE"}) {
    CAPTURE(name);
    test_volume volume(9, 1, 1);
    for (int x = 0; x < 9; ++x) volume.classes()(x, 0, 0) = x < 5 ? 3 : 5;
    const auto count = [&](int value) { return std::ranges::count(volume.classes().row(0, 0), value); };
    answer(name + " 2 0 0 7 1");
    CHECK(count(7) == 3);
    answer(name + " 2 0 0 7 9");
    CHECK(count(7) == 5);  // class 5 is protected
    answer(name + " 7 0 0 8 9");
    CHECK(count(8) == 0);  // so there is nothing of class 3 left to cut
    CHECK(count(5) == 4);
  }
}

TEST_CASE("cuts spare the grey values that the renderer marks") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  view_world world;
  view* const where = world.add_current("Main");
  test_volume volume(5, 1, 1);
  const int greys[] = {99, 100, 200, 300, 301};
  std::copy(greys, greys + 5, volume.grey().data);
  const auto cut_with = [&](const std::string& line, double min, double max) {
    where->current_renderer->gmark[1] = {min, max};
    std::fill_n(volume.classes().data, 5, 3);
    answer(line);
    std::string left;
    for (int x = 0; x < 5; ++x) left += std::to_string(volume.classes()(x, 0, 0));
    return left;
  };
  for (const std::string name : {"MARKC_CUTCUBE", "MARKC_CUTSPHERE"}) {
    CAPTURE(name);
    CHECK(cut_with(name + " 2 0 0 7 9", 100, 300) == "73337");
    CHECK(cut_with(name + " 2 0 0 7 9", 300, 100) == "37773");
    CHECK(cut_with(name + " 2 0 0 7 9", -5, 100) == "77777");
  }
}
