#include <doctest/doctest.h>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

TEST_CASE("classes are marked by class, depth and grey value") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const auto any = [](const plain_block&, size_t) { return true; };
  compare("MARKCC", works_on::all_blocks, plain_remark({1, 2}, {9, 10}, any));
  compare("MARKCC 1-3 7", works_on::all_blocks, plain_remark({1, 2, 3}, {7}, any));
  compare("MARKCC 4-6 1,2", works_on::all_blocks, plain_remark({4, 6}, {1, 2}, any));
  compare("MARKCC -c 3 4", works_on::clip_box, plain_remark({3}, {4}, any));
  const auto inside = [](const plain_block& block, size_t i) {
    return block.distance[i] >= 3 && block.distance[i] <= 6;
  };
  compare("MARKCD 3 6", works_on::first_block, plain_remark({1, 2}, {9, 10}, inside));
  compare(
      "MARKCD 6 3", works_on::first_block,
      plain_remark({1, 2}, {9, 10}, [&](const plain_block& block, size_t i) { return !inside(block, i); }));
  compare("MARKCG -c 20 50 0-3 1", works_on::clip_box,
          plain_remark({0, 1, 2, 3}, {1}, [](const plain_block& block, size_t i) {
            return block.grey[i] >= 20 && block.grey[i] <= 50;
          }));
}
