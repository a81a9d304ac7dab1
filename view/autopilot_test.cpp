#include "view/autopilot.h"

#include "view/render_testing.h"

namespace {

// Looks along z into an empty room; all that it sees lies at the same depth.
struct flying_view : test_view {
  explicit flying_view(int depth) : test_view(40, 20) {
    vdir = {0, 0, 1};
    vright = {1, 0, 0};
    vdown = {0, 1, 0};
    std::fill_n(pixels().data, pixels().size(), rpix{0, 0, 0, 0xffff, depth});
  }
};

}  // namespace

TEST_CASE("the autopilot flies towards the farthest point") {
  flying_view where(100000);
  where.pixels()(39, 10).depth = 200000;
  CHECK(autopilot(&where, AUTOPILOT_FORWARD) == 0);
  CHECK(where.vpos == vector3{0, 0, 1});
  CHECK(where.autopilot_pathlength == 1);
  autopilot(&where, AUTOPILOT_STEER);
  CHECK(where.vdir.x > 0.01);  // to the right
  CHECK(where.vdir.y == doctest::Approx(0));
  CHECK(dot(where.vdir, where.vright) == doctest::Approx(0));
  where.pixels()(20, 0).depth = 300000;
  for (int i = 0; i < 5; ++i) autopilot(&where, AUTOPILOT_STEER);
  CHECK(where.vdir.y < -0.1);  // up
}

TEST_CASE("near walls push the view away and slow it down") {
  flying_view where(100000);
  for (int y = 0; y < 20; ++y) where.pixels()(0, y).depth = 5000;
  autopilot(&where, AUTOPILOT_SLIDE);
  CHECK(where.vpos.x == doctest::Approx(1));
  CHECK(where.vpos.y == 0);
  std::fill_n(where.pixels().data, where.pixels().size(), rpix{0, 0, 0, 0xffff, 255});
  where.pixels()(20, 10).depth = 90000;
  where.vpos = {};
  autopilot(&where, AUTOPILOT_FORWARD);
  CHECK(where.vpos.z == doctest::Approx(0.2));  // four borders at 10000, of which 4000 are harmless
}

TEST_CASE("without a way ahead the view turns, or stays") {
  for (const int depth : {2000, no_depth}) {
    flying_view where(depth);
    autopilot(&where, AUTOPILOT_FORWARD | AUTOPILOT_STEER);
    CHECK(where.vpos == vector3{});
    CHECK(where.vdir == vector3{0, 0, 1});
    autopilot(&where, AUTOPILOT_FORWARD | AUTOPILOT_TURN_AWAY);
    CHECK(where.vpos == vector3{});
    CHECK(where.vdir.x > 0.1);
  }
  flying_view resized(100000);
  resized.width = 41;  // larger than its picture
  CHECK(autopilot(&resized, AUTOPILOT_FORWARD) == -1);
}

TEST_CASE("rolling brings the chosen direction down, even from upside down") {
  flying_view where(100000);
  where.vright = {-1, 0, 0};
  where.vdown = {0, -1, 0};
  for (int i = 0; i < 60; ++i) autopilot(&where, AUTOPILOT_ROLL);
  CHECK(where.vdown.y > 0.99);
}
