#include "view/transforms.h"

#include <doctest/doctest.h>

#include <numbers>

#include "core/paths.h"
#include "view/registration.h"
#include "view/view_testing.h"
#include "volume/placement.h"

constexpr double quarter = std::numbers::pi / 2;

static view standing() {
  view where;
  where.camera = {{10, 20, 30}, {0, 1, 0}, {1, 0, 0}, {0, 0, -1}};
  return where;
}

TEST_CASE("camera and view vectors follow from each other") {
  const struct {
    vector3 move, turn;
    std::string eye, direction;  // of the view vectors
  } cases[] = {
      {{0, 0, 0}, {0, 0, 0}, "10 20 30", "0 1 0"},  {{1, 0, 0}, {0, 0, 0}, "10 21 30", "0 1 0"},
      {{0, 2, 3}, {0, 0, 0}, "12 20 33", "0 1 0"},  {{0, 0, 0}, {90, 0, 0}, "10 20 30", "1 0 0"},
      {{0, 0, 0}, {0, 90, 0}, "10 20 30", "0 0 1"}, {{1, 2, 3}, {20, 30, 40}, "12 21 33", ""},
  };
  for (const auto& c : cases) {
    view where = standing();
    where.viewmove = c.move;
    where.viewturn = c.turn;
    view_fromcamera(&where);
    CHECK(text_of(where.vpos) == c.eye);
    if (!c.direction.empty()) CHECK(text_of(where.vdir) == c.direction);
    where.camera = {};
    view_tocamera(&where);
    CHECK(text_of(where.camera.pos) == "10 20 30");
    CHECK(text_of(where.camera.dir) == "0 1 0");
    CHECK(text_of(where.camera.right) == "1 0 0");
    CHECK(text_of(where.camera.down) == "0 0 -1");
  }
  view forced = standing();
  forced.fvmode = 2;
  forced.forcevec[1] = {0, 0, 1};
  view_fromcamera(&forced);
  CHECK(text_of(forced.vdir) == "0 0 1");
  CHECK(text_of(forced.vpos) == "10 20 30");
}

TEST_CASE("moves, scalings and turns relative to a view") {
  view where = standing();
  view_fromcamera(&where);
  vector3 moved;
  const vector3 move = {1, 2, 3}, scale = {2, 3, 4};
  view_make_movevec_reltoview(&where, &move, &moved);
  CHECK(text_of(moved) == "1 3 -2");
  double matrix[9];
  view_make_scalematrix_reltoview(&where, &scale, matrix);
  CHECK(text_of(matrix_times(matrix, {1, 1, 1})) == "2 4 3");

  const struct {
    double a, b, c;
    std::string right, forward;
  } cases[] = {
      {0, 0, 0, "1 0 0", "0 1 0"},
      {quarter, 0, 0, "1 0 0", "0 0 1"},
      {0, 0, quarter, "0 -1 0", "1 0 0"},
  };
  for (const auto& c : cases) {
    view_make_turnmatrix_reltoview(&where, c.a, c.b, c.c, matrix);
    CHECK(text_of(matrix_times(matrix, where.vright)) == c.right);
    CHECK(text_of(matrix_times(matrix, where.vdir)) == c.forward);
  }
}

TEST_CASE("a registration leads both ways") {
  view_world world;
  const double identity[] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, away[] = {1, 2, 3};
  MRRegistration* const forward = MRRegistrationAdd("map", "A", "B", identity, away);
  REQUIRE(forward);
  MRRegistration* const back = MRRegistrationFindByTargets("B", "A");
  REQUIRE(back);
  CHECK(text_of(vector_of(back->translation)) == "-1 -2 -3");
  CHECK(MRRegistrationFindByName("map") == back);
  CHECK(MRRegistrationFindByTargets("a", "B") == nullptr);
  const char* const no_frame = view_get_FoR(world.add("empty"));
  CHECK(MRRegistrationFindByTargets("A", no_frame) == nullptr);
  CHECK(MRRegistrationFindByTargets(no_frame, "B") == nullptr);

  voxelfield* const volume = make_volume("head", sizes(4, 4, 4));
  view& main = *world.add("Main");
  zt_strncpy(volume->FrameOfReference, "A", sizeof volume->FrameOfReference);
  zt_strncpy(main.FrameOfReference, "B", sizeof main.FrameOfReference);
  view_camera_reset(&main);
  CHECK(text_of(main.camera.pos) == "3 0 5");
  volume->changed = main.changed = 0;

  const affine_map step = moved_by({1, 0, 0});
  CHECK(MRRegistrationTransform(forward, step) == 0);
  CHECK(text_of(vector_of(back->translation)) == "-2 -2 -3");
  CHECK(volume->changed == VOLUME_CHANGED);
  CHECK(main.changed == VIEW_RERENDER);

  // The origin of A lies at the centre of the turn, so it stays there.
  double turn[9];
  matrix_make_turnmatrix(0, 0, quarter, turn);
  CHECK(MRRegistrationTransform(forward, about({2, 2, 3}, turn)) == 0);
  CHECK(text_of(vector_of(forward->translation)) == "2 2 3");
  const vector3 there = matrix_times(forward->matrix, {1, 2, 3}) + vector_of(forward->translation);
  CHECK(text_of(matrix_times(back->matrix, there) + vector_of(back->translation)) == "1 2 3");

  const double flat[] = {1, 0, 0, 0, 1, 0, 0, 0, 0};
  MRRegistrationAdd("flat", "A", "B", flat, away);
  CHECK(MRRegistrationFindByTargets("B", "A") == nullptr);
  CHECK(MRRegistrationFindByTargets("A", "B") == forward);
  CHECK(MRRegistrationDel(forward) == 0);
  CHECK(MRRegistrationDel(forward) == 1);
  CHECK(MRRegistrationTransform(nullptr, step) == 1);
}
