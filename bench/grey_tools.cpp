// Medians, statistics and the back buffer on a volume of 512 x 512 x 256 voxels, beside a copy of its grey
// values. bench/grey_tools.py compares the commands with other programs.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

#include "bench/timing.h"
#include "core/global_state.h"
#include "core/identifiers.h"
#include "core/parallel.h"
#include "processing/grey_buffer.h"
#include "processing/histogram.h"
#include "processing/median.h"
#include "program/root_vars.h"
#include "volume/sets.h"

static void measure(const char* name, int rounds, const std::function<void()>& work) {
  const run_times best = best_of(rounds, work);
  printf("%-25s %8.1f ms, %8.1f ms on each of 8 cores\n", name, best.wall, best.processor / 8);
}

int main(int argc, char** argv) {
  crc32_init(0xedb88320);
  view_vars_init();
  const ef_vector size = {{512, 512, 256, 1, 1, 1, 1, 1}};
  voxelfield* const volume = voxelfield_create("bench", &size, 3, 0);
  if (!volume) return 1;
  const auto grey = volume_block<uint16_t>(volume, "Norm");
  const auto low = volume_block<uint8_t>(volume, "Class"), high = volume_block<uint8_t>(volume, "Depth");
  const voxels<const uint16_t> seen = {grey.data, grey.width, grey.height, grey.depth};
  const voxels<const uint8_t> classes = {low.data, low.width, low.height, low.depth};
  std::minstd_rand random;
  for (int z = 0; z < size[2]; ++z) {  // air around a ball with noise
    for (int y = 0; y < size[1]; ++y) {
      for (int x = 0; x < size[0]; ++x) {
        const int dx = x - 256, dy = y - 256, dz = 2 * (z - 128), r = dx * dx + dy * dy + dz * dz;
        grey(x, y, z) = static_cast<uint16_t>(r < 200 * 200 ? 1000 + random() % 200 + r / 100 : 0);
        low(x, y, z) = r < 200 * 200;
      }
    }
  }
  sets_zero(SET_SCRATCH);
  sets[1] |= SET_SCRATCH;
  std::vector<uint64_t> counts(grey_values);
  std::vector<uint16_t> copy(grey.size());
  const struct {
    const char* name;
    int rounds;
    std::function<void()> work;
  } jobs[] = {
      {"histogram", 15, [&] { grey_histogram(seen, {}, 0, counts.data()); }},
      {"histogram of a class", 15, [&] { grey_histogram(seen, classes, SET_SCRATCH, counts.data()); }},
      {"grey to back", 15, [&] { voxel_copy_grey_to_back(volume); }},
      {"back to grey", 15, [&] { voxel_copy_back_to_grey(volume, &ef_vector_null, &size); }},
      {"exchange", 15, [&] { voxel_xchg_grey_and_back(volume, &ef_vector_null, &size); }},
      {"mix", 5, [&] { voxel_mix_back_to_grey(volume, &ef_vector_null, &size, 0.3); }},
      {"median 1", 15, [&] { median_into_back(seen, low, high, {1}, "bench"); }},
      {"median 2", 1, [&] { median_into_back(seen, low, high, {2}, "bench"); }},
      {"median 5", 1, [&] { median_into_back(seen, low, high, {5}, "bench"); }},
      {"gauss median 1", 1,
       [&] {
         median_into_back(seen, low, high, {2, 1}, "bench");
       }},
      {"median 1 in place", 5, [&] { median_in_place(grey, {1}, "bench"); }},
      {"median 2 in place", 1, [&] { median_in_place(grey, {2}, "bench"); }},
      {"gauss median 1 in place", 1,
       [&] {
         median_in_place(grey, {2, 1}, "bench");
       }},
  };
  global_config.threads = 8;
  measure("copy", 15, [&] {
    parallel_slabs(grey.depth, [&](int64_t first, int64_t last, int) {
      const size_t slice = grey.slice_size();
      memcpy(&copy[first * slice], grey.data + first * slice, (last - first) * slice * sizeof copy[0]);
    });
  });
  for (const auto& job : jobs) {
    if (argc < 2 || strstr(job.name, argv[1])) measure(job.name, job.rounds, job.work);
  }
}
