#include <doctest/doctest.h>

#include <map>
#include <set>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

// Grows voxel by voxel, line by line.
struct plain_dilation {
  std::map<int, int> from;  // and what their neighbours become
  std::set<int> to, blocked;
  int size;
  std::string half_axes;

  int64_t operator()(plain_block& block) const {
    int64_t count = 0;
    for (const int axis : {2, 1, 0}) {
      const char letter = "xyz"[axis];
      const bool up = half_axes.find({letter, '+'}) != std::string::npos;
      const bool down = half_axes.find({letter, '-'}) != std::string::npos;
      if (!up && !down) continue;
      for (size_t start = 0; start < block.classes.size(); ++start) {
        const auto position = block.position(start);
        if (position[axis] != 0) continue;
        const int length = std::array{block.width, block.height, block.depth}[axis];
        const size_t step = std::array<size_t, 3>{1, block.index(0, 1, 0), block.index(0, 0, 1)}[axis];
        std::vector<uint8_t*> line;
        for (int i = 0; i < length; ++i) line.push_back(&block.classes[start + i * step]);
        if (!up) std::reverse(line.begin(), line.end());
        count += up && down ? grow_both(line) : grow_one(line);
      }
    }
    return count;
  }

  bool is_source(int value) const { return from.count(value) || to.count(value); }
  uint8_t handed_on(int value) const {
    return static_cast<uint8_t>(from.count(value) ? from.at(value) : value);
  }

  int64_t grow_both(const std::vector<uint8_t*>& line) const {
    std::vector<bool> open;
    for (const uint8_t* const value : line) open.push_back(!blocked.count(*value));
    int64_t count = 0;
    int gap = 999999;
    uint8_t spread = 0;
    const auto write = [&](int i) {
      if (!open[i]) return;
      *line[i] = spread;
      ++count;
    };
    for (int i = 0; i < static_cast<int>(line.size()); ++i) {
      if (!is_source(*line[i])) {
        if (gap++ < size) write(i);
        continue;
      }
      spread = handed_on(*line[i]);
      if (gap >= size) {
        const int back = std::min({size, i, gap - size + 1});
        for (int j = 1; j <= back; ++j) write(i - j);
      }
      gap = 0;
    }
    return count;
  }

  int64_t grow_one(const std::vector<uint8_t*>& line) const {
    int64_t count = 0;
    int distance = 999999, carried = -1;
    int own = 0;  // of the last voxel of the to set, which spreads until there is one of the from set
    for (uint8_t* const value : line) {
      if (from.count(*value)) {
        carried = from.at(*value);
        distance = 1;
      } else if (to.count(*value)) {
        if (carried < 0) own = *value;
        distance = 1;
      } else if (distance++ <= size && !blocked.count(*value)) {
        *value = static_cast<uint8_t>(carried < 0 ? own : carried);
        ++count;
      }
    }
    return count;
  }
};

}  // namespace

TEST_CASE("classes grow along the axes") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const auto first = works_on::first_block;
  const std::string all = "x+x-y+y-z+z-";
  compare("MARKCC_DILATE 1 1 9", first, plain_dilation{{{1, 9}}, {9}, {5}, 1, all});
  compare("MARKCC_DILATE 2 1 3", first, plain_dilation{{{1, 3}}, {3}, {5}, 2, all});
  compare("MARKCC_DILATE 70 1 9 0,4-6", first,
          plain_dilation{{{1, 9}}, {9}, {1, 2, 3, 5, 7}, 70, "x+x-y+y-z+z-"});
  compare("MARKCC_HALFDILATE 3 1-2 9", first, plain_dilation{{{1, 9}, {2, 9}}, {9}, {5}, 3, "x+y+z+"});
  compare("MARKCC_HALFDILATE1D x- 2 1 4", first, plain_dilation{{{1, 4}}, {4}, {5}, 2, "x-"});
  compare("MARKCC_HALFDILATE1D yz- 2 1 4", first, plain_dilation{{{1, 4}}, {4}, {5}, 2, "y+y-z-"});
  // Into several classes.
  compare("MARKCC_DILATE 2", first, plain_dilation{{{1, 9}, {2, 10}}, {9, 10}, {5}, 2, all});
  compare("MARKCC_DILATE 1 1-2 3-4 0", first,
          plain_dilation{{{1, 3}, {2, 4}}, {3, 4}, {1, 2, 3, 4, 5, 6, 7}, 1, all});
  compare("MARKCC_HALFDILATE 2 1 3,4", first, plain_dilation{{{1, 3}}, {3, 4}, {5}, 2, "x+y+z+"});
  compare("MARKCC_HALFDILATE1D x-z- 1 1-2 3,4", first,
          plain_dilation{{{1, 3}, {2, 4}}, {3, 4}, {5}, 1, "x-z-"});
}

TEST_CASE("a voxel becomes a box") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(70, 9, 9);
  volume.classes()(62, 4, 4) = 3;
  CHECK(answer("MARKCC_DILATE 2 3 4") == "305 O.K. 124 voxels changed");
  CHECK(volume.classes()(64, 6, 2) == 4);
  volume.classes()(10, 0, 0) = 7;
  CHECK(answer("MARKCC_HALFDILATE 2 7 8") == "305 O.K. 26 voxels changed");
  CHECK(volume.classes()(12, 2, 2) == 8);
}
