// How benchmarks take the time. Others use the machine, too, so the best of several runs counts; the processor
// time of all threads together hardly depends on them.
#pragma once

#include <algorithm>
#include <chrono>
#include <ctime>

struct run_times {
  double wall = 1e300, processor = 1e300;  // milliseconds
};

// `prepare` comes before each run and is not measured. Slow steps get fewer runs.
template <class Step, class Prepare = void (*)()>
run_times best_of(int runs, Step&& step, Prepare&& prepare = [] {}) {
  constexpr double patience = 3000;
  run_times best;
  double all = 0;
  for (int run = 0; run < runs && all < patience; ++run) {
    prepare();
    const auto start = std::chrono::steady_clock::now();
    const std::clock_t used = std::clock();
    step();
    best.processor =
        std::min(best.processor, 1000.0 * static_cast<double>(std::clock() - used) / CLOCKS_PER_SEC);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best.wall = std::min(best.wall, time.count());
    all += time.count();
  }
  return best;
}
