#include <doctest/doctest.h>

#include <cmath>
#include <numbers>
#include <set>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

using place = std::array<int, 3>;

// The indices of the voxels on a line, in 65536ths of a voxel.
std::vector<size_t> line_between(const plain_block& block, const place& a, const place& b) {
  std::vector<size_t> found;
  int step[3], longest = 0;
  for (int i = 0; i < 3; ++i) longest = std::max(longest, std::abs(step[i] = b[i] - a[i]));
  for (; longest && longest <= 0x8000; longest *= 2) {
    for (int& s : step) s *= 2;
  }
  int at[] = {a[0] << 16, a[1] << 16, a[2] << 16};
  for (int n = 0; n < 999; ++n) {
    const place voxel = {at[0] >> 16, at[1] >> 16, at[2] >> 16};
    found.push_back(block.index(voxel[0], voxel[1], voxel[2]));
    if (voxel == b) break;
    for (int i = 0; i < 3; ++i) at[i] += step[i];
  }
  return found;
}

struct hull {
  std::set<int> from, to;
  int target;
  place width;

  void mark(plain_block* block) const {
    const std::vector<uint8_t> before = block->classes;
    const auto is_from = [&](int x, int y, int z) { return from.count(before[block->index(x, y, z)]) > 0; };
    for (size_t i = 0; i < before.size(); ++i) {
      const place a = block->position(i);
      if (!from.count(before[i])) continue;
      bool inside = std::min({width[0], width[1], width[2]}) > 1;
      for (int n = 0; n < 27; ++n) {
        const int x = a[0] + n % 3 - 1, y = a[1] + n / 3 % 3 - 1, z = a[2] + n / 9 - 1;
        inside &= !block->contains(x, y, z) || is_from(x, y, z);
      }
      if (inside) continue;
      for (size_t j = 0; j < before.size(); ++j) {
        const place b = block->position(j);
        bool near = j != i && from.count(before[j]) && (from.size() == 1 || before[j] != before[i]);
        for (int k = 0; k < 3; ++k) near &= std::abs(a[k] - b[k]) <= width[k];
        if (!near) continue;
        for (const size_t at : line_between(*block, a, b)) {
          if (to.count(before[at])) block->classes[at] = static_cast<uint8_t>(target);
        }
      }
    }
  }
};

struct point {
  int u, v;
  double angle;
};

struct slice_hull {
  int axis;
  std::set<int> borders, from;
  int to;

  place voxel(int slice, const point& p) const {
    return axis == 0 ? place{slice, p.u, p.v} : axis == 1 ? place{p.u, slice, p.v} : place{p.u, p.v, slice};
  }

  // partners(slice, other) lists pairs of points.
  template <class Partners>
  void mark(plain_block* block, const Partners& partners) const {
    const plain_block before = *block;
    int last = -1;
    for (int slice = 0; slice < sizes(before)[0]; ++slice) {
      if (points(before, slice, borders).empty()) continue;
      for (const auto& [a, b] : {std::pair(last, slice), std::pair(slice, last)}) {
        if (last < 0) break;
        for (const auto& [p, q] : partners(before, a, b)) {
          for (const size_t i : line_between(before, voxel(a, p), voxel(b, q))) {
            if (from.count(before.classes[i])) block->classes[i] = static_cast<uint8_t>(to);
          }
        }
      }
      last = slice;
    }
  }

  place sizes(const plain_block& block) const {  // across, u, v
    const int w = block.width, h = block.height, d = block.depth;
    return axis == 0 ? place{w, h, d} : axis == 1 ? place{h, w, d} : place{d, w, h};
  }
  std::vector<point> points(const plain_block& block, int slice, const std::set<int>& wanted) const {
    std::vector<point> found;
    for (int v = 0; v < sizes(block)[2]; ++v) {
      for (int u = 0; u < sizes(block)[1]; ++u) {
        const place at = voxel(slice, {u, v, 0});
        if (wanted.count(block.classes[block.index(at[0], at[1], at[2])])) found.push_back({u, v, 0});
      }
    }
    return found;
  }
};

using pairs = std::vector<std::pair<point, point>>;

// With the nearest point; of several the one in the nearest row, above before below, and the first in it.
pairs nearest(const slice_hull& hull, const plain_block& block, int a, int b) {
  pairs found;
  for (const point& p : hull.points(block, a, hull.borders)) {
    std::vector<point> others = hull.points(block, b, hull.borders);
    const auto key = [&](const point& q) {
      const int u = q.u - p.u, v = q.v - p.v;
      return std::tuple(u * u + v * v, std::abs(v), v, u);
    };
    found.emplace_back(p, *std::ranges::min_element(others, {}, key));
  }
  return found;
}

struct by_angle {
  double tolerance;
  std::set<int> centre;
  std::array<std::set<int>, 3> marks;

  struct profile {
    std::vector<point> points;
    std::array<double, 3> angles;
    std::array<int, 3> order;
  };

  profile look(const slice_hull& hull, const plain_block& block, int slice) const {
    constexpr double pi = std::numbers::pi;
    profile found = {hull.points(block, slice, hull.borders), {}, {0, 1, 2}};
    const auto middle = [](const std::vector<point>& points) {
      double u = 0, v = 0;
      for (const point& p : points) u += p.u, v += p.v;
      return std::pair(u / double(points.size()), v / double(points.size()));
    };
    const auto own = hull.points(block, slice, centre);
    const auto [u0, v0] = middle(own.empty() ? found.points : own);
    bool known[3];
    for (int i = 0; i < 3; ++i) {
      const auto group = hull.points(block, slice, marks[i]);
      known[i] = !group.empty();
      if (known[i]) found.angles[i] = std::atan2(middle(group).second - v0, middle(group).first - u0);
    }
    auto& [one, two, three] = found.angles;
    if (!known[0]) one = -pi / 2;
    if (!known[1]) two = one + pi >= pi ? one - pi : one + pi;
    if (!known[2]) {
      three = (one + two) / 2 + (two < one ? pi : 0);
      if (three >= pi) three -= 2 * pi;
    }
    std::stable_sort(found.order.begin(), found.order.end(),
                     [&](int a, int b) { return found.angles[a] < found.angles[b]; });
    for (point& p : found.points) p.angle = std::atan2(p.v - v0, p.u - u0);
    return found;
  }

  pairs operator()(const slice_hull& hull, const plain_block& block, int slice, int other) const {
    constexpr double pi = std::numbers::pi;
    const profile a = look(hull, block, slice), b = look(hull, block, other);
    const double a0 = a.angles[a.order[0]], a1 = a.angles[a.order[1]], a2 = a.angles[a.order[2]];
    pairs found;
    for (const point& p : a.points) {
      const double e = p.angle, around = a0 + 2 * pi - a2;
      int low = a.order[2], high = a.order[0];
      double g = 0;
      if (e < a0) {
        g = (e + 2 * pi - a2) / around;
      } else if (e < a1) {
        low = a.order[0], high = a.order[1], g = (e - a0) / (a1 - a0);
      } else if (e < a2) {
        low = a.order[1], high = a.order[2], g = (e - a1) / (a2 - a1);
      } else if (around > 0) {
        g = (e - a2) / around;
      }
      double b_low = b.angles[low], b_high = b.angles[high];
      if (std::set{low, high} == std::set{b.order[0], b.order[2]}) {
        (low == b.order[0] ? b_low : b_high) += 2 * pi;
      }
      double h = (1 - g) * b_low + g * b_high;
      if (h >= pi) h -= 2 * pi;
      const double shift = h - tolerance < -pi ? 2 * pi : h + tolerance > pi ? -2 * pi : 0;
      for (const point& q : b.points) {
        const auto within = [&](double by) {
          return q.angle > h - tolerance + by && q.angle < h + tolerance + by;
        };
        if (within(0) || within(shift)) found.emplace_back(p, q);
      }
    }
    return found;
  }
};

}  // namespace

TEST_CASE("lines in a box close gaps between classes") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    std::string line;
    hull plain;
  } cases[] = {{"MARKCC_HULL 3 2 4 0,1 20 2-4,5", {{0, 1}, {2, 3, 4}, 20, {3, 2, 4}}},
               {"MARKCC_HULL 9 1 1 3 0", {{3}, {0, 1, 2, 4, 6, 7}, 0, {9, 1, 1}}},
               {"MARKCC_HULL 5000 0 5 1 1 0-7", {{1}, {0, 2, 3, 4, 6, 7}, 1, {5000, 0, 5}}}};
  for (const auto& c : cases) {
    CHECK(compare_all(c.line, [&](const random_volume&, std::vector<plain_block>& blocks) {
      c.plain.mark(&blocks[0]);
      return "303 O.K. Hull computed.";
    }));
  }
}

TEST_CASE("lines of more than 512 voxels end early") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(700, 1, 1);
  const auto marked = [&](int distance) {
    std::fill_n(volume.classes().data, 700, 0);
    volume.classes()(0, 0, 0) = 1;
    volume.classes()(distance, 0, 0) = 2;
    CHECK(answer("MARKCC_HULL 600 0 0 1 9 0") == "303 O.K. Hull computed.");
    CHECK(std::count(volume.classes().data, volume.classes().data + 700, 9) == 0);  // 2 is not in the set
    CHECK(answer("MARKCC_HULL 600 0 0 2 9 0") == "303 O.K. Hull computed.");
    volume.classes()(distance, 0, 0) = 1;
    CHECK(answer("MARKCC_HULL 600 0 0 1 9 0") == "303 O.K. Hull computed.");
    return std::count(volume.classes().data, volume.classes().data + 700, 9);
  };
  CHECK(marked(512) == 511);
  CHECK(marked(600) == 599);  // 584 from one end, and as many from the other
}

TEST_CASE("slices with borders are joined") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  for (int axis = 0; axis < 3; ++axis) {
    const std::string letter(1, "xyz"[axis]);
    const slice_hull hull = {axis, {30, 31}, {0, 1, 2, 3, 4, 6, 7, 8, 9}, 50};
    CHECK(compare_all(
        "MARKCC_HULL2D " + letter + " 30,31 0-9 50",
        [&](const random_volume&, std::vector<plain_block>& blocks) {
          hull.mark(&blocks[0], [&](auto&... args) { return nearest(hull, args...); });
          return "303 O.K. Hull2d computed.";
        },
        40));
  }
}

TEST_CASE("slices with borders are joined by angle") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  for (int axis = 0; axis < 3; ++axis) {
    const std::string letter(1, "xyz"[axis]);
    slice_hull hull = {axis, {30, 31}, {0, 1, 2, 3, 4, 6, 7, 8, 9}, 50};
    by_angle plain = {5 * std::numbers::pi / 180, {}, {}};
    const auto run = [&](const random_volume&, std::vector<plain_block>& blocks) {
      hull.mark(&blocks[0], [&](auto&... args) { return plain(hull, args...); });
      return "303 O.K. Hull2d computed.";
    };
    CHECK(compare_all("MARKCC_HULL2D_ANG " + letter + " 30,31 0-9 50", run, 40));
    hull.borders = {20, 30, 31, 32, 33};
    plain = {20 * std::numbers::pi / 180, {10, 11, 12}, {{{20}, {32}, {33}}}};
    CHECK(compare_all("MARKCC_HULL2D_ANG " + letter + " 30,31 0-9 50 20 10-12 20 32 33", run, 40));
  }
}

TEST_CASE("slices with many borders are joined by angle") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  random_volume volume(100, 80, 6, 1, 600, 3);
  plain_block& block = volume.blocks[0];
  // Two groups, so that lines leave gaps between them. Two slices lie farther apart, and some lines end in
  // what they may mark.
  for (size_t i = 0; i < block.classes.size(); ++i) {
    const auto [x, y, z] = block.position(i);
    const bool border =
        z != 2 && z != 3 && std::abs(x - 50) > 40 && (y + 40 * (x > 50)) % 80 < 45 && block.grey[i] % 4 == 0;
    block.classes[i] = border ? 30 + x % 2 : x / 20;
  }
  const slice_hull hull = {2, {30, 31}, {0, 1, 2, 3, 4, 30}, 50};
  const by_angle plain = {std::numbers::pi, {}, {}};
  plain_block expected = block;
  hull.mark(&expected, [&](auto&... args) { return plain(hull, args...); });
  const auto marked = std::ranges::count(expected.classes, 50);
  CHECK(marked > 10000);
  CHECK(marked < 30000);
  with_workers([&] {
    volume.fill();
    CHECK(answer("MARKCC_HULL2D_ANG z 30,31 0-4,30 50 180") == "303 O.K. Hull2d computed.");
    CHECK(volume.now(0) == expected);
  });
}

TEST_CASE("long lines join slices by angle, too") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(40000, 2, 2);
  const int64_t all = 40000 * 2 * 2;
  const auto marked = [&](const std::string& line) {
    std::fill_n(volume.classes().data, all, 0);
    volume.classes()(0, 0, 0) = volume.classes()(39999, 1, 1) = 1;
    CHECK(answer(line) == "303 O.K. Hull2d computed.");
    return std::vector<uint8_t>(volume.classes().data, volume.classes().data + all);
  };
  const std::vector<uint8_t> nearest = marked("MARKCC_HULL2D z 1 0 2");
  CHECK(std::ranges::count(nearest, 2) > 39990);
  CHECK(marked("MARKCC_HULL2D_ANG z 1 0 2") == nearest);
}
