#include "net/remote_view.h"

#include <doctest/doctest.h>

#include <chrono>
#include <condition_variable>
#include <cstring>
#include <functional>
#include <mutex>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "core/global_state.h"
#include "core/lock.h"
#include "gui/input_events.h"
#include "gui/window.h"
#include "language/session.h"
#include "net/remote_packets.h"
#include "net/remote_tiles.h"
#include "platform/shown_picture.h"

namespace {

// What a viewer's program keeps: the picture that the packets make.
class screen {
 public:
  void take(std::string_view packet) {
    REQUIRE(packet.starts_with(remote::magic));
    REQUIRE(remote::get16(packet, 4) == packet.size());
    REQUIRE(remote::each_subpacket(packet, [this](unsigned type, std::string_view content) {
      types.insert(type);
      if (type == remote::resize) return resize(remote::get16(content, 0), remote::get16(content, 2));
      if (type >= remote::tile_rgb && type <= remote::tile_fill) draw(type, content);
    }));
  }

  std::vector<ggi_pixel> pixels;
  std::set<unsigned> types;

 private:
  void resize(unsigned width, unsigned height) {
    if (width_ != width || pixels.size() != size_t(width) * height) pixels.assign(size_t(width) * height, 0);
    width_ = width;
  }

  static ggi_pixel color(std::string_view bytes, size_t at) {
    const auto byte = [&](size_t i) { return static_cast<uint8_t>(bytes[at + i]); };
    return byte(0) << 16 | byte(1) << 8 | byte(2);
  }

  void draw(unsigned type, std::string_view tile) {
    const unsigned top = remote::get16(tile, 0), left = remote::get16(tile, 2);
    const unsigned bottom = remote::get16(tile, 4), right = remote::get16(tile, 6);
    tile.remove_prefix(8);
    const int count = type == remote::tile_palette ? tile[0] : 0;
    size_t i = 0;
    for (unsigned y = top; y < bottom; ++y) {
      for (unsigned x = left; x < right; ++x, ++i) {
        ggi_pixel& pixel = pixels.at(x + size_t(y) * width_);
        if (type == remote::tile_fill) pixel = color(tile, 0);
        if (type == remote::tile_rgb) pixel = color(tile, 3 * i);
        if (type != remote::tile_palette) continue;
        const int together = remote::pixels_per_byte(count);
        int digits = static_cast<uint8_t>(tile[1 + 3 * count + i / together]);
        for (int behind = together - 1 - static_cast<int>(i) % together; behind > 0; --behind)
          digits /= count;
        pixel = color(tile, 1 + 3 * size_t(digits % count));
      }
    }
  }

  unsigned width_ = 0;
};

// A viewer in this program. `answer` decides what becomes of a packet.
class test_line : public viewer_line {
 public:
  struct state {
    std::mutex mutex;
    std::condition_variable changed;
    screen seen;
    std::vector<unsigned> arrived;  // numbers of packets that nobody has confirmed yet
    int packets = 0;
    bool stuck = false;
  };
  test_line(state* to, int lost_of_ten) : to_(to), lost_(lost_of_ten) {}
  void send(std::string_view packet, const std::string&, size_t) override {
    const std::lock_guard guard(to_->mutex);
    if (to_->packets++ % 10 < lost_) return;
    to_->seen.take(packet);
    to_->arrived.push_back(remote::get16(packet, 6));
    to_->changed.notify_all();
  }
  bool flush() override {
    const std::lock_guard guard(to_->mutex);
    return !to_->stuck;
  }

 private:
  state* to_;
  int lost_;
};

struct test_viewer {
  test_line::state state;
  viewer_handle who;

  test_viewer(const session_ptr& session, delivery how, const char* window, int lost_of_ten = 0) {
    const command_guard guard(command_lock());
    who = remote_viewer_add(session, std::make_unique<test_line>(&state, lost_of_ten), how, "test", window);
  }
  ~test_viewer() { remote_viewer_remove(who); }

  // Confirms what comes until the picture is the wanted one.
  bool sees(const std::vector<ggi_pixel>& wanted) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    std::unique_lock guard(state.mutex);
    while (state.seen.pixels != wanted && std::chrono::steady_clock::now() < deadline) {
      confirm(guard);
      state.changed.wait_for(guard, std::chrono::milliseconds(10));
    }
    confirm(guard);
    return state.seen.pixels == wanted;
  }
  void confirm(std::unique_lock<std::mutex>& guard) {
    const std::vector<unsigned> numbers = std::exchange(state.arrived, {});
    guard.unlock();
    for (const unsigned number : numbers) remote_viewer_confirm(who, number);
    guard.lock();
  }
  int packets() {
    const std::lock_guard guard(state.mutex);
    return state.packets;
  }
};

// Windows in memory, under the command lock for the time of each call.
struct windows {
  session_ptr session = authSessionAdd("somebody", "", SESSION_VIEW | SESSION_INPUT);

  windows() {
    input_open(session);
    global_state.remote_view.retransmit = 0.02;
  }
  ~windows() {
    remote_view_exit();
    const command_guard guard(command_lock());
    window_destroy_all();
    input_close();
  }
  static window* open(const char* name, int width, int height) {
    const command_guard guard(command_lock());
    window* const made = window_allocate(name);
    REQUIRE(window_create_visual(made) == 0);
    REQUIRE(window_resize(made, width, height) == 0);
    return made;
  }
  // Bars of one, two and three colours, and a spot of many.
  static std::vector<ggi_pixel> paint(const window* where, int variant) {
    const command_guard guard(command_lock());
    std::vector<ggi_pixel> pixels;
    for (int y = 0; y < where->height; ++y) {
      for (int x = 0; x < where->width; ++x) {
        const bool many = x >= 192 && y < 32;
        pixels.push_back(many     ? ggi_pixel(x * 997 + y * 31 + variant)
                         : x / 64 ? x % (x / 64 + 1) * 50 + variant
                                  : variant);
      }
    }
    ggiPutBox(where->visual, 0, 0, where->width, where->height, pixels.data());
    ggiFlush(where->visual);
    return pixels;
  }
};

}  // namespace

TEST_CASE("viewers see their windows, whatever gets lost on the way") {
  windows all;
  window* const left = windows::open("left", 224, 32);
  window* const right = windows::open("right", 100, 70);
  auto left_picture = windows::paint(left, 1);
  auto right_picture = windows::paint(right, 2);
  test_viewer stream(all.session, delivery::reliable, "left");
  test_viewer lossy(all.session, delivery::datagrams, "left", 5);
  test_viewer other(all.session, delivery::reliable, "right");
  CHECK(stream.sees(left_picture));
  CHECK(lossy.sees(left_picture));
  CHECK(other.sees(right_picture));
  CHECK(stream.state.seen.types ==
        std::set<unsigned>{remote::resize, remote::tile_rgb, remote::tile_palette, remote::tile_fill});

  // A viewer that takes nothing holds up nobody, and gets the last picture when it goes on.
  {
    const std::lock_guard guard(stream.state.mutex);
    stream.state.stuck = true;
  }
  const int before = stream.packets(), others = other.packets();
  for (int i = 3; i < 6; ++i) {
    left_picture = windows::paint(left, i);
    CHECK(lossy.sees(left_picture));
  }
  CHECK(stream.packets() == before);
  CHECK(other.packets() == others);
  {
    const std::lock_guard guard(stream.state.mutex);
    stream.state.stuck = false;
  }
  remote_viewer_confirm(stream.who, 0);
  CHECK(stream.sees(left_picture));

  // A dialog comes first. Whose window ends goes on with the current one.
  window* const dialog = windows::open("dialog", 64, 64);
  const auto dialog_picture = windows::paint(dialog, 7);
  {
    const command_guard guard(command_lock());
    dialog->flags |= WINDOW_MODAL;
    window_all_redraw_widgets();
  }
  CHECK(other.sees(dialog_picture));
  {
    const command_guard guard(command_lock());
    window_destroy(dialog);
    window_set_current(left);
  }
  CHECK(other.sees(right_picture));
  {
    const command_guard guard(command_lock());
    window_destroy(right);
  }
  CHECK(other.sees(left_picture));

  // Keys reach the window that is seen, in the user's name; what is held is released in the end.
  std::string key;
  for (const uint32_t value : {0u, 'a' + 0u, 'A' + 0u, 30u}) {
    remote::put16(&key, value);
    remote::put16(&key, 0);
  }
  const std::string press = remote::packet(0, std::string(16, 0), remote::subpacket(remote::key_press, key));
  remote_viewer_packet(other.who, press);
  remote_viewer_packet(other.who, press + "x");  // its second subpacket is broken
  remote_viewer_remove(other.who);
  std::vector<std::pair<int, uint32_t>> events;
  for (queued_event next; input_dequeue(&next);) {
    CHECK(next.session == all.session);
    CHECK(next.event.any.origin == window_get_origin(left));
    events.emplace_back(next.event.any.type, next.event.key.symbol);
  }
  CHECK(events ==
        std::vector<std::pair<int, uint32_t>>{{evKeyPress, 'a'}, {evKeyPress, 'a'}, {evKeyRelease, 'a'}});

  // Nobody can move the pointer so far that sums overflow.
  std::string far;
  for (int i = 0; i < 4; ++i) far += std::string("\0\0\0\x80", 4);
  remote_viewer_packet(
      stream.who, remote::packet(0, std::string(16, 0), remote::subpacket(remote::pointer_absolute, far)));
  queued_event moved;
  REQUIRE(input_dequeue(&moved));
  CHECK(moved.event.pointer.x == -(1 << 20));

  // Whoever may only watch changes nothing; whoever may not even do that sees nothing.
  const session_ptr guest = authSessionAdd("guest", "", SESSION_VIEW);
  test_viewer watcher(guest, delivery::reliable, "left");
  CHECK(watcher.sees(left_picture));
  remote_viewer_packet(watcher.who, press);
  queued_event none;
  CHECK_FALSE(input_dequeue(&none));
  // The picture of a window goes with the last one who sees it.
  remote_viewer_remove(watcher.who);
  remote_viewer_remove(stream.who);
  remote_viewer_remove(lossy.who);
  const auto is_seen = [&] {
    const command_guard guard(command_lock());
    return ggi_shown_picture(left->visual).use_count() > 1;
  };
  for (int i = 0; i < 1000 && is_seen(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  CHECK_FALSE(is_seen());

  const test_viewer stranger(authSessionAdd("stranger", "", 0), delivery::reliable, "left");
  CHECK(!stranger.who);
}

TEST_CASE("without viewers a flush copies nothing") {
  gg_stem* const stem = ggNewStem();
  ggi_visual* const visual = ggiOpen(stem, "memory");
  std::weak_ptr<shown_picture> shown = ggi_shown_picture(visual);
  CHECK(shown.expired());
  const std::shared_ptr<shown_picture> held = ggi_shown_picture(visual);
  CHECK(held->width == 640);
  ggiPutPixel(visual, 3, 70, 5);
  CHECK(held->pixels[3 + 70 * 640] == 0);
  ggiFlushRegion(visual, 0, 64, 10, 10);
  CHECK(held->pixels[3 + 70 * 640] == 5);
  CHECK(held->changed[1] == held->changed[0] + 1);
  ggiClose(visual);
  ggDelStem(stem);
}

TEST_CASE("tiles take the form that suits them") {
  const struct {
    int colors, size, quality;
    unsigned type;
    size_t bytes;  // 0: it depends
  } cases[] = {
      {1, 64, 80, remote::tile_fill, 15},
      {2, 64, 80, remote::tile_palette, 13 + 6 + 512},
      {3, 64, 80, remote::tile_palette, 13 + 9 + 820},
      {4, 64, 80, remote::tile_palette, 13 + 12 + 1024},
      {5, 32, 80, remote::tile_rgb, 12 + 3 * 1024},
      {5, 64, 100, remote::tile_rgb, 12 + 3 * 4096},
      {200, 64, 80, remote::tile_jpeg, 0},
  };
  for (const auto& c : cases) {
    CAPTURE(c.colors);
    std::vector<ggi_pixel> pixels(size_t(c.size) * c.size);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = ggi_pixel(i * c.colors / pixels.size()) * 0x010101;
    const tile_place place = {0, 0, c.size, c.size};
    const std::string tile = encode_tiles(pixels.data(), c.size, {&place, 1}, {c.quality, 0, false})[0];
    CHECK(remote::get16(tile, 0) == tile.size());
    CHECK(remote::get16(tile, 2) == c.type);
    if (c.bytes) CHECK(tile.size() == c.bytes);
  }
}
