// Commands that find structures, on a volume of 512 x 512 x 256 voxels with bright tubes in noise.
//
//   bench_structures [WORKERS [TEXT]]    measures what has the text in its name
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "core/global_state.h"
#include "language/command.h"
#include "tests/support/staged_module.h"
#include "volume/placement.h"
#include "volume/sets.h"
#include "volume/voxels.h"

constexpr int width = 512, height = 512, depth = 256;

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  const std::string only = argc > 2 ? argv[2] : "";
  sets_init();
  vec_init();
  const staged_module surgery("command", "surgery"), experimental("command", "experimental"),
      field("command", "field");
  const ef_vector size = {{width, height, depth, 1, 1, 1, 1, 1}};
  voxelfield* const volume = voxelfield_create("bench", &size, 3, 0);
  const voxels<uint16_t> grey = volume_block<uint16_t>(volume, "Norm");
  const voxels<uint8_t> classes = volume_block<uint8_t>(volume, "Class");
  std::mt19937 random(1);
  std::vector<uint8_t> start(classes.size());
  for (int z = 0; z < depth; ++z) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        // Tubes along z in a grid, in tissue that fills a cylinder.
        const bool tube = std::hypot(x % 64 - 32, y % 64 - 32) < 4;
        const bool tissue = std::hypot(x - width / 2.0, y - height / 2.0) < 240;
        grey(x, y, z) = static_cast<uint16_t>((tube ? 1400 : tissue ? 1000 : 0) + random() % 50);
        start[&classes(x, y, z) - classes.data] = tube ? 2 : tissue ? 1 : 0;
      }
    }
  }
  const std::string lines[] = {
      "FIND_COG 256 256 128 9",
      "FIND_CLOSEST 256 256 128 0 0 0 9",
      "FIND_MOMENTS 1,2",
      "FIND_MOMENTS -g 1,2",
      "FINDG_COG 256 256 128 200 200 100",
      "FIND_DG_ADJPATCHES 2 9 1 2 1000000 -1",
      "MEASURE_CURVELEN 32 32 0 32 32 255 10 9",
      "MARKCG_LINE -c 0-2 9 -100 5",
      "MARKCG_LINE -c 0-2 9 -100 20",
      "LOWCOMP x 2 1 9,10",
      "LOWCOMP z 0-2 1 9,10",
      "FINDFORK3 3 2 9 10 15",
      "FIELD_HATOP Norm 10 300",
  };
  for (const std::string& line : lines) {
    if (line.find(only) == std::string::npos) continue;
    double best = 1e300;
    for (int run = 0; run < 3; ++run) {
      std::ranges::copy(start, classes.data);
      scoped_context context;
      const size_t name = line.find(' ');
      std::string arguments = line.substr(name + 1);
      const auto begin = std::chrono::steady_clock::now();
      command_do_action(&global_state.command, line.substr(0, name).c_str(), arguments.data(), &context);
      const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - begin;
      best = std::min(best, time.count());
    }
    printf("%-45s %9.1f ms\n", line.c_str(), best);
    fflush(stdout);
  }
  voxelfield_destroy(volume);
}
