#include <doctest/doctest.h>

#include <cstdlib>
#include <set>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "view/view.h"

namespace {

struct plain_fill {
  std::set<int> from;
  int to;
  int steps = -1, tolerance = -1, axis = -1;  // axis: only in the slice across it

  // From one voxel, which is marked when `marks_seed` or when a neighbour reaches it.
  int64_t run(plain_block& block, std::array<int, 3> seed, bool marks_seed = true) const {
    const size_t start = block.index(seed[0], seed[1], seed[2]);
    if (!from.count(block.classes[start])) return 0;
    int64_t count = marks_seed;
    if (marks_seed) block.classes[start] = static_cast<uint8_t>(to);
    std::vector<size_t> layer = {start};
    for (int step = 0; step != steps && !layer.empty(); ++step) {
      std::vector<size_t> next;
      for (const size_t at : layer) {
        const auto [x, y, z] = block.position(at);
        for (int n = 0; n < 27; ++n) {
          const std::array by = {n % 3 - 1, n / 3 % 3 - 1, n / 9 - 1};
          if (n == 13 || (axis >= 0 && by[axis] != 0)) continue;
          if (!block.contains(x + by[0], y + by[1], z + by[2])) continue;
          const size_t near = block.index(x + by[0], y + by[1], z + by[2]);
          if (!from.count(block.classes[near])) continue;
          if (tolerance >= 0 && std::abs(block.grey[near] - block.grey[at]) > tolerance) continue;
          block.classes[near] = static_cast<uint8_t>(to);
          ++count;
          next.push_back(near);
        }
      }
      layer = next;
    }
    return count;
  }
  int64_t operator()(plain_block& block) const { return run(block, {0, 0, 1}); }
};

// From all voxels with the lowest or the highest position on an axis.
auto from_face(const plain_fill& fill, int axis, bool highest) {
  return [=](plain_block& block) {
    const std::array size = {block.width, block.height, block.depth};
    int64_t count = 0;
    for (size_t i = 0; i < block.classes.size(); ++i) {
      const auto at = block.position(i);
      if (at[axis] == (highest ? size[axis] - 1 : 0)) count += fill.run(block, at);
    }
    return count;
  };
}

}  // namespace

TEST_CASE("fills mark what is connected with a voxel") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const std::set most = {0, 1, 2, 3, 4, 6};  // 5 is protected
  compare("MARKCC_CONNECTED 0 0 1 20 0-6", works_on::all_blocks, plain_fill{most, 20});
  compare("MARKCC_CONNECTED -c 0 0 1 20 0-6", works_on::clip_box, plain_fill{most, 20});
  compare("MARKCC_CONNECTED 0 0 1 20 0-6 3", works_on::all_blocks, plain_fill{most, 20, 3});
  compare("MARKCC_CONNECTED 0 0 1 20 0-6 0", works_on::all_blocks, plain_fill{most, 20, 0});
  compare("MARKCC_CONNECTED -t 12 0 0 1 20 0-6 -1", works_on::all_blocks, plain_fill{most, 20, -1, 12});
  compare("MARKCC_CONNECTED -t 30 0 0 1 20 0-6 15", works_on::all_blocks, plain_fill{most, 20, 15, 30});
  compare("MARKCC_CONNECTED -t 0 -c 0 0 1 20 0-6 20", works_on::clip_box, plain_fill{most, 20, 20, 0});
  const char* const faces[] = {"x+", "x-", "y+", "y-", "z+", "z-"};
  for (int i = 0; i < 6; ++i) {
    compare("MARKCC_KILL_FACE " + std::string(faces[i]) + " 0-1 20", works_on::all_blocks,
            from_face({{0, 1}, 20}, i / 2, i % 2 == 1));
  }
}

TEST_CASE("fills in a slice") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  for (const int axis : {0, 1, 2}) {
    for (const int tolerance : {-1, 30}) {
      const std::string line =
          "MARKCC_CONNECTED2D -t " + std::to_string(tolerance) + " " + "xyz"[axis] + " 0 0 1 20 0-6";
      CHECK(compare_all(line, [&](const random_volume&, std::vector<plain_block>& blocks) {
        plain_fill{{0, 1, 2, 3, 4, 6}, 20, -1, tolerance, axis}.run(blocks[0], {0, 0, 1}, false);
        return "301 O.K.";
      }));
    }
  }
}

TEST_CASE("grey values that the renderer marks stop a fill") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(9, 1, 1);
  view picture;
  renderer shown;
  picture.current_renderer = &shown;
  curview = &picture;
  const auto filled = [&](double min, double max) {
    shown.gmark[1] = {min, max};
    std::fill_n(volume.classes().data, 9, 3);
    for (int x = 0; x < 9; ++x) volume.grey()(x, 0, 0) = static_cast<uint16_t>(10 * x);
    return answer("MARKCC_CONNECTED_CUT 2 0 0 7 100");
  };
  CHECK(filled(40, 70) == "305 O.K. 4 voxels changed");
  CHECK(filled(-5, 70) == "305 O.K. 9 voxels changed");
  CHECK(filled(20, 30) == "305 O.K. 0 voxels changed");
  CHECK(filled(60, 10) == "305 O.K. 6 voxels changed");  // marked are those below 10 and above 60
  curview = nullptr;
}

TEST_CASE("a fill crosses 40,000 voxels along an axis") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(2, 40000, 1);
  CHECK(answer("MARKCC_CONNECTED 0 0 0 7 0 1000000") == "305 O.K. 80000 voxels changed");
  CHECK(answer("MARKCC_CONNECTED 0 39999 0 8 7") == "305 O.K. 80000 voxels changed");
}
