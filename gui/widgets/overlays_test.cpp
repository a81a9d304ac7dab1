#include "gui/widgets/overlays.h"

#include <string>

#include "gui/widgets/control.h"
#include "gui/widgets/view_widgets.h"
#include "gui/widgets/widget_testing.h"
#include "images/colorframe.h"
#include "view/render_testing.h"

namespace {

// A black view of 100 x 50 pixels at (10, 0), and what lies over it.
struct covered_view {
  explicit covered_view(ggi_widget* above) : where(100, 50), over(above) {
    viewroot = curview = &where;
    shows = window.add(ggiWidgetCreateViewWidget(&where), {10, 0, 100, 50});
    over->stretch = STRETCH_NORTH | STRETCH_WEST;
    ggiWidgetLinkChild(shows, -1, over);
    over->callback = [this](ggi_widget&, widget_cbtype reason, const widget_event*) {
      if (reason == WIDGET_ACTIVATE) fired += 'a';
      if (reason == WIDGET_STATECHANGE) fired += 's';
    };
    draw();
  }
  ~covered_view() {
    ggiWidgetDestroy(shows);
    viewroot = curview = nullptr;
  }
  void draw() {
    window.redraw();
    widgets_run_callbacks();
    std::fill_n(where.pixels().data, where.pixels().size(), rpix{0, 0, 0, 0xffff, 5});
    control_overlay request = {&where, nullptr};
    ggiWidgetSendControl(shows, CONTROL_TREE, "X-OverlayRedraw", &request);
  }
  rpix pixel(int x, int y) const { return where.pixels()(x, y); }

  test_window window;
  test_view where;
  ggi_widget *shows, *over;
  std::string fired;
};

// Cells of 2 x 2 pixels side by side, in shades of red.
ggi_colorframe* cells(int count) {
  ggi_colorframe* const made = ggi_colorframe_alloc(2 * count, 2);
  for (int i = 0; i < 4 * count; ++i) {
    made->pixels[i] = {static_cast<uint16_t>((i % (2 * count) / 2 + 1) << 12), 0, 0, 0xffff};
  }
  return made;
}

}  // namespace

TEST_CASE("an overlay is part of the view's picture") {
  ggi_colorframe* const normal = cells(1);
  normal->pixels[0].a = 0x8000;
  ggi_colorframe* const hovered = cells(1);
  for (int i = 0; i < 4; ++i) hovered->pixels[i].g = 0xff00;
  covered_view shown(
      ggiWidgetCreateOvlImageGridWidgetFromColorFrames(OVL_FRONT, normal, hovered, nullptr, 1, 1, 1));
  CHECK(shown.pixel(1, 1).r == 0x1000);
  CHECK(shown.pixel(0, 0).r == 0x0800);
  CHECK(shown.pixel(0, 0).depth == static_cast<int32_t>(0xe0000000));
  CHECK(shown.pixel(2, 0).depth == 5);
  shown.window.click(11, 1);
  shown.draw();
  CHECK(shown.pixel(1, 1).g == 0xff00);
  CHECK(shown.fired == "a");
  const ggi_color half = {0x8000, 0x8000, 0x8000, 0xffff}, none;
  control_tint tint = {OVERLAY_HOVERED, &none, &half};
  CHECK(ggiWidgetSendControl(shown.over, CONTROL_SELF, "X-OverlayImageTint", &tint) == 1);
  shown.draw();
  CHECK(shown.pixel(1, 1).g == 0x7f80);
}

TEST_CASE("the value of a grid chooses the cell") {
  covered_view shown(
      ggiWidgetCreateOvlImageGridWidgetFromColorFrames(OVL_GRID, cells(3), nullptr, nullptr, 3, 1, 1));
  ggiWidgetFocus(shown.over);
  const struct {
    uint32_t key;
    int cell;
  } steps[] = {{GII_LEFT, 3}, {GII_RIGHT, 1}, {GII_RIGHT, 2}, {' ', 3}, {' ', 1}};
  for (const auto& step : steps) {
    shown.window.key(step.key);
    shown.draw();
    CHECK(shown.pixel(0, 0).r == step.cell * 0x1000);
  }
  shown.window.move(11, 1);
  shown.window.button(evPtrButtonPress, 2);  // back
  shown.window.button(evPtrButtonRelease, 2);
  shown.draw();
  CHECK(shown.pixel(0, 0).r == 0x3000);
  CHECK(shown.fired == "ssssss");
}

TEST_CASE("a grey window over a view") {
  if (!rootscope) rootscope = var_scope_create();
  CHECK(ggiWidgetCreateOvlWLWidget(0, 0, 1 / 0.0) == nullptr);
  covered_view shown(ggiWidgetCreateOvlWLWidget(0, 1000, 0));  // the two are exchanged
  const varentry* const variable = ggiWidgetPublish(shown.over, "levels");
  const auto member = [&](const char* name) -> double& {
    return var_var_find_inscope(variable->as_scope(), name)->as_double();
  };
  ggiWidgetFocus(shown.over);
  shown.window.key(GII_UP);
  shown.window.key(GII_RIGHT);
  CHECK(member("low") == 1);
  CHECK(member("high") == 999);
  var_set_double(var_var_find_inscope(variable->as_scope(), "high"), 5000);
  CHECK(member("high") == 1000);
  var_set_double(var_var_find_inscope(variable->as_scope(), "high"), -5);
  CHECK(member("low") == 0);
}
