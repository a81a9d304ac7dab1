// Keeps frames quick enough to work with, and shows how far slow ones are.
//
// In a view with the flag DynFastRender a frame that takes too long while the user acts goes on in coarse
// steps.
#pragma once

#include <atomic>

struct view;

class frame_pace {
 public:
  static constexpr int coarse_step = 6;  // pixels

  frame_pace(const view* where, int quality, bool shows_progress);
  ~frame_pace();
  frame_pace(const frame_pace&) = delete;
  frame_pace& operator=(const frame_pace&) = delete;

  // Workers say what they have done.
  void done(int worker, int rows);
  bool hurries() const { return hurries_.load(std::memory_order_relaxed); }

 private:
  bool user_waits() const;

  const view& where_;
  const int quality_;
  const bool shows_progress_;
  const double start_;
  std::atomic<double> next_look_;
  std::atomic<bool> hurries_ = false, progress_shown_ = false;
};
