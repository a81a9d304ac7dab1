#include <doctest/doctest.h>

#include "core/paths.h"
#include "view/view_testing.h"

TEST_CASE("modes are found by their names") {
  const struct {
    int (*parse)(const char*, int);
    std::string text;
    int mode;
  } cases[] = {
      {string2sm, "redcyan and more", 2},
      {string2sm, "RED", -1},
      {string2cg, "  2d", 4},
      {string2lm, "topc", 6},
      {string2lm, "", -1},
      {string2sm, "leftright", 4},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    CHECK(c.parse(c.text.c_str(), -1) == c.mode);
  }
  const struct {
    std::string text;
    int current, mode;
  } turns[] = {{"*NEXT*", 4, 0}, {"*NEXT*", 1, 2}, {"*PREV*", 0, 4}, {"*next*", 1, -1}, {" Lamina", 0, 2}};
  for (const auto& c : turns) {
    CAPTURE(c.text);
    CHECK(string2to(c.text.c_str(), -1, c.current) == c.mode);
  }
}

TEST_CASE("positions are brought into the volume") {
  view_world world;
  const voxelfield* const volume = make_volume("head", sizes(256, 256, 100));
  vector3 point = {-5, 10, 300};
  CHECK(clipvector2volume(&point, volume) == 1);
  CHECK(text_of(point) == "0.001 10 99.999");
  CHECK(clipvector2volume(&point, volume) == 0);
  CHECK(clipvector2volume(&point, nullptr) == 0);

  const struct {
    double z, result;
  } cases[] = {{-1, 98.997}, {50, 50}, {100.5, 0.503}, {1e6, 30}, {-250.5, 49.491}};
  for (const auto& c : cases) {
    CAPTURE(c.z);
    point = {1, 1, c.z};
    clipvector2volumecyclic(&point, volume);
    if (c.z < 1e5) CHECK(point.z == doctest::Approx(c.result));
    CHECK(point.z >= 0.0009);
    CHECK(point.z <= 99.9991);
  }
  int x = -1, y = 256, z = 5;
  clipints2volume(&x, &y, &z);
  CHECK(x == 0);
  CHECK(y == 255);
  CHECK(z == 5);
}

TEST_CASE("a resized view gets buffers of its size") {
  view_world world;
  view& main = *world.add("Main");
  main.width = 40;
  main.height = 30;
  CHECK(view_getdepth(&main, 39, 29) == no_depth);  // not there yet
  CHECK(view_setdepth(&main, 39, 29, 5) == -1);
  main.changed = VIEW_WINDOW_RESIZED;
  view_resize_all();
  CHECK(main.changed == VIEW_RESIZED);
  CHECK(view_setdepth(&main, 39, 29, 5) == 0);
  CHECK(view_getdepth(&main, 39, 29) == 5);
  CHECK(view_getdepth(&main, 40, 29) == no_depth);
  CHECK(view_getdepth(&main, 0, -1) == no_depth);
  CHECK(extrafield_get_byname(&main.fields, left_eye.hits)->size[1] == 30);
}

TEST_CASE("views are marked by the frame that they show") {
  view_world world;
  voxelfield* const volume = make_volume("head");
  view& a = *world.add("a");
  view& b = *world.add("b");
  zt_strncpy(a.FrameOfReference, "1.2", sizeof a.FrameOfReference);
  zt_strncpy(volume->FrameOfReference, "1.3", sizeof volume->FrameOfReference);
  a.changed = b.changed = 0;
  CHECK(viewMarkDispByFoR("1.2", 0x8) == 1);
  CHECK(a.changed == 0x8);
  CHECK(b.changed == 0);
  CHECK(std::string(view_get_FoR(&a)) == "1.2");
  CHECK(std::string(view_get_FoR(&b)) == "1.3");
  CHECK(view_vol_is_rendered("head") == nullptr);
  zt_strncpy(a.current_renderer->field, "head", sizeof a.current_renderer->field);
  CHECK(view_vol_is_rendered("head") == &a);
  voxelfield_destroy(volume);
  CHECK(*a.current_renderer->field == 0);
  CHECK(view_get_FoR(&b) == nullptr);
}
