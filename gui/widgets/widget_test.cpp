#include "gui/widgets/widget.h"

#include <algorithm>
#include <string>

#include "core/lock.h"
#include "core/waitbar.h"
#include "gui/widgets/stock.h"
#include "gui/widgets/widget_testing.h"

namespace {

// The example of widget.h, which counts its paintings.
class dose_bar : public ggi_widget {
 public:
  dose_bar() : ggi_widget("DoseBar") {}

  widget_sizes measure() override { return {{5, 5}, {100, 12}}; }
  void paint(widget_canvas& to) override {
    ++painted;
    const widget_area all = inside();
    to.fill(all, PAL_EMPTY);
    to.fill({all.x, all.y, all.width * std::clamp(level, 0, 100) / 100, all.height}, PAL_DONE);
  }
  bool event(const widget_event& what) override {
    if (what.pressed() != 1 || inside().empty()) return false;
    level = (what.pointer.x - inside().x) * 100 / inside().width;
    changed();
    fire(WIDGET_STATECHANGE, &what);
    return true;
  }
  void publish(var_scope* scope) override {
    const var_field fields[] = {{"value", level, on_assignment()}};
    publish_fields(scope, fields);
  }

  int32_t level = 0;
  int painted = 0;
};

// What a view is for the tests: it takes what reaches it.
class backdrop : public ggi_widget {
 public:
  backdrop() : ggi_widget("Backdrop") {}
  void paint(widget_canvas& to) override { to.fill(area(), ggi_color{0, 0, shade, 0xffff}); }
  bool event(const widget_event& what) override {
    events += what.is_pointer();
    return true;
  }
  uint16_t shade = 0x1000;
  int events = 0;
};

}  // namespace

TEST_CASE("only what changed is painted") {
  const test_window shown;
  auto* const first = shown.add(new dose_bar, {10, 10, 50, 10});
  auto* const second = shown.add(new dose_bar, {10, 40, 50, 10});
  CHECK(!shown.redraw());
  const int before = second->painted;
  const ggi_pixel empty = shown.pixel(12, 12);
  shown.click(35, 15);
  CHECK(first->level == 50);
  CHECK(shown.redraw());
  CHECK(second->painted == before);
  CHECK(shown.pixel(12, 12) != empty);
  CHECK(shown.pixel(50, 12) == empty);
  ggiWidgetDestroy(first);
  CHECK(shown.redraw());
  CHECK(shown.pixel(12, 12) == shown.pixel(0, 0));
}

TEST_CASE("a dialog over something that changes stays whole, and keeps the pointer from it") {
  const test_window shown;
  auto* const behind = shown.add(new backdrop, {0, 0, 200, 100});
  shown.add(ggiWidgetCreateWindow("Title", ggiWidgetCreateMRLabel("")), {20, 10, 100, 60});
  const ggi_pixel dialog = shown.pixel(60, 60), around = shown.pixel(5, 5);
  behind->shade = 0x8000;
  behind->changed();
  CHECK(shown.redraw());
  CHECK(shown.pixel(60, 60) == dialog);
  CHECK(shown.pixel(5, 5) != around);
  shown.click(60, 60);
  CHECK(behind->events == 0);
  shown.click(5, 5);
  CHECK(behind->events > 0);
}

TEST_CASE("a callback may end its own widget, and everything else") {
  const test_window shown;
  ggi_widget* const button = shown.add(ggiWidgetMakeTextbutton("End"), {10, 10, 50, 20});
  ggi_widget* const around =
      shown.add(ggiWidgetCreateFrame(ggiWidgetMakeTextbutton("All"), 2), {80, 10, 60, 30});
  int ended = 0;
  const widget_callback end = [&](ggi_widget& widget, widget_cbtype reason, const widget_event* event) {
    ended += reason == WIDGET_DESTROY;
    if (reason != WIDGET_ACTIVATE) return;
    CHECK(event->released() == 1);
    ggiWidgetDestroy(widget.parent() == shown.root() ? &widget : widget.parent());
  };
  button->callback = around->child()->callback = end;
  shown.click(20, 20);
  shown.click(110, 25);
  CHECK(ended == 2);
  CHECK(shown.root()->children().empty());
}

TEST_CASE("buttons") {
  const test_window shown;
  ggi_widget* const first = shown.add(ggiWidgetMakeTextbutton("1"), {0, 0, 50, 20});
  ggi_widget* const second = ggiWidgetMakeTextbutton("2");
  shown.add(ggiWidgetCreateContainerLine(0, {second, ggiWidgetMakeTextbutton("3")}), {0, 50, 100, 20});
  std::string pressed;
  for (ggi_widget* each : {first, second, second->parent()->children().back()}) {
    each->callback = [&](ggi_widget& widget, widget_cbtype reason, const widget_event*) {
      if (reason == WIDGET_ACTIVATE) pressed += &widget == first ? '1' : &widget == second ? '2' : '3';
    };
  }
  shown.click(10, 10);
  shown.button(evPtrButtonPress);
  shown.move(150, 90);  // a release elsewhere is none
  shown.button(evPtrButtonRelease);
  CHECK(pressed == "1");
  ggiWidgetFocus(second);
  shown.key(' ');
  shown.key(GII_TAB);
  shown.key(GII_ENTER);
  shown.key(GII_TAB);  // stays in the line
  shown.key(GII_ENTER);
  CHECK(pressed == "1232");
  first->hotkey = 'q';
  shown.key('q');
  CHECK(pressed == "12321");
  first->set_flag(WIDGET_DISABLED, true);
  shown.key('q');
  shown.click(10, 10);
  CHECK(pressed == "12321");
}

TEST_CASE("inner windows are moved, and come to the front when they are touched") {
  const test_window shown(400, 300);
  ggi_widget* const first = shown.add(ggiWidgetCreateWindow("1", nullptr), {0, 0, 200, 150});
  ggi_widget* const second = shown.add(ggiWidgetCreateWindow("2", nullptr), {100, 50, 200, 150});
  shown.click(20, 100);
  CHECK(shown.root()->children().back() == first);
  shown.move(250, 55);
  shown.button(evPtrButtonPress);
  shown.move(270, 85);
  shown.move(290, 95);
  shown.button(evPtrButtonRelease);
  shown.move(0, 0);
  shown.redraw();
  CHECK(second->area() == widget_area{140, 90, 200, 150});
}

TEST_CASE("a line of text") {
  const test_window shown(400, 300);
  ggi_widget* const line = shown.add(ggiWidgetCreateText("old", 20, 8), {0, 0, 200, 25});
  const auto text = [&] { return std::string(ggiWidgetGetText(line)); };
  std::string entered;
  line->callback = [&](ggi_widget&, widget_cbtype reason, const widget_event*) {
    if (reason == WIDGET_ACTIVATE) entered += text() + ";";
  };
  ggiWidgetFocus(line);
  shown.type("er");
  CHECK(text() == "older");
  shown.key(GII_ENTER);
  shown.click(20, 10);
  shown.button(evPtrButtonPress);  // the second click selects all
  shown.button(evPtrButtonRelease);
  shown.key(3);  // copies
  shown.key(GII_BACKSPACE);
  CHECK(text().empty());
  shown.key(22);  // pastes
  shown.key(22);
  CHECK(text() == "olderold");  // as much as fits
  shown.key(GII_UP);
  CHECK(text() == "older");
  shown.key(GII_ENTER);
  CHECK(entered == "older;older;");
}

TEST_CASE("a text that wraps gets the height for its width") {
  const test_window shown(200, 300);
  ggi_widget* const text = ggiWidgetCreateMessage("one two three four five six seven", 100);
  ggi_widget* const below = ggiWidgetMakeTextbutton("below");
  text->stretch = STRETCH_WEST | STRETCH_EAST;
  shown.add(ggiWidgetCreateContainerStack(0, {text, below}), {0, 0, 90, 300});
  const font* const letters = widget_font();
  if (letters) CHECK(below->area().y >= 3 * letters->glyphs.yspacing);
  CHECK(!shown.redraw());
}

TEST_CASE("progress is painted while a command runs") {
  struct progress_bar : dose_bar {
    bool shows_progress() const override { return true; }
  };
  const command_guard lock(command_lock());
  const test_window shown;
  auto* const bar = shown.add(new progress_bar, {10, 10, 50, 10});
  auto* const other = shown.add(new dose_bar, {10, 40, 50, 10});
  const int before = bar->painted, others = other->painted;
  waitbarInit("Filter", 100);
  waitbarUpdate(0, 1, 0);
  CHECK(bar->painted == before);
  while (bar->painted == before) waitbarUpdate(0, 1, 0);
  while (bar->painted == before + 1) abort_wanted();  // within a long step
  waitbarExit();
  CHECK(bar->painted == before + 3);  // and once more when it is over
  CHECK(other->painted == others);
}

TEST_CASE("scripts read and set the value of a widget") {
  if (!rootscope) rootscope = var_scope_create();
  const test_window shown;
  auto* const bar = shown.add(new dose_bar, {0, 0, 100, 10});
  varentry* const variable = ggiWidgetPublish(bar, "dose");
  const var_scope* const all = var_var_find_inscope(rootscope, "widget")->as_scope();
  var_set_int(var_var_find_inscope(variable->as_scope(), "value"), 40);
  CHECK(bar->level == 40);
  CHECK(shown.redraw());
  ggiWidgetDestroy(bar);
  CHECK(var_var_find_inscope(all, "dose") == nullptr);
}
