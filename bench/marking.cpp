// Marking commands on a volume of 512 x 512 x 256 voxels, beside plain ways and libraries that do the same.
//
//   bench_marking [WORKERS [TEXT]]             measures what has the text in its name
//   bench_marking WORKERS DATA COMMAND...      measures these command lines; DATA is one of:
//     body     a body with holes, and the specks that a threshold leaves
//     full     all voxels in class 1
//     noise    classes 0 and 1 at random
//     plates   every other slice in class 1
//     surface  class 33 where air meets the body, with its normals
//     lattice  lines of class 1 that touch nowhere
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#if __has_include(<CImg.h>)
#define cimg_display 0
#include <CImg.h>
#endif

#include "bench/timing.h"
#include "core/global_state.h"
#include "core/paths.h"
#include "core/vectors.h"
#include "language/command.h"
#include "tests/support/captured.h"
#include "tests/support/staged_module.h"
#include "view/view.h"
#include "volume/placement.h"
#include "volume/sets.h"
#include "volume/voxels.h"

constexpr int width = 512, height = 512, depth = 256;

static std::string only;
static std::vector<uint8_t> start;  // the classes before each command
static voxels<uint8_t> classes;

template <class Prepare, class Step>
static void measure(const std::string& what, Prepare prepare, Step step) {
  const run_times best = best_of(11, step, prepare);
  printf("%-50s %8.2f ms, %8.2f ms of all processors\n", what.c_str(), best.wall, best.processor);
  fflush(stdout);
}

static bool wanted(const std::string& what) { return what.find(only) != std::string::npos; }

static void measure_command(const std::string& name, const std::string& args) {
  captured replies;
  measure(
      name + " " + args, [] { std::copy(start.begin(), start.end(), classes.data); },
      [&] {
        scoped_context context;
        context.reply = &replies;
        std::string words = args;
        if (!command_do_action(&global_state.command, name.c_str(), words.data(), &context)) std::abort();
      });
  const std::string text = replies.take();
  if (text[0] != '3') printf("  %s", text.substr(0, text.find('\n') + 1).c_str());
}

static void measure_copy() {
  std::vector<uint8_t> copy(start.size());
  measure(
      "a plain copy of the classes", [] {}, [&] { memcpy(copy.data(), start.data(), start.size()); });
}

static void measure_scipy() {
  const std::string file = std::filesystem::temp_directory_path() / ("marking." + std::to_string(getpid()));
  std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(start.data()), start.size());
  const std::string sizes =
      std::to_string(depth) + " " + std::to_string(height) + " " + std::to_string(width);
  if (system(("/usr/bin/python3 " BENCH_FOLDER "/marking_scipy.py " + file + " " + sizes).c_str()) != 0) {
    puts("  (scipy is not installed)");
  }
  std::filesystem::remove(file);
}

static void measure_cimg(int x, int y, int z) {
#ifdef cimg_version
  cimg_library::CImg<uint8_t> picture(width, height, depth);
  const uint8_t color = 2;
  measure(
      "  the same with CImg", [&] { std::copy(start.begin(), start.end(), picture.data()); },
      [&] { picture.draw_fill(x, y, z, &color, 1, 0, true); });
#endif
}

// The class of a voxel in other data than a body.
static int other_class(const std::string& data, int x, int y, int z, std::minstd_rand& random) {
  if (data == "full") return 1;
  if (data == "noise") return random() >> 8 & 1;
  if (data == "plates") return z & 1;
  if (data == "lattice") return (x & 1) == 0 && (y & 1) == 0;
  printf("no such data: %s\n", data.c_str());
  exit(1);
}

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  if (argc > 2) only = argv[2];
  vec_init();
  const staged_module module("command", "tagsort"), reach("command", "tagreach"),
      surgery("command", "surgery"), experimental("command", "experimental"), tagtone("command", "tagtone"),
      kvf("command", "kvf");
  voxelfield volume{};
  volume.dimensions = 3;
  volume.size = volume.clip.max = {{width, height, depth, 1, 1, 1, 1, 1}};
  for (int i = 0; i < 3; ++i) volume.v2w[4 * i] = volume.scale[i] = 1;
  zt_strncpy(volume.name, "bench", sizeof volume.name);
  curvoxelfield = &volume;
  view_create_view("Main", 0);
  view_set_current(viewroot);
  for (const char* name : {"Norm", "Class", "Depth"}) {
    extrafield_add(&volume.fields,
                   extrafield_alloc_3d_s3(name, *name == 'N' ? EF_U16 : EF_U8, width, height, depth));
  }
  classes = volume_block<uint8_t>(&volume, "Class");
  const auto grey = volume_block<uint16_t>(&volume, "Norm");

  // A body with holes, and the specks that a threshold leaves.
  start.resize(classes.size());
  std::minstd_rand random(1);
  for (int z = 0; z < depth; ++z) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const double dx = (x - 256) / 230.0, dy = (y - 256) / 180.0;
        const double texture = std::sin(x * 0.09) * std::sin(y * 0.08 + z * 0.03) * std::cos(z * 0.11);
        const bool body = dx * dx + dy * dy < 1;
        const size_t i = (static_cast<size_t>(z) * height + y) * width + x;
        grey.data[i] = static_cast<uint16_t>(body ? 1000 + 400 * texture + random() % 64 : 20);
        start[i] = (body && texture > -0.05) || random() % 500 == 0;
      }
    }
  }
  if (argc > 3) {
    if (only == "surface") {
      std::ranges::transform(start, classes.data, [](uint8_t inside) { return 2 * inside; });
      scoped_context context;
      std::string words = "33";
      command_do_action(&global_state.command, "NORM", words.data(), &context);
      std::copy_n(classes.data, start.size(), start.begin());
    }
    for (size_t i = 0; only != "body" && only != "surface" && i < start.size(); ++i) {
      const int column = static_cast<int>(i % width), row = static_cast<int>(i / width % height);
      start[i] =
          static_cast<uint8_t>(other_class(only, column, row, static_cast<int>(i / width / height), random));
    }
    for (int i = 3; i < argc; ++i) {
      const std::string line = argv[i];
      const size_t end = std::min(line.find(' '), line.size());
      measure_command(line.substr(0, end), line.substr(std::min(end + 1, line.size())));
    }
    extrafield_del_all(&volume.fields);
    return 0;
  }
  const auto inside =
      std::search_n(start.begin() + start.size() / 2, start.end(), 20, 1) - start.begin() + 10;
  const int x = static_cast<int>(inside % width), y = static_cast<int>(inside / width % height),
            z = static_cast<int>(inside / width / height);
  const std::string seed = std::to_string(x) + " " + std::to_string(y) + " " + std::to_string(z);

  if (wanted("copy")) measure_copy();
  if (wanted("remark")) {
    measure_command("MARKCC", "1 2");
    measure_command("MARKCG", "1100 65535 0 1");
  }
  if (wanted("areas")) {
    measure_command("MARKCC_SIZE", "100 1 2 3");
    measure_scipy();
    measure_command("MARKCC_SIZE2D", "z 100 1 2 3");
    measure_command("MARKCC_SIZE2D", "x 100 1 2 3");
  }
  if (wanted("dilate")) {
    measure_command("MARKCC_DILATE", "5 1 1");
    measure_command("MARKCC_DILATE", "5 1 2-3");  // line by line
  }
  if (wanted("fill")) {
    measure_command("MARKCC_CONNECTED", seed + " 2 1");
    measure_cimg(x, y, z);
    measure_command("MARKCC_CONNECTED", "-t 40 " + seed + " 2 1");
    measure_command("MARKCC_CONNECTED", seed + " 2 1 100");  // layer by layer
    measure_command("MARKCC_CONNECTED", seed + " 2 1 100000");
  }
  if (wanted("borders")) {
    measure_command("MARKCC_BORDER", "1 2");
    measure_command("MARKCC_MOST", "0-1 0-1");
    measure_command("MARKCC_KILLSIDE", "x 1 2 3 2");
    measure_command("MARKCC_KILLSIDE", "z 1 2 3 2");
    measure_command("MARKCC_FLOOD", "3 1 0");
    measure_command("MARKCC_FLOOD", "100000 1 0");
    measure_command("MARKCC_FLOOD", "100000 1-2 0");  // in the order of a queue
  }
  if (wanted("profiles")) {
    measure_command("MARKCG_NEARBY", "1400 65535 5 0-1 2");
    measure_command("MARKCG_NEARBY", "1400 65535 20 0-1 2");
    measure_command("MARKCG_RAMP", "0-1 2 5 5 5");
    measure_command("MARKCG_GRAD", "0-1 2 20 200 1 0 0 0 30");
    measure_command("MARKCG_RIDGE", "0-1 2 10 100");
    measure_command("MARKCG_FILL_NLCP", seed + " 5 -1 2.5 100 0.5");
  }
  if (wanted("shapes")) {
    measure_command("MARKC_CUBE", "i 50 50 50 400 400 200 0-2 3");
    measure_command("MARKC_SPHERE", "i 256 256 128 200 200 100 0-2 3");
    measure_command("MARKC_CUTSPHERE", "256 256 128 3 250");
    measure_command("MARKC_CUTSPHERE", "256 256 128 3 5");
    measure_command("MARKC_CUTSPHERE_INVIEW", "256 256 128 200 200 100 0-2 3");
    measure_command("MARKC_CUTSPHERE_INVIEW", "256 256 128 5 5 5 0-2 3");
    measure_command("MARKC_PLANE", "256 256 128 1 2 3 -50 50 3 0-2");
    measure_command("MARKC_PLANE2", "256 256 128 1 2 3 3 0-2");
  }
  if (wanted("queries")) {
    measure_command("CLASS_HISTOGRAM", "");
    measure_command("GET_DIAMETER", "1");
  }
  if (wanted("skeleton")) measure_command("MARKCC_TOPOSKEL", "1 2");  // writes syndromes.dat here
  if (wanted("hulls")) {
    measure_command("MARKCC_HULL", "2 2 2 1 2 0");
    measure_command("MARKCC_HULL", "5 5 5 1 2 0");
    measure_command("MARKCC_HULL2D", "z 1 0 2");
  }
  extrafield_del_all(&volume.fields);
}
