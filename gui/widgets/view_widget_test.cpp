#include <string>
#include <vector>

#include "core/lock.h"
#include "core/waitbar.h"
#include "gui/widgets/control.h"
#include "gui/widgets/meters.h"
#include "gui/widgets/stock.h"
#include "gui/widgets/view_widgets.h"
#include "gui/widgets/widget_testing.h"
#include "language/bindings.h"
#include "view/render_testing.h"

namespace {

std::vector<std::string> heard;

int note_event(cmdentry*, cmd_context*, char* text) {
  heard.emplace_back(text);
  return 0;
}

int note_mouse(mouseentry* row, const mouse_event* event, cmd_context*) {
  heard.push_back(std::string(row->name) + " " + std::to_string(event->view.x) + "," +
                  std::to_string(event->view.y) + " " + std::to_string(event->kind));
  return 1;
}

int note_key(keyentry* row, const gii_key_event*, input_point where, const std::shared_ptr<auth_session>&) {
  heard.push_back(std::string(row->name) + " " + std::to_string(where.x));
  return 1;
}

// A view of 300 x 200 pixels in a window of 400 x 300.
struct shown_view {
  shown_view() : where(300, 200) {
    heard.clear();
    viewroot = curview = &where;
    extrafield_add(&where.fields, crcf_alloc(1, 1));
    buffer = picture<rpix>(where.fields, right_eye.pixels);
    REQUIRE(buffer.has_size(300, 200));
    std::fill_n(buffer.data, buffer.size(), rpix{0x1000, 0x2000, 0x3000, 0xffff, 0});
    widget = window.add(ggiWidgetCreateViewWidget(&where), {10, 20, 300, 200});
    frame();
  }
  ~shown_view() {
    ggiWidgetDestroy(widget);
    viewroot = curview = nullptr;
  }
  bool frame() const {
    const bool painted = window.redraw();
    widgets_run_callbacks();
    return painted;
  }
  void change(int x, int y) {
    buffer(x, y).r = 0xff00;
    std::ranges::fill(where.tiles, ~0u);
  }

  test_window window{400, 300};
  test_view where;
  picture<rpix> buffer;
  ggi_widget* widget;
};

}  // namespace

TEST_CASE("a view widget paints the blocks that changed") {
  shown_view shown;
  CHECK(shown.window.pixel(10, 20) == 0x102030);
  shown.frame();
  CHECK(!shown.frame());
  std::ranges::fill(shown.where.tiles, ~0u);
  CHECK(!shown.frame());  // the same picture again
  ggi_widget* const dialog = shown.window.add(ggiWidgetCreateFrame(nullptr, 0), {20, 30, 40, 40});
  const ggi_pixel above = shown.window.pixel(40, 50);
  shown.change(30, 30);
  shown.change(299, 199);
  CHECK(shown.frame());
  CHECK(shown.window.pixel(309, 219) == 0xff2030);
  CHECK(shown.window.pixel(40, 50) == above);
  ggiWidgetDestroy(dialog);
  shown.frame();
  CHECK(shown.window.pixel(40, 50) == 0xff2030);
}

TEST_CASE("overlays draw into the merged picture") {
  struct overlay : ggi_widget {
    overlay() : ggi_widget("Overlay") {}
    bool control(std::string_view message, void* record) override {
      if (message != "X-OverlayRedraw") return false;
      const view& where = *static_cast<control_overlay*>(record)->view;
      picture<rpix>(where.fields, right_eye.pixels)(5, 5) = {0xff00, 0xff00, 0xff00, 0xffff, 0};
      return true;
    }
  };
  shown_view shown;
  ggiWidgetLinkChild(shown.widget, -1, new overlay);
  shown.where.changed |= VIEW_MERGE;
  view_render_all();
  view_copy_redraw_to_widgets();
  CHECK(shown.frame());
  CHECK(shown.window.pixel(15, 25) == 0xffffff);
}

TEST_CASE("stereo pictures") {
  shown_view shown;
  shown.buffer(2, 1).r = 0xff00;
  const picture<rpix> left = shown.where.pixels(left_eye.pixels);
  std::fill_n(left.data, left.size(), rpix{0x4000, 0, 0, 0xffff, 0});
  shown.where.stereo_mode = 4;  // side by side
  std::ranges::fill(shown.where.tiles, ~0u);
  shown.frame();
  CHECK(shown.window.pixel(10 + 1, 20 + 1) == 0xff2030);
  CHECK(shown.window.pixel(10 + 151, 20 + 1) == 0x400000);
  shown.where.stereo_mode = 2;  // red and cyan
  std::ranges::fill(shown.where.tiles, ~0u);
  shown.frame();
  CHECK(shown.window.pixel(10, 20) == 0x402020);
}

TEST_CASE("the user works in a view") {
  shown_view shown;
  cmdentry events[] = {{.name = "resized", .handler = note_event, .offset = EVENT_RESIZE}, {}};
  command_register(&shown.where.bindings.event, "test", events, nullptr, RESOURCE_ACTIVE, 0);
  mouseentry mouse[] = {{.name = "press", .kinds = MOUSE_PRESS, .buttons = MOUSE_LEFT, .handler = note_mouse},
                        {}};
  mouse_register(&shown.where.bindings.mouse, "test", mouse, nullptr, RESOURCE_ACTIVE, 0);
  keyentry keys[] = {{.name = "grow", .key = 'g', .handler = note_key}, {}};
  keys_register(&shown.where.bindings.key, "test", keys, nullptr, RESOURCE_ACTIVE, 0);

  shown.window.key('g');  // the pointer is elsewhere
  shown.window.move(15, 30);
  shown.window.key('g');
  shown.window.click(20, 30);
  shown.window.button(evPtrButtonPress);  // the second of a double click
  shown.window.button(evPtrButtonRelease);
  shown.window.click(5, 5);  // outside
  shown.widget->wish.width = 310;
  shown.widget->ask_layout();
  shown.frame();
  shown.frame();
  CHECK(heard == std::vector<std::string>{"grow 5", "press 10,10 2", "press 10,10 10", "VIEW  310 200"});

  command_unregister_all(&shown.where.bindings.event);
  mouse_unregister_all(&shown.where.bindings.mouse);
  keys_unregister_all(&shown.where.bindings.key);
}

TEST_CASE("a wait bar over a view is seen while there is progress") {
  const command_guard lock(command_lock());
  shown_view shown;
  ggi_widget* const bar = ggiWidgetCreateWaitbarWidget("mine", 100, 10);
  CHECK(ggiWidgetLinkChild(shown.widget, -1, bar) == 0);
  shown.frame();
  const int x = bar->area().x + 1, y = bar->area().y + 1;
  CHECK(shown.window.pixel(x, y) == 0x102030);
  waitbarSetExtended("mine", 500, 0, 0, 1000);
  waitbarTextUpdate("mine", "Copying");
  CHECK(shown.window.pixel(x, y) != 0x102030);
  waitbarExitTagged("mine");
  CHECK(shown.window.pixel(x, y) == 0x102030);
}
