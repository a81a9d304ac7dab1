// Filters along lines and in boxes on a volume of 512 x 512 x 256 voxels, beside the plain way to do the
// same.
//
//   bench_line_filters [WORKERS [TEXT]]    measures what has the text in its name
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "bench/timing.h"
#include "core/global_state.h"
#include "core/parallel.h"
#include "language/command.h"
#include "processing/filter_weights.h"
#include "tests/support/staged_module.h"
#include "volume/sets.h"
#include "volume/voxels.h"

constexpr int width = 512, height = 512, depth = 256;

static std::string only;
static std::vector<uint16_t> start;
static voxels<uint16_t> grey;

static void measure(const std::string& what, int runs, const std::function<void()>& step) {
  if (what.find(only) == std::string::npos) return;
  const run_times best = best_of(runs, step, [] { std::copy(start.begin(), start.end(), grey.data); });
  printf("%-45s %9.1f ms, %9.1f ms on each of 8 cores\n", what.c_str(), best.wall, best.processor / 8);
  fflush(stdout);
}

static void measure_command(const std::string& line) {
  measure(line, 5, [&] {
    scoped_context context;
    std::string words = line.substr(line.find(' ') + 1);
    if (!command_do_action(&global_state.command, line.substr(0, line.find(' ')).c_str(), words.data(),
                           &context))
      std::abort();
  });
}

// Line by line, one voxel after the other: compute(line, i) from a copy of the line.
template <class Compute>
static void plain_lines(int axis, const Compute& compute) {
  const size_t steps[] = {1, width, size_t{width} * height};
  const int sizes[] = {width, height, depth}, length = sizes[axis];
  const int outer = axis == 2 ? 1 : 2, inner = axis == 0 ? 1 : 0;  // the other two axes
  parallel_slabs(sizes[outer], [&](int64_t first, int64_t last, int) {
    std::vector<uint16_t> line(length);
    for (int64_t i = first; i < last; ++i) {
      for (int j = 0; j < sizes[inner]; ++j) {
        uint16_t* const begin = grey.data + i * steps[outer] + j * steps[inner];
        for (int n = 0; n < length; ++n) line[n] = begin[n * steps[axis]];
        for (int n = 0; n < length; ++n) begin[n * steps[axis]] = compute(line, n);
      }
    }
  });
}

static void plain_median(int axis, int size) {
  plain_lines(axis, [=](const std::vector<uint16_t>& line, int i) {
    uint16_t window[201];
    int count = 0;
    for (int k = std::max(i - size, 0); k <= std::min<int>(i + size, line.size() - 1); ++k)
      window[count++] = line[k];
    std::nth_element(window, window + count / 2, window + count);
    return window[count / 2];
  });
}

static void plain_similar(int axis, double sigma, double sigma_grey) {
  const std::vector<double> differences = filter_weights(weight_shape::GAUSSIAN, sigma_grey, 65535);
  const int reach = static_cast<int>(2 * sigma);
  const std::vector<double> offsets = filter_weights(weight_shape::GAUSSIAN, sigma, reach);
  plain_lines(axis, [&](const std::vector<uint16_t>& line, int i) {
    double weights = 0, sum = 0;
    for (int k = std::max(i - reach, 0); k <= std::min<int>(i + reach, line.size() - 1); ++k) {
      const double weight = offsets[k - i + reach] * differences[line[i] - line[k] + 65535];
      weights += weight;
      sum += weight * line[k];
    }
    return static_cast<uint16_t>(std::lround(sum / weights));
  });
}

// With tables of all weights.
static void plain_cubes(std::vector<uint16_t>* result) {
  const std::vector<double> differences = filter_weights(weight_shape::GAUSSIAN, 100, 65535);
  const std::vector<double> offsets = filter_weights(weight_shape::GAUSSIAN, 1, 2);
  parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
    for (int z = static_cast<int>(first); z < last; ++z) {
      for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
          double weights = 0, sum = 0;
          const int centre = grey(x, y, z);
          for (int k = std::max(z - 2, 0); k <= std::min(z + 2, depth - 1); ++k) {
            for (int j = std::max(y - 2, 0); j <= std::min(y + 2, height - 1); ++j) {
              const double row = offsets[k - z + 2] * offsets[j - y + 2];
              for (int i = std::max(x - 2, 0); i <= std::min(x + 2, width - 1); ++i) {
                const int value = grey(i, j, k);
                const double weight = row * offsets[i - x + 2] * differences[centre - value + 65535];
                weights += weight;
                sum += weight * value;
              }
            }
          }
          (*result)[(size_t{height} * z + y) * width + x] = static_cast<uint16_t>(std::lround(sum / weights));
        }
      }
    }
  });
}

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  if (argc > 2) only = argv[2];
  const staged_module tagtone("command", "tagtone"), kvf("command", "kvf");
  voxelfield volume{};
  volume.dimensions = 3;
  volume.size = volume.clip.max = {{width, height, depth, 1, 1, 1, 1, 1}};
  curvoxelfield = &volume;
  for (const char* name : {"Norm", "Class", "Depth"}) {
    extrafield_add(&volume.fields,
                   extrafield_alloc_3d_s3(name, *name == 'N' ? EF_U16 : EF_U8, width, height, depth));
  }
  grey = volume_block<uint16_t>(&volume, "Norm");
  start.resize(grey.size());
  std::minstd_rand random(1);
  for (size_t i = 0; i < start.size(); ++i) {
    const size_t row = i / width, slice = row / height;
    const auto x = static_cast<double>(i % width), y = static_cast<double>(row % height),
               z = static_cast<double>(slice);
    const double texture = std::sin(x * 0.09) * std::sin(y * 0.08 + z * 0.03) * std::cos(z * 0.11);
    start[i] = static_cast<uint16_t>((texture > 0 ? 1400 : 900) + random() % 128);
  }

  std::vector<uint16_t> result(start.size());
  measure("a plain copy", 5, [&] { std::copy_n(grey.data, result.size(), result.begin()); });
  measure("minimum along x, y and z", 5, [] {
    for (const char* axis : {"x 5", "y 5", "z 5"}) {
      scoped_context context;
      std::string words = axis;
      command_do_action(&global_state.command, "FILTSEP_MIN", words.data(), &context);
    }
  });
  for (const char* const axis : {"x", "y", "z"}) measure_command(std::string("FILTSEP_MIN ") + axis + " 5");
  for (const int size : {5, 20}) {
    for (const int axis : {0, 1, 2}) {
      const std::string words = std::string(1, "xyz"[axis]) + " " + std::to_string(size);
      measure_command("FILTSEP_MEDIAN " + words);
      if (axis != 1) measure("plain median " + words, 1, [=] { plain_median(axis, size); });
    }
  }
  measure_command("FILTSEP_GAUSSRANK y 2 10 0.5");
  measure_command("FILTSEP_STEEPEN y+ 5 1000 1300");
  for (const int axis : {0, 1, 2}) {
    const std::string name(1, "xyz"[axis]);
    measure_command("KVFS " + name + " 2 100");
    measure("plain KVFS " + name, 1, [=] { plain_similar(axis, 2, 100); });
  }
  measure_command("KVFPN y 2 100");
  measure_command("KVFSAC y 5 100");
  measure_command("FILTB_KVF 1 1 1 100");
  measure("plain box of 5 x 5 x 5", 1, [&] { plain_cubes(&result); });
  measure_command("FILTB_NLD 1 1 1 100");
  measure_command("FILTB_NLC 1 1 1 100");
  extrafield_del_all(&volume.fields);
}
