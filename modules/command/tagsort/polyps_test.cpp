#include <doctest/doctest.h>

#include <cmath>
#include <cstdlib>

#include "core/vectors.h"
#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "volume/placement.h"

namespace {

// A few directions, so that many voxels have the same.
void spread_normals(random_volume* volume, std::vector<plain_block>* blocks) {
  for (std::vector<plain_block>* all : {&volume->blocks, blocks}) {
    for (plain_block& block : *all) {
      for (uint16_t& code : block.grey) code = static_cast<uint16_t>(code % 5 * 13001);
    }
  }
}

struct place {
  double height, radius;
};
place around(const plain_block& block, size_t seed, size_t at) {
  const auto a = block.position(seed), b = block.position(at);
  const int32_t* const n = polartab[block.grey[seed]];
  const vector3 normal = {n[0] / 4096.0, n[1] / 4096.0, n[2] / 4096.0};
  const vector3 way = {b[0] - a[0] + 0.0, b[1] - a[1] + 0.0, b[2] - a[2] + 0.0};
  return {dot(way, normal), length(way - dot(way, normal) * normal)};
}

template <class Body>
void each_next(const plain_block& block, size_t i, const Body& body) {
  const auto [x, y, z] = block.position(i);
  for (int n = 0; n < 27; ++n) {
    const int at[] = {x + n % 3 - 1, y + n / 3 % 3 - 1, z + n / 9 - 1};
    if (n != 13 && block.contains(at[0], at[1], at[2])) body(block.index(at[0], at[1], at[2]));
  }
}

void mark_polyps(plain_block& block, double height, double radius) {
  const auto is_surface = [&](size_t i) { return block.classes[i] <= 1; };
  for (size_t seed = 0; seed < block.classes.size(); ++seed) {
    if (!is_surface(seed)) continue;
    const std::vector<uint8_t> before = block.classes;
    std::vector<size_t> patch = {seed};
    block.classes[seed] = 20;
    bool fails = false;
    for (size_t n = 0; n < patch.size() && !fails; ++n) {
      each_next(block, patch[n], [&](size_t i) {
        const auto [h, r] = around(block, seed, i);
        if (!is_surface(i) || (height >= 0 ? h > height : h < height)) return;
        fails |= (height >= 0 ? h < -0.5 : h > 0.5) || r > radius;
        if (fails) return;
        block.classes[i] = 20;
        patch.push_back(i);
      });
    }
    if (fails) block.classes = before;
  }
}

int count_exits(const plain_block& block, size_t seed, double low, double high, double radius) {
  enum { unknown, taken, border, counted };
  std::vector<char> state(block.classes.size());
  std::vector<size_t> waiting = {seed}, edge;
  state[seed] = taken;
  while (!waiting.empty()) {
    const size_t from = waiting.back();
    waiting.pop_back();
    each_next(block, from, [&](size_t i) {
      const auto [h, r] = around(block, seed, i);
      if (block.classes[i] > 3 || state[i] != unknown || h < low || h > high) return;
      state[i] = r > radius ? border : taken;
      (r > radius ? edge : waiting).push_back(i);
    });
  }
  int pieces = 0;
  for (const size_t first : edge) {
    if (state[first] != border) continue;
    ++pieces;
    waiting = {first};
    while (!waiting.empty()) {
      const size_t from = waiting.back();
      waiting.pop_back();
      state[from] = counted;
      each_next(block, from, [&](size_t i) {
        if (state[i] == border) waiting.push_back(i);
      });
    }
  }
  return pieces;
}

}  // namespace

TEST_CASE("patches that stay near a normal are polyps") {
  vec_init();
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    int height, radius;
    int classes;  // of the volume; with 2 all of it is surface
  } cases[] = {{20, 20, 12}, {-30, 25, 12}, {0, 40, 12}, {10, -1, 12}, {5, 10, 2}, {-60, 90, 8}};
  for (const auto& c : cases) {
    const int height = c.height, radius = c.radius;
    const std::string numbers = std::to_string(height) + " " + std::to_string(radius);
    CHECK(compare_all(
        "MARKCG_POLYP " + numbers + " 0-1 20",
        [&](random_volume& volume, std::vector<plain_block>& blocks) {
          spread_normals(&volume, &blocks);
          mark_polyps(blocks[0], 0.1 * height, 0.1 * radius);
          return "303 O.K. Marking polyps (" + numbers + ") now.";
        },
        c.classes));
  }
  test_volume volume(3, 3, 3);
  CHECK(answer("MARKCG_POLYP 10 10 0-3 3") == "403 Error: Input and output sets are not disjoint.");
}

TEST_CASE("surfaces are classified by where they leave a cylinder") {
  vec_init();
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    int lowest, highest, radius;
    int classes;  // of the volume; with 2 all of it is surface
  } cases[] = {{-12, 12, 21, 12}, {-12, 12, 21, 2}, {-5, 30, 50, 12}, {-5, 5, 60, 12},
               {-10, 10, 80, 20}, {0, 0, 0, 4},     {5, -5, 30, 12},  {-9, 9, -1, 12}};
  for (const auto& c : cases) {
    const std::string highest = std::to_string(c.highest), radius = std::to_string(c.radius);
    const std::string line = "MARKCG_SURFCLASS " + std::to_string(c.lowest) + " " + highest + " " + radius;
    CHECK(compare_all(
        line + " 0-1 2-3,20",
        [&](random_volume& volume, std::vector<plain_block>& blocks) {
          spread_normals(&volume, &blocks);
          const plain_block before = blocks[0];
          for (size_t i = 0; i < before.classes.size(); ++i) {
            if (before.classes[i] > 1) continue;
            const int pieces = count_exits(before, i, 0.1 * c.lowest, 0.1 * c.highest, 0.1 * c.radius);
            blocks[0].classes[i] = static_cast<uint8_t>(pieces == 0 ? 2 : pieces == 1 ? 3 : 20);
          }
          return "303 O.K. Classifying surfaces (" + highest + " " + radius + ") now.";
        },
        c.classes));
  }
}

namespace {

// A plate with a ball on it, in voxels of other sizes along each axis.
struct bumpy_volume : test_volume {
  bumpy_volume(double x, double y, double z, double radius)
      : test_volume(int(30 / x), int(30 / y), int(30 / z)) {
    const double edges[] = {x, y, z};
    for (size_t i = 0; i < 3; ++i) {
      v2w[4 * i] = scale[i] = edges[i];
      w2v[4 * i] = 1 / edges[i];
    }
    for (int k = 0; k < size[2]; ++k) {
      for (int j = 0; j < size[1]; ++j) {
        for (int i = 0; i < size[0]; ++i) {
          const double down = z * k - 12;
          const double out = std::hypot(x * i - 15, y * j - 15, down) - radius;
          const double inside = std::clamp(-std::min(out, z * k < 5 ? -1 : 9.0), -1.0, 1.0);
          grey()(i, j, k) = static_cast<uint16_t>(1000 + 900 * inside);
        }
      }
    }
  }
  int64_t marked() { return std::count(classes().data, classes().data + classes().size(), 1); }
};

}  // namespace

TEST_CASE("what sticks out is found between voxels") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const std::string reply = "303 O.K. Marking polyps (1.00 8.00 6.00) now.";
  for (const auto& edge : {std::array{1.0, 1.0, 1.0}, {0.7, 0.7, 2.5}}) {
    bumpy_volume ball(edge[0], edge[1], edge[2], 3);
    int64_t found = -1;
    with_workers([&] {
      std::fill_n(ball.classes().data, ball.classes().size(), 0);
      CHECK(answer("MARKCG_POLYP_SV 1000 1 8 6 0 1") == reply);
      CHECK(ball.marked() > 20);
      if (found >= 0) CHECK(ball.marked() == found);
      found = ball.marked();
    });
    // Nothing on the plate, which goes on to all sides.
    CHECK(std::count(ball.classes().data, ball.classes().data + ball.classes().slice_size(), 1) == 0);
  }
  bumpy_volume too_large(1, 1, 1, 9);
  CHECK(answer("MARKCG_POLYP_SV 1000 1 8 6 0 1") == reply);
  CHECK(too_large.marked() == 0);
  CHECK(answer("MARKCG_POLYP_SV 1000 0.01 500 500 0 1").substr(0, 3) == "503");
  CHECK(answer("MARKCG_POLYP_SV 1000 1 -1 5 0 1").substr(0, 3) == "503");
}
