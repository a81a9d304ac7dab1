#include "view/canvas.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <vector>

namespace {

constexpr ggi_color white = {0xffff, 0xffff, 0xffff, 0xffff}, red = {0xffff, 0, 0, 0xffff};

struct sheet {
  extrafield* const buffer;
  canvas over;

  sheet(int width, int height) : buffer(rasterbuf_alloc(right_eye.pixels, width, height)), over(buffer) {
    clear();
  }
  ~sheet() { extrafield_free(buffer); }
  sheet(const sheet&) = delete;
  sheet& operator=(const sheet&) = delete;

  void clear() const { std::fill_n(over.pixels.data, over.pixels.size(), rpix{0, 0, 0, 0, no_depth}); }
  rpix& at(int x, int y) const { return over.pixels(x, y); }
  std::vector<rpix> contents() const { return {over.pixels.data, over.pixels.data + over.pixels.size()}; }
  // What has a colour, a text for each row.
  std::vector<std::string> ink() const {
    std::vector<std::string> rows;
    for (int y = 0; y < over.pixels.height; ++y) {
      rows.emplace_back();
      for (int x = 0; x < over.pixels.width; ++x) rows.back() += at(x, y).r ? '#' : '.';
    }
    return rows;
  }
};

// One step after the other, from an end to the other, however far away that is.
std::vector<std::pair<int, int>> plain_line(int x0, int y0, int x1, int y1) {
  const int dx = std::abs(x1 - x0), dy = std::abs(y1 - y0), sx = x1 < x0 ? -1 : 1, sy = y1 < y0 ? -1 : 1;
  std::vector<std::pair<int, int>> way = {{x0, y0}};
  int x = x0, y = y0, error = dy < dx ? dx - dy : dy - dx;
  while (x != x1 || y != y1) {
    if (dy < dx) {
      for (; error < 0; error += 2 * dx) y += sy;
      x += sx;
      error -= 2 * dy;
    } else {
      for (; error <= 0; error += 2 * dy) x += sx;
      y += sy;
      error -= 2 * dx;
    }
    way.emplace_back(x, y);
  }
  return way;
}

}  // namespace

TEST_CASE("lines are the same however much of them lies outside") {
  const sheet picture(12, 9);
  std::mt19937 random(3);
  const auto number = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
  for (int i = 0; i < 2000; ++i) {
    picture.clear();
    const int x0 = number(-30, 40), y0 = number(-30, 40), x1 = number(-30, 40), y1 = number(-30, 40);
    render_3dline(picture.over, {x0, y0, 5}, {x1, y1, 5}, {.front = white, .hidden = {}});
    const auto drawn = picture.contents();
    picture.clear();
    for (const auto& [x, y] : plain_line(x0, y0, x1, y1)) {
      if (picture.over.holds(x, y)) picture.at(x, y) = {0xfffe, 0xfffe, 0xfffe, 1, no_depth};
    }
    CAPTURE(x0);
    CAPTURE(y0);
    CAPTURE(x1);
    CAPTURE(y1);
    REQUIRE(drawn == picture.contents());
  }
  // Two thousand million columns cost no more than those of the picture.
  render_3dline(picture.over, {INT_MIN + 5, 4, 0}, {INT_MAX, 4, 1 << 30}, {.front = white, .hidden = {}});
  CHECK(picture.ink()[4] == "############");
}

TEST_CASE("parts of a line behind the picture, and where it comes out") {
  const sheet picture(8, 1);
  for (int x = 2; x < 5; ++x) picture.at(x, 0).depth = 100;
  const struct {
    int depth;
    uint32_t parts;
    std::string front, hidden;
  } cases[] = {
      {300, DRAW_FRONT, "##...###", "........"}, {300, DRAW_FRONT | DRAW_HIDDEN, "##...###", "..###..."},
      {300, DRAW_NEAR, "........", "..###..."},  {400, DRAW_NEAR, "........", "........"},
      {50, DRAW_NEAR, "..###...", "........"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.depth);
    CAPTURE(c.parts);
    for (int x = 0; x < 8; ++x) picture.at(x, 0) = {0, 0, 0, 0, picture.at(x, 0).depth};
    const auto change =
        render_3dline(picture.over, {0, 0, c.depth}, {7, 0, c.depth},
                      {.front = red, .hidden = ggi_color{0, 0xffff, 0, 0xffff}, .parts = c.parts});
    std::string front, hidden;
    for (int x = 0; x < 8; ++x) {
      front += picture.at(x, 0).r ? '#' : '.';
      hidden += picture.at(x, 0).g ? '#' : '.';
      CHECK(picture.at(x, 0).a == 1);  // marked, drawn or not
    }
    CHECK(front == c.front);
    CHECK(hidden == c.hidden);
    CHECK(change.has_value() == (c.depth > 100));
    if (change) CHECK(*change == screen_point{5, 0, c.depth});
  }
  CHECK_FALSE(render_3dline(picture.over, {}, {7, 0, 5}, {.front = red, .hidden = {}}));
}

TEST_CASE("a translucent rectangle mixes each pixel once") {
  const sheet picture(7, 5);
  const pen half = {.front = ggi_color{0x8000, 0, 0, 0x8000}, .hidden = {}};
  render_3drect(picture.over, {1, 1, 0}, 5, 3, half);
  CHECK(picture.ink() == std::vector<std::string>{".......", ".#####.", ".#...#.", ".#####.", "......."});
  for (const rpix& pixel : picture.contents()) CHECK((pixel.r == 0 || pixel.r == 0x4000));
  picture.clear();
  render_3drect(picture.over, {3, 0, 0}, 1, 4, half);
  CHECK(picture.ink() == std::vector<std::string>{"...#...", "...#...", "...#...", "...#...", "......."});
}

TEST_CASE("triangles: shape, depth, colour, and the same when most of them lies outside") {
  const sheet picture(9, 7);
  const screen_point flat[] = {{1, 1, 100}, {7, 1, 100}, {1, 5, 500}};
  render_3dsurf(picture.over, flat, red, {});
  CHECK(picture.ink() == std::vector<std::string>{".........", ".#######.", ".######..", ".####....",
                                                  ".###.....", ".#.......", "........."});
  CHECK(picture.at(1, 1).depth == 100);
  CHECK(picture.at(1, 5).depth == 500);
  CHECK(picture.at(1, 3).depth == 300);

  picture.clear();
  view_draw_3dsurf_gouraud(picture.over, flat, {red, {0, 0xffff, 0, 0}, {0, 0, 0xffff, 0}}, 100);
  CHECK(picture.at(1, 1).r > 0xf000);
  CHECK(picture.at(7, 1).g > 0xf000);
  CHECK(picture.at(1, 5).b > 0xf000);
  CHECK(picture.at(1, 5).depth == 502);

  std::mt19937 random(4);
  const auto number = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
  const sheet large(120, 120);
  for (int i = 0; i < 300; ++i) {
    large.clear();
    picture.clear();
    screen_point corners[3], moved[3];
    for (int k = 0; k < 3; ++k) {
      corners[k] = {number(0, 119), number(0, 119), number(0, 9999)};
      moved[k] = {corners[k].x - 50, corners[k].y - 60, corners[k].depth};
    }
    view_draw_3dsurf(large.over, corners, {.front = white, .hidden = {}});
    view_draw_3dsurf(picture.over, moved, {.front = white, .hidden = {}});
    for (int y = 0; y < 7; ++y) {
      for (int x = 0; x < 9; ++x) REQUIRE(picture.at(x, y) == large.at(x + 50, y + 60));
    }
  }
}

TEST_CASE("hidden triangles shine through, opaque ones cover") {
  const sheet picture(1, 1);
  const screen_point dot[] = {{0, 0, 50}, {0, 0, 50}, {0, 0, 50}};
  picture.at(0, 0) = {0x1000, 0, 0, 0x8000, 10};
  render_3dsurf(picture.over, dot, white, red);
  CHECK(picture.at(0, 0).r > 0x8000);
  CHECK(picture.at(0, 0).depth == 10);
  picture.at(0, 0) = {0, 0, 0, 0, 60};
  view_draw_3dsurf(picture.over, dot, {.front = white, .hidden = {}, .opacity = 50});
  CHECK(picture.at(0, 0) == rpix{0x7fff, 0x7fff, 0x7fff, 0, 60});
  view_draw_3dsurf(picture.over, dot, {.front = white, .hidden = {}, .opacity = 100});
  CHECK(picture.at(0, 0) == rpix{0xffff, 0xffff, 0xffff, 0, 52});
}

TEST_CASE("fills reach what is connected and no more") {
  const sheet picture(40, 30), expected(40, 30);
  std::mt19937 random(5);
  const auto number = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
  for (int round = 0; round < 100; ++round) {
    for (size_t i = 0; i < picture.over.pixels.size(); ++i) {
      const rpix pixel = {0, 0, 0, static_cast<uint16_t>(number(0, 9) < 4), number(0, 9) ? 50 : 500};
      picture.over.pixels.data[i] = expected.over.pixels.data[i] = pixel;
    }
    const int x = number(0, 39), y = number(0, 29);
    render_fill(picture.over, x, y, {0xffff, 0, 0, 0x1234}, 10, 100);
    std::deque<std::pair<int, int>> queue = {{x, y}};
    while (!queue.empty()) {
      const auto [column, row] = queue.front();
      queue.pop_front();
      const std::pair<int, int> around[] = {
          {column - 1, row}, {column + 1, row}, {column, row - 1}, {column, row + 1}};
      for (const auto& [a, b] : around) {
        if (!expected.over.holds(a, b)) continue;
        rpix& pixel = expected.at(a, b);
        if (pixel.a & 1 || pixel.depth < 10 || pixel.depth > 100) continue;
        pixel = {0xffff, 0, 0, 0x1235, 10};
        queue.emplace_back(a, b);
      }
    }
    REQUIRE(picture.contents() == expected.contents());
  }
}

TEST_CASE("the inside of a closed outline") {
  const sheet picture(7, 6);
  render_3drect(picture.over, {1, 1, 0}, 5, 4, {});
  render_fillbit0a(picture.over, 0, 0);
  renderer_fill_if_bit0a(picture.over, 0, red);
  CHECK(picture.ink() ==
        std::vector<std::string>{".......", ".......", "..###..", "..###..", ".......", "......."});
}
