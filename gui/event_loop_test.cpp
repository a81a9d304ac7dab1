#include "gui/event_loop.h"
#include "core/main_thread.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "core/global_state.h"
#include "core/lock.h"
#include "core/waitbar.h"
#include "gui/input_events.h"
#include "language/bindings.h"
#include "view/render_testing.h"

namespace {

std::string drawn;  // a letter a frame: what quality it had

void note_quality(view*, renderer*, int quality) {
  drawn += quality == RENDER_PREVIEW ? 'p' : quality == RENDER_BEST ? 'b' : 'n';
}

// The loop with one view of one layer.
class running_loop {
 public:
  running_loop() : shown_(2, 2) {
    drawn.clear();
    REQUIRE(accept_input_init(nullptr) == 0);
    type_.renderframe = note_quality;
    shown_.add_layer().type = &type_;
    viewroot = curview = &shown_;
    shown_.autonavigate = 0;
  }
  ~running_loop() {
    viewroot = curview = nullptr;
    accept_input_exit();
  }
  running_loop(const running_loop&) = delete;
  running_loop& operator=(const running_loop&) = delete;

  view& shown() { return shown_; }

 private:
  const command_guard lock_{command_lock()};
  renderer_type type_;
  test_view shown_;
};

}  // namespace

TEST_CASE("a full picture follows the previews when nothing changes any more") {
  running_loop loop;
  loop.shown().fastrender_x = loop.shown().fastrender_y = 2;
  for (int i = 0; i < 3; ++i) {
    loop.shown().changed |= VIEW_RERENDER;
    CHECK(acceptInputAndRedraw() == 0);
  }
  CHECK(drawn == "ppp");
  while (drawn.size() < 4) acceptInputAndRedraw();  // which sleeps for half a second
  CHECK(drawn == "pppn");
  CHECK(accept_input(0) == 0);
  CHECK(global_state.pending_work == 0);
}

TEST_CASE("a change on another thread ends the wait") {
  running_loop loop;
  std::thread client([&] {
    const command_guard lock(command_lock());  // which the loop gives up only while it waits
    loop.shown().changed |= VIEW_RERENDER;
    wake_event_loop();
  });
  acceptInputAndRedraw();
  client.join();
  CHECK(drawn == "n");
}

TEST_CASE("progress beside the commands is drawn while nothing else happens") {
  running_loop loop;
  static int bars;
  const auto draws = std::exchange(main_thread.draw_progress, [] { ++bars; });
  std::thread task([] { waitbarSetExtended("task", 1, 0, 0, 10); });
  while (bars == 0) accept_input(1);
  task.join();
  CHECK(accept_input(0) == 0);
  CHECK(bars == 1);
  waitbarExitTagged("task");
  CHECK(bars == 2);
  main_thread.draw_progress = draws;
}

TEST_CASE("frames let the next command of a client go first, but not for ever") {
  running_loop loop;
  int most = 0;
  for (int frames = 0; frames < 100 && most < 2;
       ++frames) {  // this thread may sleep longer than the frame waits
    int commands = 0;
    do {
      loop.shown().changed |= VIEW_RERENDER;
      const bool wakes = commands_left_work();
      CHECK((wakes || commands > 0));
      ++commands;
    } while (accept_input(0) == 0);
    acceptInputAndRedraw();
    most = std::max(most, commands);
  }
  CHECK(most > 1);

  // A wish that went before its frame came, such as with its view, does not keep the loop asleep later.
  loop.shown().changed |= VIEW_RERENDER;
  commands_left_work();
  loop.shown().changed = 0;
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  CHECK(accept_input(0) == 0);
  loop.shown().changed |= VIEW_RERENDER;
  CHECK(commands_left_work());

  // Not even when the next one comes at once: then this would sleep for a day.
  loop.shown().changed = 0;
  drawn.clear();
  std::thread client([&] {
    const command_guard lock(command_lock());
    loop.shown().changed |= VIEW_RERENDER;
    if (commands_left_work()) wake_event_loop();
  });
  while (drawn.empty()) acceptInputAndRedraw();
  client.join();
}

TEST_CASE("one frame for each event where the view wants it") {
  running_loop loop;
  const queued_event event = {gii_new_event(evKeyPress, 0), nullptr};
  for (const uint32_t flags : {0u, uint32_t{DRAW_EACH_EVENT}}) {
    loop.shown().drawwhenflags = flags;
    for (int i = 0; i < 3; ++i) accept_input_enqueue_event(&event);
    accept_input(0);
    CHECK(global_state.events_queued == (flags ? 2 : 0));
  }
}

TEST_CASE("an event whose handler makes it again leaves time for everything else") {
  running_loop loop;
  static const queued_event event = {gii_new_event(evKeyPress, 0), nullptr};
  inputentry rows[] = {{.name = "again",
                        .handler = [](inputentry*, const gii_event*, const std::shared_ptr<auth_session>&) {
                          return accept_input_enqueue_event(&event) == 0 ? 1 : 0;
                        }},
                       {}};
  inputs_register(&global_state.input, "again", rows, nullptr, RESOURCE_ACTIVE, 500);
  accept_input_enqueue_event(&event);
  for (int i = 0; i < 2; ++i) {
    CHECK(accept_input(0) > 0);
    CHECK(global_state.events_queued == 1);
  }
  inputs_unregister(&global_state.input, "again");
  accept_input(0);
}

TEST_CASE("commands run in the order in which they were scheduled") {
  running_loop loop;
  static std::vector<std::string> answers;
  answers.clear();
  const schedule_callback note = [](void* cookie, const char* output, int length) {
    answers.push_back(static_cast<const char*>(cookie) + std::string(output, length));
  };
  char first[] = "1 ", second[] = "2 ";
  accept_input_schedule_command("NOBODY", "x", 0, 0, note, first, nullptr, nullptr);
  accept_input_schedule_command("NEITHER", nullptr, 0, 0, note, second, nullptr, nullptr);
  accept_input(1);
  REQUIRE(answers.size() == 2);
  CHECK(answers[0] == "1 400 Command not found: NOBODY\n505 Command not found:NOBODY\n");
  CHECK(answers[1].substr(0, 2) == "2 ");
}

TEST_CASE("a scheduled command that takes input runs those behind it") {
  running_loop loop;
  static int answers;
  answers = 0;
  const schedule_callback take_input = [](void*, const char*, int) {
    ++answers;
    accept_input(0);
  };
  for (int i = 0; i < 3; ++i)
    accept_input_schedule_command("NOBODY", "x", 0, 0, take_input, nullptr, nullptr, nullptr);
  accept_input(0);
  CHECK(answers == 3);
  CHECK(accept_input_scheduled() == 0);
}
