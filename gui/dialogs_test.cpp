#include "gui/dialogs.h"

#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "core/asker.h"
#include "core/global_state.h"
#include "core/lock.h"
#include "core/main_thread.h"
#include "core/timer.h"
#include "gui/widgets/widget_testing.h"
#include "language/command.h"

namespace {

// Presses Enter in all dialogs but one.
int answer_dialogs(timer_entry*, double) {
  for (const window* each = windowroot; each; each = each->next) {
    if (!each->root || each->root->children().empty() || !strcmp(each->name, "hung up")) continue;
    ggiWidgetFocus(each->root->children().back());
    gii_event event = gii_new_event(evKeyPress, 0);
    event.key.symbol = GII_ENTER;
    each->root->process(event, nullptr);
  }
  return 0;
}

struct test_folder {
  std::filesystem::path path =
      std::filesystem::temp_directory_path() / ("dialogs" + std::to_string(getpid()));
  test_folder() {
    std::filesystem::create_directories(path / "inner");
    std::ofstream(path / "inner" / "ä.txt") << "x";
  }
  ~test_folder() { std::filesystem::remove_all(path); }
};

}  // namespace

TEST_CASE("dialog options") {
  CHECK(parse_dialog_options("dT5x7").seconds == 5);
  CHECK(parse_dialog_options("dT5").detached);
  CHECK(!parse_dialog_options("xD").detached);
  CHECK(parse_dialog_options("t0x10i").seconds == 16);
  CHECK(parse_dialog_options(nullptr).seconds == 0);
}

TEST_CASE("dialogs on the main thread") {
  const command_guard lock(command_lock());
  const test_window shown(600, 500);
  window* const parent = window_get_current();
  dialog_place places[2];
  places[0].parent = parent;
  for (const dialog_place& where : places) {
    press_later({GII_ENTER});
    widget_message(where, severity::warning, "Look out", nullptr, nullptr);
    press_later({GII_ENTER});
    CHECK(widget_check_confirm(where, "Well?", nullptr, nullptr));
    press_later({GII_TAB, GII_ENTER});
    CHECK(!widget_check_confirm(where, "Well?", nullptr, nullptr));
    press_later({'x', GII_BACKSPACE, 'y', GII_ENTER});
    CHECK(widget_get_string(where, "Name", nullptr, nullptr, "a") == "ay");
    press_later({gii_escape});
    CHECK(!widget_get_string(where, "Name", nullptr, nullptr, "a"));
    widget_message(where, severity::info, "Gone soon", nullptr, "T1");

    // Into the folder, then the file with that letter; its third button.
    const test_folder folder;
    const std::string file = folder.path / "inner" / "ä.txt";
    press_later({GII_DOWN, GII_ENTER, 0xe4, GII_ENTER});
    CHECK(widget_open_file(where, folder.path.c_str(), "", nullptr, "Load", nullptr, nullptr) == file);
    press_later({'\t', '\t', '\t', '\t', GII_ENTER});
    CHECK(widget_open_file(where, (folder.path / "inner").c_str(), "ä.txt", nullptr, "Load/Skip/Append",
                           nullptr, nullptr) == "//**3**//" + file);
    // A folder that does not exist leads to the present one.
    press_later({'x', GII_BACKSPACE, '\t', 'x', GII_ENTER});
    CHECK(widget_open_file(where, "/no/such", "", nullptr, "Save", nullptr, nullptr) ==
          std::filesystem::current_path() / "x");
    CHECK(window_get_current() == parent);
    CHECK(parent->root->children().empty());
  }
  press_later({GII_DOWN, GII_DOWN, GII_ENTER});
  CHECK(widget_dropdown(places[0], nullptr, {"one", "two", "three"}) == 2);
  press_later({gii_escape});
  CHECK(widget_dropdown(places[0], nullptr, {"one", "two", "three"}) == -1);
  CHECK(widget_dropdown(places[1], nullptr, {"one"}) == -1);
  press_later({'z', GII_ENTER});
  CHECK(widget_get_string_quick(places[0], nullptr, nullptr) == "z");
}

TEST_CASE("keys are for the dialog, though a script makes another window the current one") {
  const command_guard lock(command_lock());
  const test_window shown(600, 500);
  static window* other;
  other = window_get_current();
  const auto answer = [](timer_entry*, double) {
    window_set_current(other);
    press(GII_ENTER);
    return 0;
  };
  MRTimerAdd(0.001, TIMER_ONCE, answer, nullptr);
  CHECK(widget_check_confirm({}, "Well?", nullptr, "T5"));
}

TEST_CASE("what was typed and clicked before a dialog opened is not for it") {
  const command_guard lock(command_lock());
  const test_window shown(600, 500);
  dialog_place places[2];
  places[0].parent = window_get_current();
  for (const dialog_place& where : places) {
    press(GII_ENTER);
    press_later({'b', GII_ENTER});
    CHECK(widget_get_string(where, "Name", nullptr, nullptr, "a") == "ab");
  }
  for (const gii_event_type type : {evPtrButtonPress, evPtrButtonRelease}) {
    queued_event click = {gii_new_event(type, 0), nullptr};
    click.event.button.button = 1;
    accept_input_enqueue_event(&click);
  }
  press_later({GII_DOWN, GII_ENTER});
  CHECK(widget_dropdown(places[0], nullptr, {"one", "two"}) == 1);

  // Nor is a key that is still held.
  const auto hold_and_choose_no = [](timer_entry*, double) {
    press(GII_ENTER, evKeyRepeat);
    press(GII_TAB);
    press(GII_ENTER);
    return 0;
  };
  MRTimerAdd(0, TIMER_ONCE, hold_and_choose_no, nullptr);
  CHECK(!widget_check_confirm({}, "Well?", nullptr, nullptr));
}

TEST_CASE("what ends a dialog besides an answer") {
  const command_guard lock(command_lock());
  const test_window shown(600, 500);
  queued_event closes = {gii_new_event(evLibrary, 0), nullptr};
  closes.event.library.code = GII_CLOSE_REQUEST;
  accept_input_enqueue_event(&closes);
  CHECK(!widget_check_confirm({}, "Well?", nullptr, nullptr));

  // A window that a script closes takes its dialogs along.
  static window* doomed;
  doomed = window_allocate("doomed");
  window_create_visual(doomed);
  MRTimerAdd(
      0.001, TIMER_ONCE, [](timer_entry*, double) { return window_destroy(doomed); }, nullptr);
  dialog_place where;
  where.parent = doomed;
  CHECK(!widget_check_confirm(where, "Well?", nullptr, nullptr));

  // Nobody waits for a detached one.
  widget_message({}, severity::info, "Hello", "Detached", "D");
  window* const detached = window_find_by_name("Detached");
  REQUIRE(detached);
  CHECK(!(detached->flags & WINDOW_MODAL));
  window_resize(detached, 500, 400);  // as the user may
  detached->root->layout();
  CHECK(detached->root->children().back()->area() == widget_area{0, 0, 500, 400});
  ggiWidgetFocus(detached->root);
  press(GII_ENTER);
  while (window_find_by_name("Detached")) acceptInputAndRedraw();

  MRTimerAdd(
      0.001, TIMER_ONCE, [](timer_entry*, double) { return global_state.quit = 0; }, nullptr);
  CHECK(!widget_check_confirm({}, "Well?", nullptr, nullptr));
  global_state.quit = -1;
}

TEST_CASE("dialogs of clients and of the main thread at once") {
  const command_guard lock(command_lock());
  const test_window shown(600, 500);
  constexpr int count = 4;
  std::atomic<int> left = count, confirmed = 0;
  int ends[2];
  REQUIRE(socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
  std::vector<std::thread> clients;
  clients.reserve(count);
  for (int i = 0; i < count; ++i) {
    clients.emplace_back([&, i] {
      std::optional<asker> client;
      if (i == 0) client.emplace(ends[0]);
      const command_guard mine(command_lock());
      dialog_place where;
      where.parent = i % 2 ? window_find_by_name("test") : nullptr;
      confirmed +=
          widget_check_confirm(where, i ? "Well?" : "Nobody answers this", i ? "ask" : "hung up", nullptr);
      --left;
      wake_event_loop();
    });
  }
  close(ends[1]);  // that client hangs up
  const int user = MRTimerAdd(0.002, TIMER_FROM_NOW, answer_dialogs, nullptr);
  CHECK(widget_check_confirm({}, "And here?", nullptr, nullptr));
  while (left > 0) acceptInputAndRedraw();
  MRTimerDel(user);
  {
    const command_lock_break others_run;
    for (std::thread& each : clients) each.join();
  }
  CHECK(confirmed == count - 1);
  close(ends[0]);
}
