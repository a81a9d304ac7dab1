// Loading and saving 256 MiB of voxels, beside what memory and the disk allow.
//
//   bench_volume_files [FOLDER]
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "core/big_memory.h"
#include "core/global_state.h"
#include "core/parallel.h"
#include "core/paths.h"
#include "files/volume_files.h"
#include "program/root_vars.h"

static constexpr size_t bytes = 256 << 20;

// The best and the median of some rounds, in milliseconds.
template <typename Body>
static void measure(const char* name, Body body) {
  std::vector<double> times;
  for (int round = 0; round < 11; ++round) {
    const auto start = std::chrono::steady_clock::now();
    body();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    times.push_back(time.count());
  }
  std::ranges::sort(times);
  printf("%-40s %8.1f %8.1f\n", name, times.front(), times[times.size() / 2]);
}

static void in_blocks(const std::function<void(size_t offset, size_t count, int worker)>& body) {
  constexpr size_t block = 1 << 20;
  parallel_bands(bytes / block, 1, [&](int64_t first, int64_t last, int worker) {
    for (int64_t i = first; i < last; ++i) body(i * block, block, worker);
  });
}

static void measure_machine(const std::string& file) {
  auto* const from = static_cast<char*>(big_alloc(bytes));
  auto* const to = static_cast<char*>(big_alloc(bytes));
  measure("memory: copy", [&] {
    in_blocks([&](size_t offset, size_t count, int) { memcpy(to + offset, from + offset, count); });
  });
  measure("disk: write", [&] {
    const std::string part = file + ".part";
    const int descriptor = open(part.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    for (size_t done = 0; done < bytes;) {
      const ssize_t written = write(descriptor, from + done, std::min<size_t>(bytes - done, 1 << 20));
      if (written <= 0) break;
      done += static_cast<size_t>(written);
    }
    close(descriptor);
    rename(part.c_str(), file.c_str());
  });
  measure("page cache: read into new memory", [&] {
    const int descriptor = open(file.c_str(), O_RDONLY);
    auto* const fresh = static_cast<char*>(big_alloc(bytes));
    in_blocks([&](size_t offset, size_t count, int) {
      if (pread(descriptor, fresh + offset, count, static_cast<off_t>(offset)) <= 0) abort();
    });
    big_free(fresh, bytes);
    close(descriptor);
  });
  big_free(from, bytes);
  big_free(to, bytes);
}

int main(int argc, char** argv) {
  const std::string folder = argc > 1 ? argv[1] : ".";
  const std::string file = folder + "/bench_volume.mha";
  global_config.threads = system_get_num_processors();
  view_vars_init();
  printf("%-40s %8s %8s   (ms for 256 MiB)\n", "", "best", "median");
  measure_machine(file);

  const ef_vector size = {{512, 512, 256, 1, 1, 1, 1, 1}};
  voxelfield* const volume = voxelfield_create("bench", &size, 3, 0);
  if (!volume) return 1;
  int failures = 0;
  measure("zemtal: save", [&] { failures += voxel_save_scenery_3D(volume, nullptr, file.c_str(), 0) != 0; });
  measure("zemtal: load", [&] {
    failures += voxel_load_autodetect(nullptr, nullptr, file.c_str(), 0, LOAD_INSTEAD) != LOADED_VOLUME;
  });
  unlink(file.c_str());
  if (failures) printf("%d failures\n", failures);
  return failures != 0;
}
