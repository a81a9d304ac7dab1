// The distance map of a 512 x 512 x 256 volume beside one plain copy of it.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <random>

#include "bench/timing.h"
#include "core/big_memory.h"
#include "core/global_state.h"
#include "core/identifiers.h"
#include "processing/distance.h"

int main() {
  crc32_init(0xedb88320);
  constexpr int width = 512, height = 512, slices = 256;
  constexpr size_t count = size_t{width} * height * slices;
  auto* marks = static_cast<uint8_t*>(big_alloc(count));
  auto* map = static_cast<uint8_t*>(big_alloc(count));
  std::memset(marks, 1, count);
  for (int z = 0; z < slices; ++z) {  // a hollow ball, as skin and bone lie in a head
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const int dx = x - 256, dy = y - 256, dz = 2 * (z - 128);
        const int r = dx * dx + dy * dy + dz * dz;
        if (r > 150 * 150 && r < 156 * 156)
          marks[(size_t{static_cast<unsigned>(z)} * height + y) * width + x] = 0;
      }
    }
  }
  for (const int workers : {1, 8}) {
    global_config.threads = workers;
    const double copy = best_of(15, [&] { std::memcpy(map, marks, count); }).wall;
    const auto map_copy = [&] {
      std::memcpy(map, marks, count);
      make_distance_map(map, width, height, slices);
    };
    const double both = best_of(15, map_copy).wall;
    std::printf("%d workers: copy %.1f ms, map %.1f ms\n", workers, copy, both - copy);
  }
}
