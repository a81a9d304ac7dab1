#include "core/parallel.h"

#include <doctest/doctest.h>

#include <atomic>
#include <stdexcept>
#include <vector>

TEST_CASE("slabs cover the range once, the last takes the rest") {
  const struct {
    int workers;
    int64_t count;
    std::vector<int64_t> firsts;
  } cases[] = {
      {0, 10, {0}},        // no workers: inline
      {3, 10, {0, 3, 6}},  // 3, 3 and 4
      {8, 3, {0, 1, 2}},   // never an empty slab
      {99, 64, {}},        // at most 32 workers
  };
  for (const auto& c : cases) {
    CAPTURE(c.workers);
    std::vector<std::atomic<int>> visits(c.count);
    std::vector<std::atomic<int64_t>> firsts(max_workers);
    std::atomic<int> slabs{0};
    parallel_slabs(c.workers, c.count, [&](int64_t first, int64_t last, int worker) {
      ++slabs;
      firsts[worker] = first;
      for (int64_t i = first; i < last; ++i) ++visits[i];
    });
    for (const auto& visit : visits) CHECK(visit == 1);
    CHECK(slabs <= max_workers);
    for (size_t i = 0; i < c.firsts.size(); ++i) CHECK(firsts[i] == c.firsts[i]);
  }
}

TEST_CASE("bands are handed out until the range is done, and jobs may nest") {
  std::vector<std::atomic<int>> visits(1000);
  parallel_bands(10, 3, [&](int64_t first, int64_t last, int) {
    for (int64_t i = first; i < last; ++i) {
      parallel_slabs(4, 100, [&](int64_t a, int64_t b, int) {
        for (int64_t j = a; j < b; ++j) ++visits[i * 100 + j];
      });
    }
  });
  for (const auto& visit : visits) CHECK(visit == 1);
}

TEST_CASE("a worker's exception reaches the caller, and the pool goes on") {
  for (int round = 0; round < 50; ++round) {
    CHECK_THROWS_AS(parallel_slabs(4, 4,
                                   [](int64_t first, int64_t, int) {
                                     if (first == 2) throw std::runtime_error("no memory");
                                   }),
                    std::runtime_error);
  }
  std::atomic<int> sum{0};
  parallel_slabs(4, 100, [&](int64_t first, int64_t last, int) { sum += static_cast<int>(last - first); });
  CHECK(sum == 100);
}
