// Commands that look at how voxels lie together, on volumes of 512 x 512 x 256 voxels: bright tubes in noise,
// a head, and classes by chance, which are as bad as a volume can be.
//
//   bench_structures [WORKERS [TEXT]]    measures what has the text in its name
#include <unistd.h>

#include <fcntl.h>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "core/global_state.h"
#include "core/parallel.h"
#include "language/command.h"
#include "objects/nurb.h"
#include "tests/support/head_phantom.h"
#include "tests/support/staged_module.h"
#include "volume/placement.h"
#include "volume/sets.h"
#include "volume/voxels.h"

constexpr int width = 512, height = 512, depth = 256;

struct voxel_values {
  int grey;
  uint8_t kind, patch;
};

// Tubes along z in a grid, in tissue that fills a cylinder.
static voxel_values tubes(int x, int y, int z, uint32_t noise) {
  const bool tube = std::hypot(x % 64 - 32, y % 64 - 32) < 4;
  const bool tissue = std::hypot(x - width / 2.0, y - height / 2.0) < 240;
  const auto patch = static_cast<uint8_t>(z / 16);
  if (tube) return {1400 + static_cast<int>(noise % 50), 2, patch};
  return {(tissue ? 1000 : 0) + static_cast<int>(noise % 50), static_cast<uint8_t>(tissue), patch};
}

// Tissue is class 2, in air of class 0; vessels are 3, bones 1. The patches are 16 voxels wide.
static voxel_values head(int x, int y, int z, uint32_t) {
  constexpr double edge = 250;
  const phantom::sample sample =
      phantom::at({((x + 0.5) / width - 0.5) * edge, ((y + 0.5) / height - 0.5) * edge,
                   ((z + 0.5) / depth - 0.5) * edge});
  const int kind = sample.kind == phantom::AIR      ? 0
                   : sample.kind == phantom::VESSEL ? 3
                   : sample.kind == phantom::BONE   ? 1
                                                    : 2;
  return {x / 16 + y / 16 * 32, static_cast<uint8_t>(kind), static_cast<uint8_t>(z / 16)};
}

static voxel_values chance(int, int, int, uint32_t noise) {
  return {static_cast<int>(noise >> 16), static_cast<uint8_t>(noise % 3), static_cast<uint8_t>(noise >> 8)};
}

struct scene {
  const char* name;
  voxel_values (*values)(int x, int y, int z, uint32_t noise);
  std::vector<std::string> lines;
};

// %d is a file that forgets what is written.
static const scene scenes[] = {
    {"tubes",
     tubes,
     {
         "FIND_COG 256 256 128 9",
         "FIND_CLOSEST 256 256 128 0 0 0 9",
         "FIND_MOMENTS 1,2",
         "FIND_MOMENTS -g 1,2",
         "FINDG_COG 256 256 128 200 200 100",
         "FIND_NEIGHBOURS 32 32 128 2 9 1 %d",
         "FIND_DG_NEIGHBOURS 2 %d",
         "FIND_DG_ADJPATCHES 2 9 1 2 2 %d",
         "FIND_DG_ADJPATCHES 2 9 1 2 1000000 -1",
         "FIND_DG_ADJPATCHES 2 9 2 20 2 %d",
         "MEASURE_CURVELEN 32 32 0 32 32 255 10 9",
         "MARKCG_LINE -c 0-2 9 -100 5",
         "MARKCG_LINE -c 0-2 9 -100 20",
         "LOWCOMP x 2 1 9,10",
         "LOWCOMP z 0-2 1 9,10",
         "FINDFORK2 2 9",
         "FINDFORK3 3 2 9 10 15",
         "FINDFORK3 3 1 9 10 15",
         "FIELD_HATOP Norm 10 300",
         "MARKCC_TOPOSKEL 2 9",
         "FILTSEP_STEEPEN x- 5 1000 1400",
         "FILTSEP_STEEPEN z- 30 1000 1400",
         "NORM 3 2 4",
         "NORM 3 20 80",
     }},
    {"head",
     head,
     {
         "NORM 4 2 4",
         "NORM 4 5 10",
         "NORM 4 10 20",
         "NORM 4 20 80",
         "NORM2 1 2 10 20",
         "NORM2 2 2 10 20",
         "MARKCC_TOPOSKEL 3 9",
         "MARKCC_TOPOSKEL 1 9",
         "MARKCC_TOPOSKEL 2 9",
         "FINDFORK3 3 3 9 10 15",
         "FINDFORK3 3 1 9 10 15",
         "FINDFORK3 3 2 9 10 15",
         "FIND_NEIGHBOURS 256 256 128 2 9 1 %d",
         "FIND_DG_NEIGHBOURS 1 %d",
         "FIND_DG_NEIGHBOURS 1-3 %d",
         "FIND_DG_NEIGHBOURS 1-3 -1",
         "FIND_DG_ADJPATCHES 1 9 1 2 2 %d",
         "FIND_DG_ADJPATCHES 1-3 9 1-3 1 2 %d",
         "FIND_DG_ADJPATCHES 1-3 9 1-3 20 2 %d",
         "PROJECT_TO_FIELD picture 0 0 0 0 0 255 512 0 0 0 512 0 256 512 512",
         "PROJECT_TO_FIELD -M picture 0 0 0 300 300 255 512 0 0 0 512 0 1000 512 512",
         "PROJECT_TO_FIELD -D 300 picture 0 0 0 0 0 255 512 0 0 0 512 0 1000 512 512",
         "NURB_MARK solid4 0-3 9",
         "NURB_MARK solid20 0-3 9",
         "NURB_MARK solid60 0-3 9",
         "NURB_MARK -s 2 solid20 0-3 9",
         "NURB_MARK -l 3 solid20 0-3 9",
     }},
    {"chance",
     chance,
     {
         "NORM 4 2 4",
         "NORM 4 10 20",
         "NORM 4 20 80",
         "NORM2 1 2 10 20",
         "MARKCC_TOPOSKEL 1 9",
         "MARKCC_TOPOSKEL 0-1 9",
         "FINDFORK2 1 9",
         "FINDFORK3 3 1 9 10 15",
         "FIND_NEIGHBOURS 256 256 128 0-1 9 2 %d",
         "FIND_DG_NEIGHBOURS 1 -1",
         "FIND_DG_NEIGHBOURS 0-2 -1",
         "FIND_DG_ADJPATCHES 1 9 2 1 1000000 -1",
         "FILTSEP_STEEPEN y- 30 20000 40000",
     }},
};

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  const std::string only = argc > 2 ? argv[2] : "";
  sets_init();
  vec_init();
  const staged_module surgery("command", "surgery"), experimental("command", "experimental"),
      field("command", "field"), tagsort("command", "tagsort"), tagtone("command", "tagtone"),
      objects("command", "scene");
  const std::string nowhere = std::to_string(open("/dev/null", O_WRONLY | O_CLOEXEC));
  std::filesystem::current_path(std::filesystem::temp_directory_path());  // for what commands store
  const ef_vector size = {{width, height, depth, 1, 1, 1, 1, 1}};
  voxelfield* const volume = voxelfield_create("bench", &size, 3, 0);
  const int32_t picture[] = {512, 512};
  extrafield_add(&volume->fields, extrafield_alloc_dim("picture", EF_S32, 2, 2, picture));
  std::vector<std::unique_ptr<nurb>> solids;
  for (const int count : {4, 20, 60}) {
    const int knots[] = {count + 4, count + 4, count + 4}, points[] = {count, count, count};
    nurb* const solid = solids.emplace_back(nurb_alloc(3, knots, points)).get();
    snprintf(solid->id, sizeof solid->id, "solid%d", count);
    nurb_transform(solid, {{4, 2, 0, -2, 4, 0, 0, 0, 2.5}, {100, 3, 3}});
    nurb_add(solid);
  }
  const voxels<uint16_t> grey = volume_block<uint16_t>(volume, "Norm");
  const voxels<uint8_t> classes = volume_block<uint8_t>(volume, "Class"),
                        patches = volume_block<uint8_t>(volume, "Depth");
  std::vector<uint8_t> first_classes(classes.size()), first_patches(classes.size());
  std::vector<uint16_t> first_grey(classes.size());
  for (const auto& [name, values, lines] : scenes) {
    const auto title = [&, scene_name = name](const std::string& line) {
      return scene_name + std::string(": ") + line;
    };
    if (std::ranges::none_of(
            lines, [&](const std::string& line) { return title(line).find(only) != std::string::npos; })) {
      continue;
    }
    parallel_slabs(depth, [&, value_at = values](int64_t first, int64_t last, int) {
      for (int z = static_cast<int>(first); z < last; ++z) {
        std::minstd_rand random(z + 1);
        for (int y = 0; y < height; ++y) {
          for (int x = 0; x < width; ++x) {
            const voxel_values at = value_at(x, y, z, static_cast<uint32_t>(random()) * 2654435769U >> 4);
            const size_t i = &classes(x, y, z) - classes.data;
            first_grey[i] = static_cast<uint16_t>(at.grey);
            first_classes[i] = at.kind;
            first_patches[i] = at.patch;
          }
        }
      }
    });
    for (const std::string& line : lines) {
      if (title(line).find(only) == std::string::npos) continue;
      double best = 1e300, processor = 1e300;  // the latter hardly depends on what else the machine does
      for (int run = 0; run < 3; ++run) {
        if (run && best > 10000) break;
        std::ranges::copy(first_grey, grey.data);
        std::ranges::copy(first_classes, classes.data);
        std::ranges::copy(first_patches, patches.data);
        scoped_context context;
        const size_t space = line.find(' ');
        std::string arguments = line.substr(space + 1);
        if (const size_t at = arguments.find("%d"); at != std::string::npos)
          arguments.replace(at, 2, nowhere);
        const auto begin = std::chrono::steady_clock::now();
        const std::clock_t before = std::clock();
        command_do_action(&global_state.command, line.substr(0, space).c_str(), arguments.data(), &context);
        processor = std::min(processor, 1000.0 * static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC);
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - begin;
        best = std::min(best, time.count());
      }
      printf("%-75s %9.1f ms, %9.1f ms of all processors\n", title(line).c_str(), best, processor);
      fflush(stdout);
    }
  }
  for (const auto& solid : solids) nurb_del(solid.get());
  voxelfield_destroy(volume);
}
