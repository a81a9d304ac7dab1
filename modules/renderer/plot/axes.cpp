#include "modules/renderer/plot/axes.h"

#include <algorithm>
#include <cstdio>

numberFormatter::numberFormatter(double value) : negative_(value < 0) {
  const double size = std::abs(value);
  if (size >= 1e-20) low_exponent_ = high_exponent_ = static_cast<int>(std::log10(size));
  mktlen();
}

numberFormatter::numberFormatter(double min, double max, double factor) {
  const numberFormatter lowest(min), highest(max), difference((max - min) * factor);
  negative_ = lowest.negative_ || highest.negative_;
  high_exponent_ = std::max(lowest.high_exponent_, highest.high_exponent_);
  low_exponent_ = difference.low_exponent_;
  mktlen();
}

void numberFormatter::mktlen() {
  if (low_exponent_ < 0) {
    decimals_ = -low_exponent_;
    width_ = high_exponent_ + 1 - low_exponent_;
  } else {
    decimals_ = 0;
    width_ = high_exponent_ < 0 ? 2 - low_exponent_ : high_exponent_;
  }
  width_ += negative_;
}

std::string numberFormatter::toString(double value) const {
  const auto print = [&](char* text, size_t size) {
    return snprintf(text, size, "%*.*f", width_, decimals_, value);
  };
  std::string text(std::max(print(nullptr, 0), 0), ' ');
  print(text.data(), text.size() + 1);
  return text;
}

double axis_range::tick_step() const {
  const double smallest = (max - min) * 0.05;
  const double larger = std::pow(10, numberFormatter(smallest).high_exponent() + 1);
  for (const double part : {0.1, 0.2, 0.5}) {
    if (part * larger >= smallest) return part * larger;
  }
  return larger;
}

void pdRoundRange(axis_range* range) {
  const double step = range->tick_step();
  *range = {step * std::floor(range->min / step), step * std::ceil(range->max / step), step};
}
