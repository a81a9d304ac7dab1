#include <doctest/doctest.h>

#include <algorithm>
#include <map>
#include <set>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

// In the order of storage, each voxel seeing what became of those before it.
void take_majority(const std::set<int>& replaced, const std::set<int>& allowed, plain_block* block) {
  for (size_t i = 0; i < block->classes.size(); ++i) {
    if (!replaced.count(block->classes[i])) continue;
    const auto [x, y, z] = block->position(i);
    std::map<int, int> counts;
    for (int n = 0; n < 27; ++n) {
      const int at[] = {x + n % 3 - 1, y + n / 3 % 3 - 1, z + n / 9 - 1};
      if (!block->contains(at[0], at[1], at[2])) continue;
      const int value = block->classes[block->index(at[0], at[1], at[2])];
      if (allowed.count(value)) ++counts[value];
    }
    int most = 0;
    for (const auto& [value, count] : counts) {
      if (count < most) continue;
      most = count;
      block->classes[i] = static_cast<uint8_t>(value);
    }
  }
}

void kill_side(int axis, const std::set<int>& stops, int outside, int border, int distance,
               plain_block* block) {
  const int sizes[] = {block->width, block->height, block->depth};
  const std::vector<uint8_t> before = block->classes;
  for (size_t i = 0; i < before.size(); ++i) {
    std::array<int, 3> at = block->position(i);
    const int here = at[axis];
    int first = 1 << 20, last = -1;
    for (at[axis] = 0; at[axis] < sizes[axis]; ++at[axis]) {
      if (!stops.count(before[block->index(at[0], at[1], at[2])])) continue;
      first = std::min(first, at[axis]);
      last = at[axis];
    }
    if (here >= first && here <= last) continue;
    const int away = here < first ? first - here : here - last;
    block->classes[i] = static_cast<uint8_t>(last >= 0 && away <= distance ? border : outside);
  }
}

}  // namespace

TEST_CASE("voxels take the class of most neighbours") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    std::string line;
    std::set<int> replaced, allowed;
  } cases[] = {{"MARKCC_MOST 0-3 2-7", {0, 1, 2, 3}, {2, 3, 4, 5, 6, 7}},
               {"MARKCC_MOST 0-7 0-7", {0, 1, 2, 3, 4, 6, 7}, {0, 1, 2, 3, 4, 5, 6, 7}},
               {"MARKCC_MOST 4-9", {4, 6, 7, 8, 9}, {1, 2}}};
  for (const auto& c : cases) {
    CHECK(compare_all(c.line, [&](const random_volume&, std::vector<plain_block>& blocks) {
      take_majority(c.replaced, c.allowed, &blocks[0]);
      return "303 O.K. Markcc_most done";
    }));
  }
}

TEST_CASE("a change reaches voxels whose neighbours were all alike") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  with_workers([] {
    random_volume volume(90, 40, 12, 1, 1, 1);
    for (plain_block& block : volume.blocks) {
      std::fill(block.classes.begin(), block.classes.end(), 3);
      for (int x = 0; x < 9; ++x) block.classes[x] = block.classes[90 + x] = 4;
    }
    volume.fill();
    plain_block expected = volume.blocks[0];
    take_majority({3}, {4}, &expected);
    CHECK(expected.classes.back() == 4);
    CHECK(answer("MARKCC_MOST 3 4") == "303 O.K. Markcc_most done");
    CHECK(volume.now(0) == expected);
  });
}

TEST_CASE("the sides of an object are cleared") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  for (int axis = 0; axis < 3; ++axis) {
    for (const int distance : {0, 2, 100}) {
      const std::string letter(1, "xyz"[axis]);
      const std::string line = "MARKCC_KILLSIDE " + letter + " 6,7 20 21 " + std::to_string(distance);
      CHECK(compare_all(line, [&](const random_volume&, std::vector<plain_block>& blocks) {
        kill_side(axis, {6, 7}, 20, 21, distance, &blocks[0]);
        return "303 O.K. killed side " + letter + ".";
      }));
    }
  }
}
