#include "processing/distance.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

#include "core/global_state.h"

namespace {

struct seed {
  int x, y, z;
};

int nearest(const std::vector<seed>& seeds, int x, int y, int z) {
  int best = 255;
  for (const seed& s : seeds) {
    best = std::min(best, std::max({std::abs(s.x - x), std::abs(s.y - y), std::abs(s.z - z)}));
  }
  return best;
}

}  // namespace

TEST_CASE("a distance map holds the chessboard distance to the nearest seed") {
  const struct {
    int width, height, slices, seeds;
  } cases[] = {
      {1, 1, 1, 0},   {1, 1, 1, 1},   {5, 4, 3, 0},    {7, 1, 1, 1},      {1, 9, 2, 1},
      {1, 1, 40, 2},  {70, 13, 9, 3}, {64, 20, 17, 2}, {130, 31, 33, 40}, {300, 3, 5, 1},
      {3, 290, 2, 1}, {2, 3, 600, 1}, {65, 66, 67, 5},
  };
  std::mt19937 random(1);
  const int before = global_config.threads;
  for (const auto& c : cases) {
    std::vector<seed> seeds(c.seeds);
    for (seed& s : seeds) {
      s = {static_cast<int>(random() % c.width), static_cast<int>(random() % c.height),
           static_cast<int>(random() % c.slices)};
    }
    const auto index = [&](int x, int y, int z) {
      return (static_cast<size_t>(z) * c.height + y) * c.width + x;
    };
    std::vector<uint8_t> marks(index(0, 0, c.slices), 1);
    for (const seed& s : seeds) marks[index(s.x, s.y, s.z)] = 0;
    std::vector<uint8_t> expected(marks.size());
    for (int z = 0; z < c.slices; ++z) {
      for (int y = 0; y < c.height; ++y) {
        for (int x = 0; x < c.width; ++x) {
          expected[index(x, y, z)] = static_cast<uint8_t>(nearest(seeds, x, y, z));
        }
      }
    }
    for (const int workers : {0, 1, 3, 8}) {
      CAPTURE(c.width);
      CAPTURE(c.slices);
      CAPTURE(workers);
      global_config.threads = workers;
      std::vector<uint8_t> map = marks;
      make_distance_map(map.data(), c.width, c.height, c.slices);
      CHECK(map == expected);
    }
  }
  global_config.threads = before;
}
