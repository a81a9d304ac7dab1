#include "view/view.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/paths.h"
#include "gui/event_loop.h"
#include "gui/window.h"
#include "language/sync.h"
#include "objects/mesh.h"
#include "view/view_testing.h"
#include "volume/placement.h"

TEST_CASE("a view starts in front of the volume") {
  view_world world;
  voxelfield* const volume = make_volume("head", sizes(20, 40, 10));
  const view& fresh = *world.add("Main");
  CHECK(text_of(fresh.camera.pos) == "10 -20 5");
  CHECK(text_of(fresh.camera.dir) == "0 1 0");
  CHECK(text_of(fresh.camera.right) == "1 0 0");
  CHECK(text_of(fresh.camera.down) == "0 0 -1");
  CHECK(text_of(fresh.turn_point) == text_of(fresh.camera.pos));
  CHECK(fresh.changed == VIEW_RERENDER);
  CHECK(std::strlen(fresh.InstanceOID) > 10);
  CHECK(curview == nullptr);

  // Through the volume's own placement.
  volume->scale[1] = 2;
  volume->offset[0] = 100;
  voxel_make_matrix(volume);
  view_camera_reset(viewroot);
  CHECK(text_of(fresh.camera.pos) == "110 -40 5");
}

TEST_CASE("whatever the order of its voxels, a head stands upright") {
  view_world world;
  voxelfield* const volume = make_volume("head", sizes(20, 40, 10));
  const view& fresh = *world.add("Main");
  const struct {
    double x, y, z;  // the direction of each axis: 1 to the left, to the back and up
  } cases[] = {{1, 1, 1}, {-1, -1, 1}, {1, -1, 1}, {-1, 1, 1}, {1, -1, -1}, {-1, -1, -1}};
  for (const auto& c : cases) {
    CAPTURE(c.x);
    CAPTURE(c.y);
    CAPTURE(c.z);
    const double turn[9] = {c.x, 0, 0, 0, c.y, 0, 0, 0, c.z};
    std::copy_n(turn, 9, volume->turn);
    voxel_make_matrix(volume);
    view_camera_reset(viewroot);
    CHECK(fresh.camera.dir.y == c.y);
    CHECK(fresh.camera.right.x == c.y);  // no mirror image
    CHECK(fresh.camera.down.z == -1);
  }
}

TEST_CASE("a new view looks like the current one") {
  view_world world;
  view& main = *world.add_current("Main");
  main.zoom = 30;
  main.colorize = 7;
  main.stereo_mode = 2;
  main.camera.pos = {1, 2, 3};
  main.background = {1, 2, 3, 4};
  main.current_renderer->light = 99;
  main.current_renderer->clut[512 * 512 - 1].g = 12345;
  main.changed = 0;
  const view& second = *world.add("second");
  CHECK(second.zoom == 30);
  CHECK(second.colorize == 7);
  CHECK(second.stereo_mode == 0);  // not shared
  CHECK(second.camera.pos == main.camera.pos);
  CHECK(second.background == main.background);
  CHECK(second.current_renderer->light == 99);
  CHECK(second.current_renderer->clut[512 * 512 - 1].g == 12345);
  CHECK(main.changed == VIEW_RERENDER);
  CHECK(curview == &main);
  CHECK(view_create_view("Main", 0) == -1);  // taken
}

TEST_CASE("resetting brings the defaults back, but for when to draw") {
  view_world world;
  view& main = *world.add("Main");
  main.zoom = 3;
  main.width = 9;
  main.drawwhenflags = DRAW_NEVER;
  main.changed = ~0u;
  main.camera.pos = {9, 9, 9};
  zt_strncpy(main.caption, "text", sizeof main.caption);
  main.current_renderer->frontcut = 5;
  main.current_renderer->clip.max[2] = 3;
  const std::string before = main.InstanceOID;
  view_reset(&main);
  CHECK(main.zoom == 45);
  CHECK(main.width == 256);
  CHECK(main.drawwhenflags == DRAW_NEVER);
  CHECK(main.changed == VIEW_RERENDER);
  CHECK(text_of(main.camera.pos) == "0 0 0");
  CHECK(std::string(main.caption).empty());
  CHECK(main.current_renderer->frontcut == 0);
  CHECK(main.current_renderer->clip.max[2] == INT32_MAX);
  CHECK(main.InstanceOID != before);
}

TEST_CASE("the newest view follows the current one") {
  view_world world;
  world.add("first");
  view* const second = world.add_current("second");
  view* const third = world.add("third");
  zt_strncpy((new MirelMesh)->type, "MRView", sizeof MirelMesh::type);
  zt_strncpy(mesh_get_bynumber(0)->id, "second", sizeof MirelMesh::id);
  CHECK(std::string(root_var("view.current.name")->as_string()) == "second");
  CHECK(view_destroy_view(second, 0) == 0);
  CHECK(curview == third);
  CHECK(currenderer == third->current_renderer);
  CHECK((third->changed & VIEW_MERGE) != 0);
  CHECK(std::string(root_var("view.current.name")->as_string()) == "third");
  CHECK(root_var("view.second") == nullptr);
  CHECK(mesh_get_byid("second") == nullptr);  // which showed where it looked
  CHECK(view_destroy_view(second, 0) == 0);   // unknown by now
  view_destroy_all_views();
  CHECK(curview == nullptr);
  CHECK(currenderer == nullptr);
  CHECK(root_var("renderer")->as_scope()->count == 1);  // the link "context"
}

TEST_CASE("a link with the current view outlives it") {
  view_world world;
  const auto zoom_of = [](view* where) {
    sync_item item;
    item.base = where;
    item.base_size = sizeof(view);
    item.field = &where->zoom;
    item.field_size = sizeof where->zoom;
    item.flags = SYNC_BOTH;
    return item;
  };
  view* const partner = world.add("partner");
  view* const next = world.add("next");
  view* const first = world.add_current("first");
  sync_item follower = zoom_of(first), fixed = zoom_of(partner);
  follower.follow = reinterpret_cast<void**>(&curview);
  sync_add_pair(&follower, &fixed);
  next->zoom = 12;
  view_destroy_view(first, 0);
  CHECK(partner->zoom == 12);
  var_set_double(root_var("view.next.zoom"), 13);
  CHECK(partner->zoom == 13);
}

TEST_CASE("a view with a window of its own") {
  view_world world;
  accept_input_init(nullptr);
  REQUIRE(view_create_view("shown", 1) == 0);
  REQUIRE(viewroot->window);
  CHECK(window_find_by_name("shown") == viewroot->window);
  view_destroy_view(viewroot, 1);
  CHECK(window_find_by_name("shown") == nullptr);
  accept_input_exit();
}

TEST_CASE("scripts write settings within their limits, and views are drawn again") {
  view_world world;
  view& main = *world.add("Main");
  renderer& instance = *main.current_renderer;
  char id[32];
  renderer_get_id(&instance, id, sizeof id);
  const std::string view = "view.Main.", layer = "renderer." + std::string(id) + ".";
  const struct {
    std::string path;
    double value;
    bool accepted, drawn;
  } cases[] = {
      {view + "zoom", 30, true, true},           {view + "zoom", 0, false, false},
      {view + "zoom", NAN, false, false},        {view + "aspect.x", 0, false, false},
      {view + "cam.pos.z", 12, true, true},      {view + "turn.point.x", 3, true, false},
      {view + "mosaic.x", 0, false, false},      {view + "size.x", -5, false, false},
      {view + "mosaic.x", 4, true, true},        {view + "mosaic.dy", 1, true, true},
      {view + "size.y", 300, true, true},        {view + "scalemeup", 0, false, false},
      {view + "fastrender.x", -1, false, false}, {view + "colorize", 256, false, false},
      {view + "stereo.mode", 9, false, false},   {layer + "combinemode", 9, false, false},
      {layer + "frontcut", 4, true, true},       {layer + "gwindow.min", -INFINITY, false, false},
      {layer + "gmark.6.max", 4, true, true},    {layer + "clut.511.opacity", 0, true, true},
      {layer + "clip.max.2", 7, true, true},     {view + "playpos", INT_MAX, false, false},
  };
  for (const auto& c : cases) {
    CAPTURE(c.path);
    CAPTURE(c.value);
    main.changed = instance.changed = 0;
    varentry* const variable = root_var(c.path);
    REQUIRE(variable);
    const int result = variable->type == VAR_INT ? var_set_int(variable, static_cast<int>(c.value))
                                                 : var_set_double(variable, c.value);
    CHECK((result == 0) == c.accepted);
    const bool of_view = c.path.starts_with("view");
    CHECK(static_cast<bool>(main.changed & VIEW_RERENDER) == (c.drawn && of_view));
    CHECK(static_cast<bool>(instance.changed & RENDERER_CHANGED) == (c.drawn && !of_view));
  }
  CHECK(instance.classes[511].opacity == 0);
  CHECK(instance.clip.max[2] == 7);
}

TEST_CASE("what gets past the variables is brought back") {
  view_world world;
  view& main = *world.add("Main");
  main.zoom = NAN;
  main.mosaic_y = -3;
  main.colorize = 1 << 30;
  main.camera.pos.y = INFINITY;
  auto& field = main.current_renderer->field;
  std::fill(std::begin(field), std::end(field), 'x');
  view_check_settings(&main);
  CHECK(main.zoom == 45);
  CHECK(main.mosaic_y == 1);
  CHECK(main.colorize == 255);
  CHECK(main.camera.pos.y == 0);
  CHECK(std::size(field) == std::string(field).size() + 1);
}

TEST_CASE("a view can be renamed by its variable") {
  view_world world;
  world.add("other");
  view* const main = world.add_current("Main");
  CHECK(var_set_string(root_var("view.Main.name"), "other") != 0);
  CHECK(var_set_string(root_var("view.Main.name"), "") != 0);
  CHECK(var_set_string(root_var("view.Main.name"), "left") == 0);
  CHECK(view_find_view_by_name("left") == main);
  CHECK(root_var("view.Main") == nullptr);
  CHECK(std::string(root_var("view.left.name")->as_string()) == "left");
  CHECK(view_set_current(main) == 0);
}

TEST_CASE("coupled cameras move together until they are split") {
  view_world world;
  view* const a = world.add("a");
  view* const b = world.add("b");
  b->camera.pos = {1, 2, 3};
  view_camera_join(a, b);
  CHECK(a->camera.pos == vector3{1, 2, 3});
  a->changed = 0;
  var_set_double(root_var("view.b.cam.pos.y"), 9);
  CHECK(a->camera.pos == vector3{1, 9, 3});
  CHECK(a->changed == VIEW_RERENDER);
  view_camera_split(a);
  a->camera.pos = {0, 0, 0};
  view_camera_sync_send(a);
  CHECK(b->camera.pos == vector3{1, 9, 3});
}

TEST_CASE("cameras are orthonormal, whatever was in them") {
  const struct {
    vector3 dir, right;
    std::string normal;
  } cases[] = {
      {{0, 0, 0}, {0, 0, 0}, "1 0 0|1 0 0|0 0 0"},
      {{0, 3, 0}, {2, 2, 0}, "0 1 0|1 0 0|0 0 -1"},
      {{0, 2, 0}, {0, 5, 0}, "0 1 0|1 0 0|0 0 -1"},
  };
  view where;
  for (const auto& c : cases) {
    where.camera.dir = c.dir;
    where.camera.right = c.right;
    view_camera_normalize(&where);
    const std::string axes =
        text_of(where.camera.dir) + "|" + text_of(where.camera.right) + "|" + text_of(where.camera.down);
    CHECK(axes == c.normal);
  }
}

TEST_CASE("a volume brings its camera along") {
  view_world world;
  voxelfield* const volume = make_volume("head", sizes(20, 40, 10));
  view& main = *world.add("Main");
  main.camera = {{1, 2, 3}, {0, 0, 1}, {0, 1, 0}, {}};
  main.zoom = 20;
  view_camera_normalize(&main);
  const view_camera saved = main.camera;
  CHECK(view_settovars(&main) == 0);
  view_reset(&main);
  CHECK(view_getfromvars(&main) == 0);
  CHECK(main.camera.pos == saved.pos);
  CHECK(main.camera.down == saved.down);
  CHECK(main.vdir == saved.dir);
  CHECK(main.zoom == 20);

  const auto set = [&](const char* key, const char* text) {
    volume_metadata_set_var(volume->metadata, key, text, nullptr);
  };
  set("View/Direction", nullptr);  // then it looks at the centre
  set("View/Position", "10 20 0");
  view_getfromvars(&main);
  CHECK(text_of(main.camera.dir) == "0 0 1");

  set("View/Direction", "0.000000 0.000000 0.000000");  // saved without a view
  view_getfromvars(&main);
  CHECK(text_of(main.camera.pos) == "10 -20 5");
  CHECK(text_of(main.camera.dir) == "0 1 0");
}
