#include <doctest/doctest.h>

#include <cstdlib>
#include <set>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

using area = std::vector<size_t>;  // voxels by their index

// The connected areas of some classes, one voxel after the other. `axis` 3: not only within slices.
std::vector<area> find_areas(const plain_block& block, const std::set<int>& classes, int axis) {
  std::vector<bool> seen(block.classes.size());
  std::vector<area> areas;
  for (size_t start = 0; start < seen.size(); ++start) {
    if (seen[start] || !classes.count(block.classes[start])) continue;
    area found = {start};
    seen[start] = true;
    for (size_t i = 0; i < found.size(); ++i) {
      const auto [x, y, z] = block.position(found[i]);
      for (int n = 0; n < 27; ++n) {
        const int step[4] = {n % 3 - 1, n / 3 % 3 - 1, n / 9 - 1, 0};
        if (step[axis] != 0 || !block.contains(x + step[0], y + step[1], z + step[2])) continue;
        const size_t next = block.index(x + step[0], y + step[1], z + step[2]);
        if (seen[next] || !classes.count(block.classes[next])) continue;
        seen[next] = true;
        found.push_back(next);
      }
    }
    areas.push_back(found);
  }
  return areas;
}

auto by_size(const std::set<int>& from, int axis, size_t size, int small, int big) {
  return [=](random_volume&, std::vector<plain_block>& blocks) {
    size_t areas[2] = {}, voxels[2] = {};
    for (const area& each : find_areas(blocks[0], from, axis)) {
      const bool large = each.size() > size;
      ++areas[large];
      voxels[large] += each.size();
      for (const size_t i : each) blocks[0].classes[i] = static_cast<uint8_t>(large ? big : small);
    }
    const auto text = [](size_t n) { return std::to_string(n); };
    return "303 O.K. " + text(areas[0]) + " small areas (" + text(voxels[0]) + " vox) " + text(areas[1]) +
           " big areas (" + text(voxels[1]) + " vox) Total " + text(voxels[0] + voxels[1]) + " vox.";
  };
}

auto at_the_edge(const std::set<int>& from, int axis, int to) {
  return [=](plain_block& block) {
    int64_t count = 0;
    for (const area& each : find_areas(block, from, axis)) {
      const auto at_edge = [&](size_t i) {
        const auto [x, y, z] = block.position(i);
        return (axis != 0 && (x == 0 || x == block.width - 1)) ||
               (axis != 1 && (y == 0 || y == block.height - 1)) ||
               (axis != 2 && (z == 0 || z == block.depth - 1));
      };
      if (std::none_of(each.begin(), each.end(), at_edge)) continue;
      for (const size_t i : each) block.classes[i] = static_cast<uint8_t>(to);
      count += static_cast<int64_t>(each.size());
    }
    return count;
  };
}

}  // namespace

TEST_CASE("connected areas are marked by their size") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  CHECK(compare_all("MARKCC_SIZE 0 1 20 21", by_size({1}, 3, 1, 20, 21)));
  CHECK(compare_all("MARKCC_SIZE 4 1,5 20 21", by_size({1}, 3, 4, 20, 21)));
  CHECK(compare_all("MARKCC_SIZE 4 1-2 20 1", by_size({1, 2}, 3, 4, 20, 1)));
  CHECK(compare_all("MARKCC_SIZE 20 0-3 20 21", by_size({0, 1, 2, 3}, 3, 20, 20, 21)));
  CHECK(compare_all("MARKCC_SIZE2D x 3 1-2 20 21", by_size({1, 2}, 0, 3, 20, 21)));
  CHECK(compare_all("MARKCC_SIZE2D y 3 1-2 20 21", by_size({1, 2}, 1, 3, 20, 21)));
  CHECK(compare_all("MARKCC_SIZE2D z 3 1-2 20 21", by_size({1, 2}, 2, 3, 20, 21)));
}

TEST_CASE("areas at the edge of a slice are marked") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  compare("MARKCC_UNBOUNDED2D x 0-2 9", works_on::first_block, at_the_edge({0, 1, 2}, 0, 9));
  compare("MARKCC_UNBOUNDED2D y 0-2 9", works_on::first_block, at_the_edge({0, 1, 2}, 1, 9));
  compare("MARKCC_UNBOUNDED2D z 0-2 9", works_on::first_block, at_the_edge({0, 1, 2}, 2, 9));
}

TEST_CASE("each class goes where its place in the lists sends it") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(7, 1, 1);
  const auto marked = [&](const std::string& line, std::initializer_list<uint8_t> before) {
    std::copy(before.begin(), before.end(), volume.classes().data);
    answer(line);
    const auto row = volume.classes().row(0, 0);
    return std::vector<int>(row.begin(), row.end());
  };
  CHECK(marked("MARKCC_SIZE 2 1,2 8,9 6,7", {1, 2, 0, 1, 2, 1, 0}) == std::vector{8, 9, 0, 6, 7, 6, 0});
  CHECK(marked("MARKCC_SIZE 2 1,2 8,9 6", {1, 2, 0, 1, 2, 1, 0}) == std::vector{8, 8, 0, 6, 6, 6, 0});
}
