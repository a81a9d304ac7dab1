#include <doctest/doctest.h>

#include <cmath>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

namespace {

struct seen {
  int value;
  double weight;
  bool operator<(const seen& other) const { return value < other.value; }
};
using choose = std::function<int(std::vector<seen>)>;  // from sorted values

int share(const std::vector<seen>& window, double rank) {
  double total = 0, sum = 0;
  for (const seen& each : window) total += each.weight;
  for (const seen& each : window) {
    if ((sum += each.weight) >= rank * total) return each.value;
  }
  return window.back().value;
}

// Windows take values from the classes of a range, and only those of another one change; never 5.
auto ranked(int axis, int size, double sigma, int from, int to, const choose& take) {
  return [=](plain_block& block) {
    const plain_block before = block;
    int64_t count = 0;
    for (size_t i = 0; i < block.grey.size(); ++i) {
      if (before.classes[i] > to || before.classes[i] == 5) continue;
      std::vector<seen> window;
      for (int k = -size; k <= size; ++k) {
        const auto at = before.along(axis, i, k);
        if (at && before.classes[*at] <= from) {
          window.push_back({before.grey[*at], std::exp(-std::abs(k) / (2 * sigma * sigma))});
        }
      }
      if (window.empty()) continue;
      std::sort(window.begin(), window.end());
      block.grey[i] = static_cast<uint16_t>(take(window));
      ++count;
    }
    return count;
  };
}

}  // namespace

TEST_CASE("line filters take a value of the window") {
  const staged_module module("command", "tagtone");
  const marking_sets world;
  const choose lowest = [](const auto& w) { return w.front().value; };
  const choose highest = [](const auto& w) { return w.back().value; };
  const choose middle = [](const auto& w) { return w[w.size() / 2].value; };
  for (int axis = 0; axis < 3; ++axis) {
    const std::string name = {"xyz"[axis], ' '};
    compare("FILTSEP_MIN " + name + "2", works_on::all_blocks, ranked(axis, 2, 1, 7, 7, lowest));
    compare("FILTSEP_MAX -c " + name + "3 0-3 0-6", works_on::clip_box, ranked(axis, 3, 1, 3, 6, highest));
    compare("FILTSEP_MEDIAN " + name + "1", works_on::all_blocks, ranked(axis, 1, 1, 7, 7, middle));
    compare("FILTSEP_MEDIAN " + name + "20 0-2", works_on::all_blocks, ranked(axis, 20, 1, 2, 7, middle));
    for (const double rank : {0.001, 0.37, 0.8, 3.0}) {
      compare("FILTSEP_GAUSSRANK " + name + "1.3 4 " + std::to_string(rank) + " 0-5", works_on::all_blocks,
              ranked(axis, 4, 1.3, 5, 7, [=](const auto& w) { return share(w, rank); }));
    }
    compare("FILTSEP_GAUSSRANK " + name + "0.3 9 1", works_on::all_blocks, ranked(axis, 9, 1, 7, 7, highest));
  }
}

TEST_CASE("edges become steeper") {
  const staged_module module("command", "tagtone");
  const marking_sets world;
  for (int half_axis = 0; half_axis < 6; ++half_axis) {
    const int axis = half_axis / 2, reach = 3;
    const int low = half_axis % 2 ? 70 : 20, high = half_axis % 2 ? 20 : 70;
    const std::string direction = {"xyz"[axis], half_axis % 2 ? '-' : '+'};
    compare("FILTSEP_STEEPEN " + direction + " 3 20 70", works_on::first_block, [=](plain_block& block) {
      int64_t count = 0;
      for (size_t i = 0; i < block.grey.size(); ++i) {  // lines grow with the index, along any axis
        int lowest[2] = {65535, 65535}, highest[2] = {0, 0};
        for (int k = -reach; k <= reach; ++k) {
          const auto at = block.along(axis, i, k);
          for (const int side : {0, 1}) {
            if (!at || (side == 0 ? k > 0 : k < 0)) continue;
            lowest[side] = std::min<int>(lowest[side], block.grey[*at]);
            highest[side] = std::max<int>(highest[side], block.grey[*at]);
          }
        }
        const int v = block.grey[i];
        if (low < high) {
          if (lowest[0] >= low || highest[1] <= high) continue;
          block.grey[i] = static_cast<uint16_t>(highest[1] - v < v - lowest[0] ? highest[1] : lowest[0]);
        } else {
          if (highest[0] <= low || lowest[1] >= high) continue;
          block.grey[i] = static_cast<uint16_t>(highest[0] - v < v - lowest[1] ? highest[0] : lowest[1]);
        }
        ++count;
      }
      return count;
    });
  }
}
