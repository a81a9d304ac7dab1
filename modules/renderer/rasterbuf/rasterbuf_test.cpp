#include <random>

#include "modules/renderer_common/plain_rays_testing.h"
#include "view/render.h"

namespace {

struct field_world : view_world {
  const staged_module module{"renderer", "rasterbuf"};
  voxelfield* const volume = make_volume("any", sizes(4, 4, 4));
  view* const where = add_current("Main");
  renderer* const instance = currenderer;
  extrafield* const source = rasterbuf_alloc("Source", 13, 9);

  field_world() {
    REQUIRE(renderer_select(nullptr, "Rasterbuf", instance) == 0);
    extrafield_add(&instance->fields, source);
    std::mt19937 random(5);
    const picture<rpix> pixels(source);
    for (size_t i = 0; i < pixels.size(); ++i) {
      const auto channel = [&] { return static_cast<uint16_t>(random()); };
      pixels.data[i] = {channel(), channel(), channel(), channel(), static_cast<int32_t>(random() >> 1)};
    }
    where->width = 40;
    where->height = 30;
    instance->flags = 0x30000;  // neither zoom nor aspect
  }
  std::string run(const char* name, const char* args = "") const {
    return run_command(instance->type, name, args);
  }
  picture<rpix> draw(int quality = RENDER_NORMAL) const {
    instance->type->renderframe(where, instance, quality);
    return {instance->fields, right_eye.pixels};
  }
  // Counts the pixels that show something, and those that show another element than `place` tells.
  template <class Place>
  void compare(int expected, Place&& place) const {
    const picture<rpix> from(source), drawn = draw();
    int shown = 0, wrong = 0;
    for (int y = 0; y < where->height; ++y) {
      for (int x = 0; x < where->width; ++x) {
        const auto [i, j] = place(x, y);
        const bool inside = i >= 0 && j >= 0 && i < from.width && j < from.height;
        shown += inside;
        wrong += drawn(x, y) != (inside ? from(i, j) : rpix_nopix);
      }
    }
    CHECK(wrong == 0);
    CHECK(shown == expected);
  }
};

using place = std::pair<int, int>;

}  // namespace

TEST_CASE_FIXTURE(field_world, "a field shows moved, turned and in another size") {
  compare(13 * 9, [](int x, int y) { return place(x, y); });
  CHECK(run("RB_DIR", "2 0 0 2") == "301 O.K.\n");
  compare(7 * 5, [](int x, int y) { return place(2 * x, 2 * y); });
  run("RB_DIR", "0 1 -1 0");
  run("RB_POS", "5 -2");
  compare(6 * 9, [](int x, int y) { return place(5 - y, x - 2); });
  run("RB_VIEWORIGIN", "0.5 0.5");
  run("RB_DIR", "1 0 0 1");
  compare(13 * 9, [](int x, int y) { return place(x - 20 + 5, y - 15 - 2); });

  // As large as the view magnifies.
  instance->flags = 0;
  where->zoom = 4;
  run("RB_VIEWORIGIN", "0 0");
  run("RB_POS", "0 0");
  compare(40 * 30, [](int x, int y) { return place(x / 4, y / 4); });
  where->fastrender_x = where->fastrender_y = 3;
  const picture<rpix> coarse = draw(RENDER_PREVIEW), from(source);
  CHECK(coarse(23, 14) == from(21 / 4, 12 / 4));
}

TEST_CASE_FIXTURE(field_world, "a renderer can show its own last picture, and far places are empty") {
  draw();
  const picture<rpix> own(instance->fields, right_eye.pixels);
  const rpix before = own(3, 4);
  run("RB_FIELD", "\"RB right\"");
  run("RB_POS", "-2 -1");
  CHECK(draw()(5, 5) == before);
  // 65536 elements further the volume of all positions would begin again.
  for (const char* const far_away : {"65536 0", "-1e300 1e300", "nan 0"}) {
    run("RB_FIELD", "Source");
    run("RB_POS", far_away);
    run("RB_DIR", "1e300 0 0 1e300");
    CHECK(draw()(1, 1) == rpix_nopix);
  }
  // Clicks must not meet what another renderer drew.
  const picture<rvox> hits(instance->fields, right_eye.hits);
  hits(2, 2) = {1, 2, 3};
  draw();
  CHECK(hits(2, 2) == rvox_novox);
}

TEST_CASE_FIXTURE(field_world, "pictures follow those of other views, but not their own") {
  view* const other = add_current("Other");
  extrafield* const made = rasterbuf_alloc("Made", 4, 4);
  extrafield_add(&other->fields, made);
  view_set_current(where);
  currenderer = instance;
  for (const bool own : {false, true}) {
    CAPTURE(own);
    run("RB_FIELD", own ? "/view/Main/RB right" : "/view/Other/Made");
    view_render();
    view_render();
    CHECK_FALSE((instance->changed & RENDERER_CHANGED));
    extrafield_changed(own ? extrafield_get_byname(&where->fields, right_eye.pixels) : made);
    view_render();
    const bool marked = instance->changed & RENDERER_CHANGED;
    CHECK(marked == !own);
  }
}

TEST_CASE_FIXTURE(field_world, "what the commands for fields answer") {
  const struct {
    const char *name, *args;
    std::string reply;
  } cases[] = {
      {"RB_FIELD", "", "303 O.K. Source\n"},
      {"RB_FIELD", "?", "501 Usage: RB_FIELD fieldpath\n"},
      {"RB_FIELD", "/view/Main/Grid", "301 O.K.\n"},
      {"RB_FIELD", "", "303 O.K. /view/Main/Grid\n"},
      {"RB_POS", "", "303 O.K. 0.00 0.00\n"},
      {"RB_POS", "3 a", "501 Usage: RB_POS x y\n"},
      {"RB_POS", "", "303 O.K. 3.00 0.00\n"},
      {"RB_DIR", "", "303 O.K. 1.000 0.000 0.000 1.000\n"},
      {"RB_DIR", "1 2 3", "501 Usage: RB_DIR x y\n"},
      {"RB_VIEWORIGIN", "1.5 0", "506 Parameter 1 (x=0..1) invalid\n"},
      {"RB_VIEWORIGIN", "0.5 2", "506 Parameter 2 (y=0..1) invalid\n"},
      {"RB_VIEWORIGIN", "", "303 O.K. 0.50 0.00\n"},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.args));
    CHECK(run(c.name, c.args) == c.reply);
  }
  renderer_type* const type = instance->type;
  currenderer = nullptr;
  CHECK(run_command(type, "RB_POS", "") == "504 Error: Command not valid for this renderer.\n");
}
