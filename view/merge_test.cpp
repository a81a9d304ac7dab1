#include <algorithm>

#include "view/render_testing.h"
#include "volume/sets.h"
#include "volume/volume_object.h"
#include "volume/volume_testing.h"

namespace {

struct shown {
  rpix pixel;
  rvox hit;
  bool operator==(const shown&) const = default;
};

// What the view shows at a position by the rules of the combine modes.
shown plain_merge(const test_view& where, const eye_buffers& eye, int x, int y) {
  shown result = {{where.background.r, where.background.g, where.background.b, 0xffff, where.bgdepth},
                  rvox_novox};
  int number = 0;
  for (const test_renderer& layer : where.layers) {
    if (layer.flags & RENDERER_DISABLE || layer.combinemode == COMBINE_OFF) continue;
    const rpix& pixel = layer.pixels(eye.pixels)(x, y);
    rpix& merged = result.pixel;
    const int odd = number++ & 1;
    const auto each_channel = [&](auto&& combine) {
      merged.r = static_cast<uint16_t>(combine(pixel.r, merged.r));
      merged.g = static_cast<uint16_t>(combine(pixel.g, merged.g));
      merged.b = static_cast<uint16_t>(combine(pixel.b, merged.b));
    };
    switch (layer.combinemode) {
      case COMBINE_Z:
        if (pixel.depth >= merged.depth) continue;
        break;
      case COMBINE_OVER:
        break;
      case COMBINE_CHECKERS32:
        if (((x ^ y) >> 5 & 1) != odd) continue;
        break;
      case COMBINE_CHECKERS64:
        if (((x ^ y) >> 6 & 1) != odd) continue;
        break;
      case COMBINE_MAXRGB:
        each_channel([](int over, int under) { return std::max(over, under); });
        continue;
      case COMBINE_DIFF:
        each_channel([](int over, int under) { return (over >> 1) - (under >> 1) + 0x8000; });
        continue;
      case COMBINE_ABSDIFF:
        each_channel([](int over, int under) { return std::abs(over - under); });
        continue;
      default:
        continue;
    }
    if (pixel.a == 0) continue;
    const bool visible = pixel.a > 0x8000 || merged.depth == no_depth || merged.depth == where.bgdepth;
    const int depth = visible ? pixel.depth : merged.depth;
    if (visible) result.hit = layer.hits(eye.hits)(x, y);
    if (pixel.a == 0xffff) {
      merged = pixel;
    } else {
      each_channel(
          [&](uint32_t over, uint32_t under) { return (over * pixel.a + under * (0xffff - pixel.a)) >> 16; });
    }
    merged.depth = depth;
  }
  return result;
}

int wrong_pixels(const test_view& where, const eye_buffers& eye) {
  int wrong = 0;
  for (int y = 0; y < where.height; ++y) {
    for (int x = 0; x < where.width; ++x) {
      const shown merged = {where.pixels(eye.pixels)(x, y), where.hits(eye.hits)(x, y)};
      wrong += merged != plain_merge(where, eye, x, y);
    }
  }
  return wrong;
}

}  // namespace

TEST_CASE("layers are merged by the rules of their modes, for both eyes") {
  std::vector<std::vector<int>> stacks = {{COMBINE_Z, COMBINE_Z, COMBINE_Z},
                                          {COMBINE_OVER, COMBINE_OFF, COMBINE_CHECKERS32, COMBINE_CHECKERS32},
                                          {COMBINE_CHECKERS64, COMBINE_CHECKERS64, COMBINE_Z},
                                          {99, -1, COMBINE_OVER}};
  for (int mode = COMBINE_Z; mode <= COMBINE_OFF; ++mode) {
    stacks.push_back({mode});
    stacks.push_back({COMBINE_OVER, mode, mode});
  }
  for (const std::vector<int>& modes : stacks) {
    CAPTURE(modes.front());
    CAPTURE(modes.back());
    test_view where(331, 240);
    where.background = {100, 20000, 65535, 3};
    where.bgdepth = modes.size() > 1 ? 50000 : no_depth;
    where.stereo_mode = 1;
    unsigned seed = 1;
    for (const int mode : modes) {
      test_renderer& layer = where.add_layer();
      layer.combinemode = mode;
      draw_random_patches(layer.pixels(), layer.hits(), seed++);
      draw_random_patches(layer.pixels(left_eye.pixels), layer.hits(left_eye.hits), seed++);
    }
    with_workers([&] {
      view_merge_renderers(&where);
      if (modes == std::vector<int>{COMBINE_OFF}) {
        CHECK(where.pixels()(0, 0) == rpix{});  // no layer: the old picture stays
        return;
      }
      CHECK(wrong_pixels(where, right_eye) == 0);
      CHECK(wrong_pixels(where, left_eye) == 0);
    });
  }
}

TEST_CASE("a merge tells what changed, draws overlays, leaves out what is switched off") {
  static int overlays;
  overlays = 0;
  renderer_type type;
  type.drawoverlay = [](view* where, renderer* instance) { overlays += instance == where->current_renderer; };
  test_view where(8, 8);
  for (int i = 0; i < 34; ++i) {
    test_renderer& layer = where.add_layer();
    layer.type = &type;
    layer.combinemode = COMBINE_OVER;
    layer.tiles[i % 32] = 1u << i % 32;
    layer.pixels()(0, 0) = {static_cast<uint16_t>(i), 0, 0, 0xffff, i};
    layer.hits()(0, 0) = {i, 0, 0};
    layer.vobject = &layer;
  }
  test_renderer& first = where.layers.front();
  first.flags = RENDERER_DISABLE;
  where.current_renderer = &first;
  extrafield* const buffer = extrafield_get_byname(&where.fields, right_eye.pixels);
  const uint32_t version = buffer->version;
  view_merge_renderers(&where);
  CHECK(where.pixels()(0, 0).r == 32);  // the 33rd of those that take part is left out
  CHECK(buffer->version != version);
  CHECK(overlays == 1);
  CHECK((where.changed & VIEW_REDISPLAY) != 0);
  CHECK(where.tiles[1] == 2);
  CHECK(where.tiles[0] == 1);  // from the 33rd layer, not from the first
  CHECK(first.tiles[0] == 1);
  CHECK(where.layers.back().tiles[1] == 2);

  void* object = nullptr;
  const rvox* const found = find_rvox(&where, 0, 0, 5, &object);
  REQUIRE(found);
  CHECK(found->x == 5);
  CHECK(object == &*std::next(where.layers.begin(), 5));
  CHECK(find_rvox(&where, 0, 0, 0, nullptr) == nullptr);  // switched off
  CHECK(find_rvox(&where, 8, 0, 5, nullptr) == nullptr);
  CHECK(find_rvox(&where, 2, 0, 5, nullptr) == nullptr);
  where.postflags = POST_MEDIAN;  // shows pixels from nearby
  CHECK(find_rvox(&where, 2, 0, 5, nullptr) == found);
  CHECK(find_rvox(&where, 3, 0, 5, nullptr) == nullptr);
  where.postflags = 0;
  CHECK(view_getrendervox(&where, 0, 0)->x == 32);
  CHECK(view_getrenderpix(&where, 0, 8) == nullptr);
  CHECK(view_getrenderpix(&where, -1, 0) == nullptr);

  for (test_renderer& layer : where.layers) layer.flags = RENDERER_DISABLE;
  where.pixels()(0, 0).r = 7;
  view_merge_renderers(&where);
  CHECK(where.pixels()(0, 0).r == 7);
  CHECK(overlays == 1);
}

TEST_CASE("filters of a view leave alone what is drawn over its layers") {
  test_view where(20, 20);
  test_renderer& layer = where.add_layer();
  std::ranges::fill_n(layer.pixels().data, 400, rpix{0, 0, 0, 0xffff, 100});
  renderer_type type;
  type.drawoverlay = [](view* over, renderer*) { view_getrenderpix(over, 10, 10)->r = 0xffff; };
  layer.type = &type;
  where.current_renderer = &layer;
  where.postflags = 1;  // median
  view_merge_renderers(&where);
  CHECK(where.pixels()(10, 10).r == 0xffff);
}

TEST_CASE("painting marks the voxels that show") {
  const volume_world world;
  voxelfield* const volume = make_volume("Main", sizes(4, 4, 4));
  test_view where(64, 64);
  where.viewflags = VIEW_PAINT;
  where.colorize = 9;
  test_renderer& other = where.add_layer();
  test_renderer& layer = where.add_layer();
  other.hits()(0, 0) = {3 << 16, 0, 0};
  layer.vobject = get_volume_object_void(volume);
  std::fill_n(layer.hits().data, layer.hits().size(), rvox_novox);
  layer.hits()(5, 5) = {(1 << 16) + 5, 2 << 16, 3 << 16};
  layer.hits()(6, 6) = {2 << 16, 2 << 16, 3 << 16};
  layer.hits()(7, 7) = {4 << 16, 0, 0};  // outside
  layer.selectedpoint = {{0, 0, 0, 5}};  // of a series that was there before
  const auto classes = volume_block<uint8_t>(volume, "Class");
  std::fill_n(classes.data, classes.size(), 1);
  classes(2, 2, 3) = 5;
  const uint32_t before = std::exchange(sets[5], SET_PROTECTED);
  with_workers([&] {
    classes(1, 2, 3) = 1;
    view_merge_renderers(&where);
    CHECK(classes(1, 2, 3) == 9);
    CHECK(classes(2, 2, 3) == 5);
    CHECK(std::count(classes.data, classes.data + classes.size(), 1) == 62);
  });
  sets[5] = before;
}
