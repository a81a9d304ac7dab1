// What the axes of a chart show: ranges that end at round numbers, ticks between them, and their labels.
#pragma once

#include <cmath>
#include <string>

// Writes numbers of a range with as many decimals as its ticks need.
class numberFormatter {
 public:
  numberFormatter() = default;
  explicit numberFormatter(double value);
  // For numbers from min to max that differ by (max - min) * factor.
  numberFormatter(double min, double max, double factor);

  int high_exponent() const { return high_exponent_; }
  int width() const { return width_; }
  std::string toString(double value) const;

 private:
  void mktlen();

  bool negative_ = false;
  int low_exponent_ = 0, high_exponent_ = 0;  // of 10
  int width_ = 0, decimals_ = 0;
};

struct axis_range {
  double min = 0, max = 1, step = 0;

  bool has_room() const { return min < max; }
  // Between ticks: a 1, 2 or 5 with zeros, so that there are at most 20 steps.
  double tick_step() const;
  // Calls draw(value) for each tick.
  template <class Draw>
  void each_tick(Draw&& draw) const {
    constexpr int most_ticks = 40;
    const double distance = tick_step();
    if (!has_room()) return;
    for (int i = 0; i < most_ticks; ++i) {
      const double value = min + i * distance, error = distance * 1e-6;
      if (!(value <= max + error)) return;
      draw(std::abs(value) < error ? 0.0 : value);
    }
  }
};

// Takes the range to the next ticks on both sides.
void pdRoundRange(axis_range* range);
