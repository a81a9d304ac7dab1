#include "gui/window_placement.h"

#include <string>

#include "core/global_state.h"
#include "gui/widgets/stock.h"
#include "gui/widgets/widget_testing.h"

TEST_CASE("compass letters") {
  const struct {
    std::string text;
    int side, edge;
  } cases[] = {{"nw", 0x5, 0x500}, {"", 0, 0x500},  {"-", -1, 0},
               {"s-e", -1, 0xa00}, {"NWX", -1, -1}, {"AB", 0x30, -1}};
  for (const auto& c : cases) {
    CAPTURE(c.text);
    CHECK(window_relorient_parse_pos_string(c.text.c_str()) == c.side);
    CHECK(window_relorient_parse_align_string(c.text.c_str()) == c.edge);
  }
  char text[7];
  window_relorient_get_pos_string(0x3f, text);
  CHECK(std::string(text) == "NSWEAB");
  window_relorient_get_align_string(0xf00, text);
  CHECK(std::string(text) == "NSWE");
}

TEST_CASE("window_geometry_align") {
  const widget_area reference = {100, 50, 200, 150}, own = {0, 0, 100, 50};
  const struct {
    uint32_t bits;
    bool inverse;
    int x, y;
  } cases[] = {
      {ORIENT_EAST | ALIGN_NORTH, false, 304, 50},
      {ORIENT_EAST | ALIGN_NORTH, true, -4, 50},
      {ORIENT_SOUTH | ALIGN_EAST, false, 200, 206},
      {ORIENT_NORTH, false, 150, -6},
      {0, false, 150, 100},
  };
  for (const auto& c : cases) {
    CAPTURE(c.bits);
    const widget_area to = window_geometry_align(reference, own, c.bits, c.inverse, {4, 6});
    CHECK(to.x == c.x);
    CHECK(to.y == c.y);
  }
}

TEST_CASE("a chain of windows follows one of them") {
  const test_window first;
  window* const reference = window_get_current();
  window* chain[2];
  for (window*& each : chain) {
    each = window_allocate("next");
    REQUIRE(window_create_visual(each) == 0);
    window_resize(each, 100, 100);
    each->orient = ORIENT_EAST | ALIGN_NORTH;
  }
  chain[0]->orient_ref = reference;
  chain[1]->orient_ref = chain[0];
  window_move(reference, 10, 20);
  window_reorient(reference);
  const int gap = global_config.window_border_x;
  CHECK(chain[0]->x == 210 + gap);
  CHECK(chain[1]->x == 310 + 2 * gap);
  window_move(chain[1], 1000, 7);
  window_reorient(chain[1]);
  CHECK(reference->x == 1000 - 300 - 2 * gap);
  CHECK(reference->y == 7);
  window_destroy(chain[0]);
  CHECK(chain[1]->orient_ref == nullptr);
}

TEST_CASE("widgets at places in a window") {
  const test_window shown;
  window* const where = window_get_current();
  ggi_widget* const below = ggiWidgetMakeTextbutton("1");
  ggi_widget* const above = ggiWidgetMakeTextbutton("2");
  CHECK(window_attach_widget(where, "below", below, 0, 0, 50, 50, 1) == 0);
  CHECK(window_attach_widget(where, "above", above, 20, 0, 50, 50, 0) == 0);
  shown.redraw();
  CHECK(below->focused());
  CHECK(window_subarea_find_by_name(where, "below") == below);
  CHECK(window_subarea_find_by_position(where, 30, 10) == above);
  CHECK(window_subarea_zmove(where, below, 0) == 0);
  CHECK(window_subarea_find_by_position(where, 30, 10) == below);
  CHECK(window_detach_widget(where, below) == 0);
  CHECK(window_detach_widget(where, below) == 1);
  CHECK(window_subarea_find_by_position(where, 10, 10) == nullptr);
  ggiWidgetDestroy(below);
}
