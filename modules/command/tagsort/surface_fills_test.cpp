#include <doctest/doctest.h>

#include <chrono>
#include <cmath>
#include <thread>

#include "gui/event_loop.h"
#include "gui/input_events.h"
#include "gui/window.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

double gaussian(double at, double width) { return std::exp(-0.5 * at * at / (width * width)); }

// Calls body(voxel, weight) for those around one.
template <class Body>
void each_around(const plain_block& block, size_t i, double sigma, const Body& body) {
  const int reach = std::max(static_cast<int>(2 * sigma + 0.00001), 1);
  const auto [x, y, z] = block.position(i);
  for (int dz = -reach; dz <= reach; ++dz) {
    for (int dy = -reach; dy <= reach; ++dy) {
      for (int dx = -reach; dx <= reach; ++dx) {
        if (!block.contains(x + dx, y + dy, z + dz)) continue;
        body(block.index(x + dx, y + dy, z + dz), gaussian(std::hypot(dx, dy, double(dz)), sigma));
      }
    }
  }
}

double agreement(const plain_block& block, size_t i, double sigma, double width, int level) {
  double sum = 0, weights = 0;
  each_around(block, i, sigma, [&](size_t at, double weight) {
    sum += weight * gaussian(block.grey[at] - level, width);
    weights += weight;
  });
  return sum / weights;
}

int level_of(const plain_block& block, size_t i, double sigma, int kind) {
  double sum = 0, weights = 0;
  each_around(block, i, sigma, [&](size_t at, double weight) {
    const double each = kind == -1 ? weight : 1 / weight;
    sum += each * block.grey[at];
    weights += each;
  });
  return static_cast<int>(sum / weights);
}

struct parameters {
  int level;
  double sigma, width, threshold;
  std::string text() const {
    return " 0 0 1 20 " + std::to_string(level) + " " + std::to_string(sigma) + " " + std::to_string(width) +
           " " + std::to_string(threshold);
  }
};

// With `layered` the first layers tolerate more.
std::string fill(plain_block& block, const parameters& how, bool layered) {
  const size_t start = block.index(0, 0, 1);
  const int old = block.classes[start];
  if (old == 5) return "301 O.K.";  // protected
  const int level = how.level < 0 ? level_of(block, start, how.sigma, how.level) : how.level;
  block.classes[start] = 20;
  std::vector<size_t> layer = {start};
  double width = (layered ? 3 : 1) * how.width;
  while (!layer.empty()) {
    width = 0.9 * width + 0.1 * how.width;
    std::vector<size_t> next;
    for (const size_t from : layer) {
      const auto [x, y, z] = block.position(from);
      for (int n = 0; n < 27; ++n) {
        const int at[] = {x + n % 3 - 1, y + n / 3 % 3 - 1, z + n / 9 - 1};
        if (!block.contains(at[0], at[1], at[2])) continue;
        const size_t i = block.index(at[0], at[1], at[2]);
        if (block.classes[i] != old) continue;
        const double value = agreement(block, i, how.sigma, width, level);
        if (how.threshold > 0 && value < how.threshold) continue;
        if (how.threshold < 0 && value > -how.threshold) continue;
        block.classes[i] = 20;
        next.push_back(i);
      }
    }
    layer = next;
  }
  return "301 O.K.";
}

}  // namespace

TEST_CASE("surfaces are filled where grey values agree") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const parameters cases[] = {{50, 1, 30, 0.55}, {-1, 0.4, 20, 0.4}, {-2, 1.5, 25, 0.5},
                              {40, 1, 10, -0.7}, {40, 1, 20, 0},     {-1, 2, 40, 0.7}};
  for (const auto& c : cases) {
    for (const bool layered : {true, false}) {
      const std::string name = layered ? "MARKCG_FILL_NLC" : "MARKCG_FILL_NLCP";
      compare_all(
          name + c.text(),
          [&](const random_volume& volume, std::vector<plain_block>& blocks) {
            std::string expected = fill(blocks[0], c, layered);
            // At least the seed and more, or the case tests nothing.
            if (volume.size[0] == 64)
              CHECK(std::count(blocks[0].classes.begin(), blocks[0].classes.end(), 20) > 2);
            return expected;
          },
          1);
    }
  }
}

TEST_CASE("fills of surfaces look at what they are given") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(5, 5, 5);
  const struct {
    std::string line, reply;
  } cases[] = {
      {"FILL_NLC 0 0 0 1 -3 1 1 0", "506 Parameter 3 (level=[0..65535]) invalid"},
      {"FILL_NLC 0 0 0 1 0 1 1 1.5", "506 Parameter 6 (thresh=[0..1]) invalid"},
      {"FILL_NLCP 0 0 0 1 0 1 1 1.5", "506 Parameter 6 (thresh=[-1..1]) invalid"},
      {"FILL_NLCP 0 0 5 1 0 1 1 1", "506 Parameter 1 (Coords out of range.) invalid"},
      {"FILL_NLC -x 0 0 5", "501 Usage: MARKCG_FILL_NLC (x y z target greylevel sigma sigmaw thresh)"},
      {"FILL_NLCP 0 0 0 0 0 1 1 0.5", "301 O.K."}};
  for (const auto& c : cases) CHECK(answer("MARKCG_" + c.line) == c.reply);
  CHECK(std::count(volume.classes().data, volume.classes().data + 125, 0) == 125);
  // Widths of 0: only the voxel itself counts, and only the level itself.
  volume.grey()(4, 4, 4) = 1;
  CHECK(answer("MARKCG_FILL_NLCP -c 0 0 0 1 0 0 0 1") == "301 O.K.");
  CHECK(std::count(volume.classes().data, volume.classes().data + 125, 1) == 124);
}

TEST_CASE("fills of surfaces go on through large blocks") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  // Bands of grey values that wind along x, with noise.
  random_volume volume(100, 36, 33, 2, 1, 4);
  for (plain_block& block : volume.blocks) {
    for (size_t i = 0; i < block.grey.size(); ++i) {
      const auto [x, y, z] = block.position(i);
      const double way = std::sin(x * 0.1) * 9 + y - 3;
      block.grey[i] = static_cast<uint16_t>(block.grey[i] / 5 + (std::abs(way) < 4 ? 300 : 260 + z));
    }
  }
  const parameters cases[] = {{310, 0.4, 15, 0.7}, {310, 1, 12, 0.4}, {280, 0.4, 9, -0.4}};
  for (const auto& c : cases) {
    for (const bool layered : {true, false}) {
      const std::string line = (layered ? "MARKCG_FILL_NLC" : "MARKCG_FILL_NLCP") + c.text();
      CAPTURE(line);
      std::vector<plain_block> expected = volume.blocks;
      const std::string reply = fill(expected[0], c, layered);
      const auto filled = std::count(expected[0].classes.begin(), expected[0].classes.end(), 20);
      CHECK(filled > 5000);
      CHECK(filled < 100 * 36 * 33 - 10000);
      with_workers([&] {
        volume.fill();
        CHECK(answer(line) == reply);
        CHECK(volume.now(0) == expected[0]);
        CHECK(volume.now(1) == expected[1]);
      });
    }
  }
}

namespace {

// A window with a keyboard, whose keys long operations look for.
struct keyboard {
  keyboard() {
    REQUIRE(accept_input_init(nullptr) == 0);
    shown = window_allocate("fill");
    REQUIRE(window_create_visual(shown) == 0);
  }
  ~keyboard() {
    window_destroy_all();
    accept_input_exit();
  }
  void press(uint32_t symbol) const {
    gii_event event = gii_new_event(evKeyPress, 0);
    event.key.label = event.key.symbol = symbol;
    giiSend(ggiGetInput(shown->visual), &event);
    std::this_thread::sleep_for(std::chrono::milliseconds(30));  // then the next operation looks at once
  }
  window* shown;
};

}  // namespace

TEST_CASE("keys end fills of surfaces") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const keyboard keys;
  random_volume volume(80, 40, 40, 1, 1, 1);
  std::fill_n(volume.grey().data, 80 * 40 * 40, 0);
  const int64_t all = 80 * 40 * 40;
  const struct {
    std::string options;
    uint32_t key;
    bool ends;
  } cases[] = {
      {"", 'a', false}, {"-c ", 'a', true}, {"-c -c ", 'a', true}, {"", gii_escape, true}, {"-c ", 0, false}};
  for (const auto& c : cases) {
    for (const std::string name : {"MARKCG_FILL_NLC ", "MARKCG_FILL_NLCP "}) {
      CAPTURE(name + c.options);
      std::fill_n(volume.classes().data, all, 0);
      if (c.key) keys.press(c.key);
      CHECK(answer(name + c.options + "0 0 0 1 0 1 1 0.5") == "301 O.K.");
      const auto filled = std::count(volume.classes().data, volume.classes().data + all, 1);
      CHECK(filled == (c.ends ? 1 : all));
    }
  }
  global_state.escape = 0;
}
