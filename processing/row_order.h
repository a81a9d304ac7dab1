// Filters in place whose voxels see the new values of those before them, in the order of storage.
//
//   row_order order(depth, height, reach);                 // a voxel sees others up to `reach` away
//   parallel_bands(depth, 1, [&](int64_t first, int64_t, int) {
//     const int z = static_cast<int>(first);
//     const row_order::guard whole(order, z);
//     for (int y = 0; y < height; ++y) {
//       order.wait_for(y, z);
//       filter_row(y, z);
//       order.finish(y + 1, z);
//     }
//   });
//
// The workers filter slices side by side as if they came one after the other: a row begins when all rows
// before it that it sees are done, and so none changes that an earlier one still reads. Slices must begin in
// their order, as parallel_bands() sees to; with parallel_slabs() they would wait for ever.
#pragma once

#include <algorithm>
#include <atomic>
#include <vector>

class row_order {
 public:
  row_order(int slices, int rows, int reach) : rows_(rows), reach_(reach), done_(slices) {}

  void wait_for(int row, int slice) {
    if (slice == 0) return;
    const int needed = std::min(row + reach_ + 1, rows_);
    for (int done; (done = done_[slice - 1].load()) < needed;) done_[slice - 1].wait(done);
  }
  void finish(int rows, int slice) {
    // To wake others for each row would cost more than many rows do. Who is awake sees them all.
    const int before = done_[slice].exchange(rows), step = rows_ / 16 + 1;
    if (before / step != rows / step || rows == rows_) done_[slice].notify_all();
  }

  // Nobody waits for a slice that an abort or an error ended.
  class guard {
   public:
    guard(row_order& order, int slice) : order_(order), slice_(slice) {}
    ~guard() { order_.finish(order_.rows_, slice_); }
    guard(const guard&) = delete;
    guard& operator=(const guard&) = delete;

   private:
    row_order& order_;
    const int slice_;
  };

 private:
  const int rows_, reach_;
  std::vector<std::atomic<int>> done_;  // rows of each slice
};
