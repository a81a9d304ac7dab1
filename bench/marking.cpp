// Marking commands on a volume of 512 x 512 x 256 voxels, beside the plain way and libraries that do the
// same.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <random>
#include <string>

#include "core/command.h"
#include "core/global_state.h"
#include "tests/support/staged_module.h"
#include "volume/sets.h"
#include "volume/voxels.h"

constexpr int width = 512, height = 512, depth = 256;

static std::string only;  // measure what has this in its name

// The best of several runs, in milliseconds. `prepare` is not measured.
template <class Prepare, class Step>
static void measure(const std::string& what, Prepare prepare, Step step) {
  if (what.find(only) == std::string::npos) return;
  double best = 1e300, cpu = 1e300;
  for (int run = 0; run < 15; ++run) {
    prepare();
    const auto start = std::chrono::steady_clock::now();
    const clock_t before = clock();
    step();
    cpu = std::min(cpu, 1000.0 * static_cast<double>(clock() - before) / CLOCKS_PER_SEC);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  printf("%-50s %8.2f ms, %8.2f ms of all processors\n", what.c_str(), best, cpu);
}

static void run(const std::string& name, std::string args) {
  scoped_context context;
  if (!command_do_action(&global_state.command, name.c_str(), args.data(), &context)) std::abort();
}

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  if (argc > 2) only = argv[2];
  const staged_module module("command", "tagsort");
  voxelfield volume{};
  volume.dimensions = 3;
  volume.size = volume.clip.max = {{width, height, depth, 1, 1, 1, 1, 1}};
  curvoxelfield = &volume;
  for (const char* name : {"Norm", "Class", "Depth"}) {
    extrafield_add(&volume.fields,
                   extrafield_alloc_3d_s3(name, *name == 'N' ? EF_U16 : EF_U8, width, height, depth));
  }
  const auto classes = volume_block<uint8_t>(&volume, "Class");
  const auto grey = volume_block<uint16_t>(&volume, "Norm");

  // A body with bones, vessels and air in it, and the specks that a threshold leaves.
  std::vector<uint8_t> start(classes.size());
  std::minstd_rand random(1);
  for (int z = 0; z < depth; ++z) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const double dx = (x - 256) / 230.0, dy = (y - 256) / 180.0;
        const double r = dx * dx + dy * dy;
        const double texture = std::sin(x * 0.09) * std::sin(y * 0.08 + z * 0.03) * std::cos(z * 0.11);
        const size_t i = (static_cast<size_t>(z) * height + y) * width + x;
        grey.data[i] = static_cast<uint16_t>(r > 1 ? 20 : 1000 + 400 * texture + random() % 64);
        start[i] = (r < 1 && texture > -0.05) || random() % 500 == 0;
      }
    }
  }
  const auto reset = [&] { std::copy(start.begin(), start.end(), classes.data); };
  printf("%td voxels of class 1\n", std::count(start.begin(), start.end(), 1));

  std::vector<uint8_t> copy(start.size());
  measure(
      "a plain copy of the classes", [] {}, [&] { memcpy(copy.data(), start.data(), start.size()); });
  measure("MARKCC", reset, [] { run("MARKCC", "1 2"); });
  measure("MARKCG", reset, [] { run("MARKCG", "1100 65535 0 1"); });
  measure("MARKCC_SIZE", reset, [] { run("MARKCC_SIZE", "100 1 2 3"); });
  measure("MARKCC_SIZE2D z", reset, [] { run("MARKCC_SIZE2D", "z 100 1 2 3"); });
  measure("MARKCC_SIZE2D x", reset, [] { run("MARKCC_SIZE2D", "x 100 1 2 3"); });
  measure("MARKCC_DILATE by 5", reset, [] { run("MARKCC_DILATE", "5 1 2"); });
  measure("MARKCC_DILATE by 5 into two classes", reset, [] { run("MARKCC_DILATE", "5 1 2-3"); });

  // From where there is more than a speck.
  const auto row = std::search_n(start.begin() + start.size() / 2, start.end(), 20, 1) - start.begin() + 10;
  const std::string seed = std::to_string(row % width) + " " + std::to_string(row / width % height) + " " +
                           std::to_string(row / width / height);
  measure("MARKCC_CONNECTED", reset, [&] { run("MARKCC_CONNECTED", seed + " 2 1"); });
  measure("MARKCC_CONNECTED by 1000 steps", reset, [&] { run("MARKCC_CONNECTED", seed + " 2 1 1000"); });
  measure("MARKCC_CONNECTED by grey steps", reset, [&] { run("MARKCC_CONNECTED", "-t 40 " + seed + " 2 1"); });
  printf("%td voxels filled\n", std::count(classes.data, classes.data + classes.size(), 2));
  extrafield_del_all(&volume.fields);
}
