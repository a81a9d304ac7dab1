#include "processing/mask_fill.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <random>
#include <utility>
#include <vector>

#include "volume/field_testing.h"
#include "volume/sets.h"

namespace {

struct plain_fill {
  int width, height, depth;
  std::vector<uint8_t> classes;  // free ones are 1
  std::vector<size_t> layer;

  size_t index(const voxel_position& p) const { return (size_t(p.z) * height + p.y) * width + p.x; }
  void start(const voxel_position& seed) {
    if (std::exchange(classes[index(seed)], 2) == 1) layer.push_back(index(seed));
  }
  template <class Accepts>
  int64_t spread(const Accepts& accepts) {
    std::vector<size_t> next;
    for (const size_t i : layer) {
      const int x = int(i % width), y = int(i / width % height), z = int(i / width / height);
      for (int n = 0; n < 27; ++n) {
        const voxel_position to = {x + n % 3 - 1, y + n / 3 % 3 - 1, z + n / 9 - 1};
        if (to.x < 0 || to.x >= width || to.y < 0 || to.y >= height || to.z < 0 || to.z >= depth) continue;
        if (classes[index(to)] != 1 || !accepts(to)) continue;
        classes[index(to)] = 2;
        next.push_back(index(to));
      }
    }
    std::sort(next.begin(), next.end());
    layer = next;
    return static_cast<int64_t>(layer.size());
  }
};

}  // namespace

TEST_CASE("fills spread by layers, and what they keep is taken") {
  const int sizes[][3] = {{150, 20, 9}, {64, 3, 40}, {1, 1, 1}, {700, 60, 30}, {5000, 7, 5}};
  std::mt19937 random(1);
  for (const auto& size : sizes) {
    const int width = size[0], height = size[1], depth = size[2];
    CAPTURE(width);
    std::vector<uint8_t> classes(size_t(width) * height * depth);
    for (uint8_t& value : classes) value = random() % 3 != 0;
    const voxel_position seed = {width / 2, height / 2, depth / 2}, far = {width - 1, 0, 0};
    plain_fill start{width, height, depth, classes, {}};
    start.classes[start.index(seed)] = start.classes[start.index(far)] = 1;
    with_workers([&] {
      plain_fill plain = start;
      std::vector<uint8_t> before = plain.classes;
      const voxels<uint8_t> block = {before.data(), width, height, depth};
      sets_zero(SET_SCRATCH);
      sets[1] |= SET_SCRATCH;
      mask_fill fill(voxel_mask(block, SET_SCRATCH));
      CHECK(fill.start(seed));
      CHECK(!fill.start(seed));
      plain.start(seed);
      int64_t count = 1;
      for (int i = 0; i < 12; ++i) {
        if (i == 2 && fill.start(far)) ++count, plain.start(far);
        const auto accepts = [i](const voxel_position& p) {
          return i % 3 == 0 || (p.x + p.y + p.z) % 7 > i % 4;
        };
        const int64_t found = plain.spread(accepts);
        if (i % 3 == 0) {
          CHECK(fill.spread() == found);
        } else {
          std::atomic<int64_t> reached{0};
          const int64_t all = fill.reach_next();
          fill.each_reached([&](int, int, int, uint64_t voxels) { reached += std::popcount(voxels); });
          CHECK(reached == all);
          const int64_t taken = fill.take_reached([&](int word, int y, int z, uint64_t voxels) {
            for (int x = 0; x < 64; ++x) {
              if (!accepts({64 * word + x, y, z})) voxels &= ~(uint64_t{1} << x);
            }
            return voxels;
          });
          CHECK(taken == found);
        }
        count += found;
        std::vector<size_t> layer;
        fill.each_of_layer([&](const voxel_position& at) { layer.push_back(plain.index(at)); });
        CHECK(layer == plain.layer);
      }
      CHECK(fill.count() == count);
      fill.mark(block, class_change(uint8_t{2}));
      CHECK(before == plain.classes);

      fill.keep();
      CHECK(!fill.start(seed));
      CHECK(fill.taken().count() == 0);
      fill.mark(block, class_change(uint8_t{3}));  // it has nothing
      CHECK(before == plain.classes);
    });
  }
}
