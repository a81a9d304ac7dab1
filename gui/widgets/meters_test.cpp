#include "gui/widgets/meters.h"

#include <string>

#include "core/lock.h"
#include "core/waitbar.h"
#include "gui/widgets/widget_testing.h"

namespace {

int32_t& value_of(const varentry* variable) {
  return var_var_find_inscope(variable->as_scope(), "value")->as_int();
}

}  // namespace

TEST_CASE("a wait bar shows two kinds of marks and what is done") {
  const command_guard lock(command_lock());
  const test_window shown;
  shown.add(ggiWidgetCreateWaitbarWidget("mine", 100, 4), {0, 0, 100, 4});
  shown.add(ggiWidgetCreateWaitbarWidget("other", 100, 4), {0, 10, 100, 4});
  const ggi_pixel empty = shown.pixel(50, 1);
  waitbarSetExtended("mine", 250, 100, 50, 1000);
  waitbarTextUpdate("mine", "Copying");
  CHECK(shown.pixel(4, 1) == 0xff4040);
  CHECK(shown.pixel(14, 1) == 0xffff00);
  const ggi_pixel done = shown.pixel(39, 1);
  CHECK(done != empty);
  CHECK(shown.pixel(41, 1) == empty);
  CHECK(shown.pixel(4, 11) == empty);
  waitbarSetExtended("mine", 5000, 0, 0, 1000);  // more than all
  waitbarTextUpdate("mine", "Copying");
  CHECK(shown.pixel(99, 1) == done);
  waitbarExitTagged("mine");
  CHECK(shown.pixel(4, 1) == empty);
}

TEST_CASE("levels") {
  const test_window shown;
  shown.add(ggiWidgetCreateVUMeterWidget("input", 100, 4), {0, 0, 100, 4});
  const struct {
    int level;
    ggi_pixel first;
  } cases[] = {{60, 0x00ff33}, {80, 0xffff33}, {100, 0xff0033}, {150, 0xff0033}};
  for (const auto& c : cases) {
    CAPTURE(c.level);
    CHECK(window_update_vumeters("input", c.level) == 1);
    shown.redraw();
    CHECK(shown.pixel(0, 0) == c.first);
  }
  CHECK(window_update_vumeters("output", 5) == 0);
}

TEST_CASE("triggers and timers") {
  if (!rootscope) rootscope = var_scope_create();
  const test_window shown;
  std::string fired;
  const auto add = [&](ggi_widget* widget, char letter) {
    shown.add(widget)->callback = [&fired, letter](ggi_widget&, widget_cbtype reason, const widget_event*) {
      if (reason == WIDGET_ACTIVATE) fired += letter;
    };
    return ggiWidgetPublish(widget, std::string(1, letter).c_str());
  };
  const varentry* const once = add(ggiWidgetCreateTriggerWidget(0), 'o');
  const varentry* const again = add(ggiWidgetCreateTriggerWidget(1), 'a');
  add(ggiWidgetCreateTimerWidget(7), 't');
  for (const int value : {1, 2, 0, 1}) {
    for (const varentry* each : {once, again})
      var_set_int(var_var_find_inscope(each->as_scope(), "value"), value);
  }
  widgets_run_callbacks();
  CHECK(fired == "oaaoa");
  CHECK(value_of(again) == 0);
  gii_event tick = gii_new_event(evCommand, 0);
  tick.command.code = GII_TIMER;
  for (tick.command.timer.id = 6; tick.command.timer.id < 9; ++tick.command.timer.id) shown.send(tick);
  CHECK(fired == "oaaoat");
}
