// The median of numbers that come and go, as those in a window that slides along a row.
#pragma once

#include <cstdint>
#include <vector>

class sliding_median {
 public:
  // Values come and go together: what they are counted in stays in registers.
  template <class Values>
  void add(Values&& values) {
    change(values, 1);
  }
  template <class Values>
  void remove(Values&& values) {
    change(values, -1);
  }

  // In ascending order, the number behind the first half.
  uint16_t value() {
    const int target = total_ / 2;
    while (below_ > target) step_down(target);
    while (below_ + counts_[at_] <= target) step_up(target);
    return static_cast<uint16_t>(at_);
  }

 private:
  template <class Values>
  void change(Values&& each_value, int by) {
    int total = 0, below = 0;
    each_value([&, at = at_, counts = counts_.data(), bins = bins_.data()](int value) {
      counts[value] += by;
      bins[value >> 8] += by;
      ++total;
      below += value < at;
    });
    total_ += by * total;
    below_ += by * below;
  }
  void step_up(int target) {
    below_ += counts_[at_++];
    while (at_ % 256 == 0 && below_ + bins_[at_ >> 8] <= target) {
      below_ += bins_[at_ >> 8];
      at_ += 256;
    }
  }
  void step_down(int target) {
    while (at_ % 256 == 0 && below_ - bins_[(at_ >> 8) - 1] > target) {
      at_ -= 256;
      below_ -= bins_[at_ >> 8];
    }
    below_ -= counts_[--at_];
  }

  std::vector<int> counts_ = std::vector<int>(65536),
                   bins_ = std::vector<int>(256);  // by value, by high byte
  int total_ = 0;
  int at_ = 0;     // the latest median
  int below_ = 0;  // numbers smaller than that
};
