#include <doctest/doctest.h>

#include <cmath>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "view/view_testing.h"

namespace {

// A view that looks down on the volumes from the side.
struct slanting_view : view_world {
  view* where = add_current("Main");
  slanting_view() {
    where->camera = {{-5, 0, 0}, {0.6, 0.8, 0}, {0.8, -0.6, 0}, {0, 0, -1}};
    where->colorize = 33;
  }
};

// Gives the voxels of a volume other sizes than 1, and says where one lies in the world.
struct stretched {
  double x, y, z;
  void apply(random_volume* volume) const {
    volume->v2w[0] = volume->scale[0] = x;
    volume->v2w[4] = volume->scale[1] = y;
    volume->v2w[8] = volume->scale[2] = z;
  }
  vector3 operator()(const plain_block& block, size_t i, double part = 0) const {
    const auto at = block.position(i);
    return {x * (at[0] + part), y * (at[1] + part), z * (at[2] + part)};
  }
};

// What can be reached from a voxel through those for which may_go(voxel) holds, and the voxel itself.
template <class MayGo>
std::vector<size_t> reached_from(const plain_block& block, size_t start, const MayGo& may_go) {
  std::vector<size_t> found = {start};
  std::vector<char> seen(block.classes.size());
  seen[start] = 1;
  for (size_t n = 0; n < found.size(); ++n) {
    const auto [x, y, z] = block.position(found[n]);
    for (int i = 0; i < 27; ++i) {
      const int at[] = {x + i % 3 - 1, y + i / 3 % 3 - 1, z + i / 9 - 1};
      if (!block.contains(at[0], at[1], at[2])) continue;
      const size_t next = block.index(at[0], at[1], at[2]);
      if (seen[next] || !may_go(next)) continue;
      seen[next] = 1;
      found.push_back(next);
    }
  }
  return found;
}

std::string changed(int64_t count) { return "305 O.K. " + std::to_string(count) + " voxels changed"; }
constexpr stretched world = {0.5, 0.75, 2};

}  // namespace

TEST_CASE("planes are filled through a voxel") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const slanting_view view;
  const struct {
    std::string line;
    vector3 normal;
    double low, high;
  } cases[] = {{"1 -2 1 -0.5 1.5", {1, -2, 1}, -0.5, 1.5},
               {"1 -2 1 0.5 2", {1, -2, 1}, 0.5, 2},
               {"0 0 3 0 0", {0, 0, 3}, 0, 0}};
  for (const auto& c : cases) {
    const bool any = compare_all(
        "MARKC_PLANE 0 0 1 " + c.line + " 20 0-4",
        [&](random_volume& volume, std::vector<plain_block>& blocks) {
          world.apply(&volume);
          const plain_block before = blocks[0];
          const vector3 along = {c.normal.x * world.x, c.normal.y * world.y,
                                 c.normal.z * world.z};  // of one voxel
          const auto holds = [&](size_t i) {
            const auto [x, y, z] = before.position(i);
            const double distance = -dot(along, {x + 0.0, y + 0.0, z - 1.0}) / length(along);
            return before.classes[i] <= 4 && distance >= c.low - 1e-9 && distance <= c.high + 1e-9;
          };
          const size_t seed = before.index(0, 0, 1);
          if (before.classes[seed] > 4) return "301 O.K.";
          const auto found = reached_from(before, seed, holds);
          for (const size_t i : found) {
            if (i != seed || (holds(i) && found.size() > 1)) blocks[0].classes[i] = 20;
          }
          return "301 O.K.";
        });
    CHECK(any);
  }
}

TEST_CASE("planes take the class that the view paints with") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const slanting_view view;
  test_volume volume(5, 6, 7);
  CHECK(answer("MARKC_PLANE 2 3 4 1 0 0 0 0") == "301 O.K.");
  CHECK(volume.classes()(2, 0, 0) == 33);
  CHECK(std::count(volume.classes().data, volume.classes().data + 210, 33) == 6 * 7);
}

TEST_CASE("planes are filled where they cross voxels") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const slanting_view view;
  CHECK(compare_all(
      "MARKC_PLANE2 0.1 0.2 3 1 -2 1 20 0-4", [](random_volume& volume, std::vector<plain_block>& blocks) {
        world.apply(&volume);
        int64_t count = 0;
        for (plain_block& block : blocks) {
          const auto is_crossed = [&](size_t i) {
            if (block.classes[i] > 4) return false;
            double low = INFINITY, high = -INFINITY;
            for (int corner = 0; corner < 8; ++corner) {
              vector3 at = world(block, i);
              at = at + vector3{corner & 1 ? world.x : 0, corner & 2 ? world.y : 0, corner & 4 ? world.z : 0};
              const double side = dot({1, -2, 1}, at - vector3{0.1, 0.2, 3});
              low = std::min(low, side);
              high = std::max(high, side);
            }
            return low <= 1e-9 && high >= -1e-9;
          };
          const size_t seed = block.index(0, 0, 1);
          if (block.classes[seed] > 4) continue;
          for (const size_t i : reached_from(block, seed, is_crossed)) block.classes[i] = 20, ++count;
        }
        return changed(count);
      }));
}

TEST_CASE("ellipsoids along the axes of the view are filled") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  slanting_view view;
  const vector3 centre = {0.3, 0.3, 3};
  const struct {
    std::string radii;
    vector3 r;
    std::string via;
  } cases[] = {
      {"3 4 5", {3, 4, 5}, ""}, {"9 4 -1", {9, 4, -1}, ""}, {"6 7 8", {6, 7, 8}, " 0"}, {"0 0 0", {}, ""}};
  for (const auto& c : cases) {
    CAPTURE(c.radii);
    const bool passes = !c.via.empty();
    CHECK(compare_all(
        "MARKC_CUTSPHERE_INVIEW 0.3 0.3 3 " + c.radii + " 0-4 6" + c.via,
        [&](random_volume& volume, std::vector<plain_block>& blocks) {
          world.apply(&volume);
          int64_t count = 0;
          for (plain_block& block : blocks) {
            const plain_block before = block;
            const auto holds = [&](size_t i) {
              if (before.classes[i] > 4 && !(passes && before.classes[i] == 6)) return false;
              const vector3 way = world(before, i, 0.5) - centre;
              const view_camera& camera = view.where->camera;
              const double along[] = {dot(way, camera.right), dot(way, camera.down), dot(way, camera.dir)};
              const double radii[] = {c.r.x, c.r.y, c.r.z};
              double sum = 0;
              for (int k = 0; k < 3; ++k) {
                if (radii[k] < 0 && std::abs(along[k]) > -radii[k]) return false;
                if (radii[k] >= 0) sum += std::pow(along[k] / radii[k], 2);
              }
              return sum <= 1 + 1e-9;
            };
            for (const size_t i : reached_from(before, before.index(0, 0, 1), holds)) {
              if (before.classes[i] > 4) continue;
              block.classes[i] = 6;
              ++count;
            }
          }
          return changed(count);
        }));
  }
}

TEST_CASE("ellipsoids in the view go on with the class at their first centre") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const slanting_view view;
  test_volume volume(9, 1, 1);
  for (int x = 0; x < 9; ++x) volume.classes()(x, 0, 0) = x < 6 ? 3 : 4;
  CHECK(answer("MARKC_CUTSPHERE_INVIEW 2.5 0.5 0.5 1 1 1 !0- 7") == changed(3));
  CHECK(answer("MARKC_CUTSPHERE_INVIEW 2.5 0.5 0.5 2 2 2 !0- 7") == changed(0));  // 7 is in the way
  CHECK(answer("MARKC_CUTSPHERE_INVIEW 2.5 0.5 0.5 2 2 2 !0- 7 1") == changed(2));
  CHECK(answer("MARKC_CUTSPHERE_INVIEW 2.5 0.5 0.5 9 9 9 3 7 1") == changed(1));
  CHECK(answer("MARKC_CUTSPHERE_INVIEW 70000.5 0.5 0.5 9 9 9 3 7") == changed(0));
  CHECK(answer("MARKC_CUTSPHERE_INVIEW nan 0.5 0.5 9 9 9 3 7") ==
        "506 Parameter 1 (Cant't get center.) invalid");
  CHECK(answer("MARKC_CUTSPHERE_INVIEW 0 0 0 9 9 9 3") == "506 Parameter 4 (Cant't get output set.) invalid");
}

TEST_CASE("without a view there are no axes to go by") {
  const staged_module module("command", "tagsort");
  const view_world none;
  test_volume volume(3, 3, 3);
  for (const std::string line : {"MARKC_PLANE 0 0 0 1 0 0 0 0", "MARKC_PLANE2 0 0 0 1 0 0",
                                 "MARKC_CUTSPHERE_INVIEW 0 0 0 1 1 1 0 1", "MARKC_RENDERER 0 1"}) {
    CHECK(answer(line).substr(0, 3) == "555");
  }
}
