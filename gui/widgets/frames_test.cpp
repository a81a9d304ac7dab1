#include "gui/widgets/frames.h"

#include <ctime>

#include "gui/widgets/stock.h"
#include "gui/widgets/widget_testing.h"

TEST_CASE("containers that place their child in a way of their own") {
  const test_window shown(400, 300);
  ggi_widget* const share = shown.add(ggiWidgetCreateMRProPos(0.5, 0, 1, 1), {0, 0, 101, 40});
  ggi_widget* const half = ggiWidgetCreateText("", 4, 4);
  ggiWidgetLinkChild(share, -1, half);
  ggi_widget* const nothing = shown.add(ggiWidgetCreateMRProPos(0.5, 0.5, 0.5, 0.5));
  ggiWidgetLinkChild(nothing, -1, ggiWidgetCreateText("", 4, 4));
  ggi_widget* const least = shown.add(ggiWidgetCreateMRConstrainer(), {0, 100, 0, 0});
  least->stretch = STRETCH_WEST;
  ggiWidgetLinkChild(least, -1, ggiWidgetCreateText("", 40, 40));
  shown.redraw();
  CHECK(half->area() == widget_area{50, 0, 51, 40});
  CHECK(nothing->child()->area().empty());
  CHECK(least->area().width == least->child()->wanted().minimum.width);
}

TEST_CASE("a section opens step by step") {
  if (!rootscope) rootscope = var_scope_create();
  const test_window shown(400, 300);
  ggi_widget* const text = ggiWidgetCreateText("", 4, 4);
  ggi_widget* const section =
      shown.add(ggiWidgetCreateContainerOptSection(0, SECTION_GROWS_HIGH, 0.25, text));
  const varentry* const variable = ggiWidgetPublish(section, "section");
  CHECK(section->area().height == 0);
  CHECK(!text->enabled());
  varentry* const value = var_var_find_inscope(variable->as_scope(), "value");
  var_set_int(value, 5);
  CHECK(value->as_int() == 1);
  while (section->area().height < text->wanted().optimal.height) acceptInputAndRedraw();
  CHECK(text->enabled());
}

TEST_CASE("a note ends with the next key, or in time") {
  const test_window shown;
  int ended = 0;
  for (const int seconds : {1000, 0}) {
    ggi_widget* const note = shown.add(
        ggiWidgetCreateCToolTip(ggiWidgetCreateMRLabel("x"), static_cast<int>(time(nullptr)) + seconds));
    note->callback = [&](ggi_widget& widget, widget_cbtype reason, const widget_event*) {
      if (reason != WIDGET_ACTIVATE) return;
      ++ended;
      ggiWidgetDestroy(&widget);
    };
    if (seconds) shown.key('x');
    while (!shown.root()->children().empty()) acceptInputAndRedraw();
  }
  CHECK(ended == 2);
}

TEST_CASE("a slider follows the pointer along its path") {
  if (!rootscope) rootscope = var_scope_create();
  const test_window shown(400, 300);
  const char *track = "stage/share/mirel/images/widget/track.png",
             *handle = "stage/share/mirel/images/widget/handle.png";
  CHECK(ggiWidgetCreateMRFancySlider("nowhere.png", nullptr, handle, nullptr, 0, 1) == nullptr);
  ggi_widget* const slider =
      shown.add(ggiWidgetCreateMRFancyISlider(track, nullptr, handle, nullptr, 0, 10), {0, 0, 116, 20});
  const varentry* const variable = ggiWidgetPublish(slider, "slider");
  const int32_t& value = var_var_find_inscope(variable->as_scope(), "value")->as_int();
  const ggi_pixel edge = shown.pixel(0, 0);
  shown.move(44, 10);  // the path runs from 8 to 108
  shown.button(evPtrButtonPress);
  CHECK(value == 4);
  shown.move(300, 200);
  CHECK(value == 10);
  shown.button(evPtrButtonRelease);
  shown.key(GII_LEFT);
  CHECK(value == 9);
  shown.key(GII_UP);  // a tenth of that, but there is nothing between whole numbers
  CHECK(value == 8);
  shown.redraw();
  CHECK(shown.pixel(0, 0) != edge);  // it has the focus
  ggi_widget* const border = shown.add(
      ggiWidgetCreateMRFancyBorder("stage/share/mirel/images/widget/frame.png", nullptr), {0, 100, 50, 50});
  ggiWidgetLinkChild(border, -1, ggiWidgetCreateFrame(nullptr, 0));
  shown.redraw();
  CHECK(border->child()->area().x >= 8);
}
