#include "platform/ggi.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <linux/input.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>
#include <thread>
#include <vector>

#include "platform/ggiwmh.h"
#include "platform/gii.h"

namespace {

// A picture of 5 x 4 pixels and its input, for the life of a test.
class small_visual {
 public:
  small_visual() : stem_(ggNewStem()), visual_(ggiOpen(stem_, "memory")) {
    REQUIRE(ggiSetMode(visual_, 5, 4) == 0);
    ggiSetGCForeground(visual_, '#');
  }
  ~small_visual() {
    ggiClose(visual_);
    ggDelStem(stem_);
  }
  small_visual(const small_visual&) = delete;
  small_visual& operator=(const small_visual&) = delete;
  operator ggi_visual*() const { return visual_; }
  gg_stem* stem() const { return stem_; }

  std::string text() const {
    std::string text;
    for (int y = 0; y < 4; ++y) {
      for (int x = 0; x < 5; ++x) {
        const ggi_pixel pixel = ggiGetPixel(visual_, x, y);
        text += pixel ? static_cast<char>(pixel) : '.';
      }
      if (y < 3) text += '/';
    }
    return text;
  }

 private:
  gg_stem* stem_;
  ggi_visual* visual_;
};

}  // namespace

TEST_CASE("drawing is cut to the clip rectangle and the picture") {
  constexpr int far = INT32_MAX, near = INT32_MIN;
  const std::vector<ggi_pixel> letters = {'a', 'b', 'c', 'd', 'e', 'f'};
  const struct {
    std::string name;
    void (*draw)(ggi_visual*, const ggi_pixel*);
    std::string expected, clipped;  // with the clip rectangle 1, 1 to 4, 3
  } cases[] = {
      {"pixels",
       [](ggi_visual* v, const ggi_pixel*) {
         ggiDrawPixel(v, 1, 2);
         ggiPutPixel(v, 4, 3, 'x');
         ggiPutPixel(v, -1, 0, 'x');
         ggiPutPixel(v, 5, 0, 'x');
         ggiPutPixel(v, far, near, 'x');
       },
       "...../...../.#.../....x", "...../...../.#.../....."},
      {"box", [](ggi_visual* v, const ggi_pixel*) { ggiDrawBox(v, -1, 2, 4, far); },
       "...../...../###../###..", "...../...../.##../....."},
      {"box that starts far away",
       [](ggi_visual* v, const ggi_pixel*) { ggiDrawBox(v, near, near, far, far); },
       "...../...../...../.....", "...../...../...../....."},
      {"no box", [](ggi_visual* v, const ggi_pixel*) { ggiDrawBox(v, 2, 2, -1, 1); },
       "...../...../...../.....", "...../...../...../....."},
      {"screen", [](ggi_visual* v, const ggi_pixel*) { ggiFillscreen(v); }, "#####/#####/#####/#####",
       "...../.###./.###./....."},
      {"pixels of a box", [](ggi_visual* v, const ggi_pixel* p) { ggiPutBox(v, 3, 0, 3, 2, p); },
       "...ab/...de/...../.....", "...../...d./...../....."},
      {"pixels of a box from outside",
       [](ggi_visual* v, const ggi_pixel* p) { ggiPutBox(v, -1, -1, 3, 2, p); }, "ef.../...../...../.....",
       "...../...../...../....."},
      {"pixels of a line", [](ggi_visual* v, const ggi_pixel* p) { ggiPutHLine(v, -2, 1, 6, p); },
       "...../cdef./...../.....", "...../.def./...../....."},
      {"line", [](ggi_visual* v, const ggi_pixel*) { ggiDrawLine(v, 0, 0, 4, 2); }, "#..../.##../...##/.....",
       "...../.##../...#./....."},
      {"line backwards", [](ggi_visual* v, const ggi_pixel*) { ggiDrawLine(v, 1, 3, 1, 0); },
       ".#.../.#.../.#.../.#...", "...../.#.../.#.../....."},
      {"line to far away", [](ggi_visual* v, const ggi_pixel*) { ggiDrawLine(v, 2, 1, far, 1); },
       "...../..###/...../.....", "...../..##./...../....."},
      {"line past everything", [](ggi_visual* v, const ggi_pixel*) { ggiDrawLine(v, near, near, far, far); },
       "#..../.#.../..#../...#.", "...../.#.../..#../....."},
      {"point", [](ggi_visual* v, const ggi_pixel*) { ggiDrawLine(v, 2, 2, 2, 2); },
       "...../...../..#../.....", "...../...../..#../....."},
  };
  for (const auto& c : cases) {
    CAPTURE(c.name);
    const small_visual open, clipped;
    c.draw(open, letters.data());
    CHECK(open.text() == c.expected);
    ggiSetGCClipping(clipped, 1, 1, 4, 3);
    c.draw(clipped, letters.data());
    CHECK(clipped.text() == c.clipped);
  }
}

TEST_CASE("a box is read as it was drawn, black outside the picture") {
  const small_visual visual;
  ggiFillscreen(visual);
  std::vector<ggi_pixel> pixels(6, 'x');
  ggiGetBox(visual, 4, -1, 2, 3, pixels.data());
  CHECK(pixels == std::vector<ggi_pixel>{0, 0, '#', 0, '#', 0});
  ggiGetBox(visual, INT32_MAX, 0, 2, 3, pixels.data());
  CHECK(pixels == std::vector<ggi_pixel>(6, 0));
}

TEST_CASE("a new mode keeps the common part") {
  const small_visual visual;
  ggiFillscreen(visual);
  for (const int size : {-1, ggi_largest_size + 1}) CHECK(ggiSetMode(visual, size, 4) != 0);
  CHECK(ggiSetMode(visual, 2, 6) == 0);
  CHECK(ggiSetMode(visual, 5, 4) == 0);
  CHECK(visual.text() == "##.../##.../##.../##...");
}

TEST_CASE("colours and pixels") {
  CHECK(ggiMapColor({0x12ff, 0x3400, 0x56aa, 0}) == 0x123456);
  CHECK(ggiUnmapPixel(0x123456) == ggi_color{0x1212, 0x3434, 0x5656, 0xffff});
}

TEST_CASE("events wait in the stem of their source") {
  const small_visual visual;
  gg_stem* const stem = visual.stem();
  gii_source* const dial = giiOpen(stem, "test:2");
  CHECK(giiOpen(stem, "test:x") == nullptr);
  CHECK(giiOpen(stem, "joystick") == nullptr);
  REQUIRE(dial);
  CHECK(giiQueryValInfo(dial, 1)->number == 1);
  CHECK(giiQueryValInfo(dial, 2) == nullptr);
  CHECK(giiGetOrigin(dial) != giiGetOrigin(ggiGetInput(visual)));

  const timeval now = {};
  gii_event event = gii_new_event(evKeyPress, 0), received;
  CHECK(giiEventPoll(stem, ~0u, &now) == 0);
  giiSend(ggiGetInput(visual), &event);
  event = gii_new_event(evValAbsolute, 0);
  giiSend(dial, &event);
  CHECK(giiEventPoll(stem, gii_mask(evKeyPress), nullptr) == gii_mask(evKeyPress));
  CHECK(giiEventRead(stem, &received, gii_mask(evValAbsolute)) == sizeof(gii_valuator_event));
  CHECK(received.any.origin == giiGetOrigin(dial));
  CHECK(giiEventRead(stem, &received, gii_mask(evValAbsolute)) == 0);
  CHECK(giiEventRead(stem, &received, ~0u) == sizeof(gii_key_event));

  // Too many moves are dropped, but never a button.
  event = gii_new_event(evPtrAbsolute, 0);
  for (int i = 0; i < 10001; ++i) giiSend(dial, &event);
  event = gii_new_event(evPtrButtonRelease, 0);
  giiSend(dial, &event);
  int count = 0;
  while (giiEventRead(stem, &received, ~0u)) ++count;
  CHECK(count == 10001);
  CHECK(received.any.type == evPtrButtonRelease);
  giiClose(dial);
}

TEST_CASE("devices of the kernel") {
  const small_visual visual;
  gg_stem* const stem = visual.stem();
  const std::string path = "/tmp/device" + std::to_string(getpid());
  REQUIRE(mkfifo(path.c_str(), 0600) == 0);
  CHECK(giiOpen(stem, "/etc/passwd") == nullptr);
  gii_source* const device = giiOpen(stem, path.c_str());
  REQUIRE(device);
  const int other_end = open(path.c_str(), O_WRONLY | O_CLOEXEC);
  unlink(path.c_str());

  const input_event events[] = {{{}, EV_ABS, 2, -7}, {{}, EV_SYN, 0, 0}, {{}, EV_KEY, BTN_TRIGGER, 1}};
  CHECK(write(other_end, events, sizeof events) == sizeof events);
  const timeval minute = {60, 0};
  REQUIRE(giiEventPoll(stem, gii_mask(evKeyPress), &minute) != 0);
  gii_event received;
  REQUIRE(giiEventRead(stem, &received, ~0u) == sizeof(gii_valuator_event));
  CHECK(received.any.origin == giiGetOrigin(device));
  CHECK(received.any.type == evValAbsolute);
  CHECK(received.valuator.first == 2);
  CHECK(received.valuator.value[0] == -7);
  REQUIRE(giiEventRead(stem, &received, ~0u) == sizeof(gii_key_event));
  CHECK(received.any.type == evKeyPress);
  CHECK(received.key.button == BTN_TRIGGER);
  CHECK(giiEventRead(stem, &received, ~0u) == 0);

  close(other_end);  // as when somebody pulls the plug
  giiClose(device);
}

TEST_CASE("a wait ends early") {
  const small_visual visual;
  const timeval day = {86400, 0};
  giiWake(visual.stem());  // before the wait
  CHECK(giiEventPoll(visual.stem(), ~0u, &day) == 0);
  std::thread other([&] { giiWake(visual.stem()); });
  CHECK(giiEventPoll(visual.stem(), ~0u, &day) == 0);
  other.join();
  std::thread user([&] {
    const gii_event event = gii_new_event(evKeyPress, 0);
    giiSend(ggiGetInput(visual), &event);
  });
  CHECK(giiEventPoll(visual.stem(), ~0u, nullptr) == gii_mask(evKeyPress));
  user.join();
}

TEST_CASE("clipboard and selection") {
  const small_visual visual;
  char buffer[4];
  CHECK(ggiWmhClipboardGet(visual, GGI_WMH_SELECTION, buffer, sizeof buffer) == -1);
  ggiWmhClipboardAdd(visual, GGI_WMH_CLIPBOARD, "12345");
  CHECK(ggiWmhClipboardGet(visual, GGI_WMH_CLIPBOARD, buffer, sizeof buffer) == 3);
  CHECK(std::string(buffer) == "123");
  CHECK(ggiWmhClipboardGet(visual, GGI_WMH_SELECTION, buffer, sizeof buffer) == -1);
}
