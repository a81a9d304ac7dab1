// Which numbers, such as Hounsfield units, the 16-bit grey values of a volume stand for.
#pragma once

#include <cstdint>
#include <span>

constexpr double largest_grey = 65535;
// The largest that scaled numbers get: filters take the one above it for a voxel without data, and leave it.
constexpr double largest_scaled_grey = largest_grey - 1;

// number = slope * grey value + intercept
struct grey_scale {
  double slope = 1, intercept = 0;
  bool operator==(const grey_scale&) const = default;

  double number(double grey) const { return slope * grey + intercept; }
  // For numbers that are scaled once more.
  grey_scale then(const grey_scale& outer) const { return {outer.slope * slope, outer.number(intercept)}; }
};

// The one for all numbers from the lowest to the highest. Whole numbers stay exact where 16 bits suffice.
grey_scale scale_for(double lowest, double highest, bool whole);
// The one for slices or frames of different scales: it reaches whatever each of them can hold.
grey_scale common_scale(std::span<const grey_scale> parts);

// Grey values of any number: the nearest, at most the largest; 0 stands in for what is no number.
class grey_coder {
 public:
  explicit grey_coder(const grey_scale& to) : grey_coder({}, to) {}
  grey_coder(const grey_scale& from, const grey_scale& to)
      : factor_(to.slope != 0 ? from.slope / to.slope : 0),
        offset_((to.slope != 0 ? (from.intercept - to.intercept) / to.slope : 0) + 0.5) {}

  uint16_t operator()(double number) const {
    const double value = number * factor_ + offset_;
    return value > 0 ? static_cast<uint16_t>(value < largest_grey ? value : largest_grey) : uint16_t{0};
  }

 private:
  double factor_, offset_;
};

// The numbers between black and white. Files say centre and width, from centre - width / 2 to
// centre - 1 + width / 2.
struct grey_window {
  double lowest = 0, highest = 0;

  static grey_window around(double centre, double width) {
    return {centre - width / 2, centre - 1 + width / 2};
  }
  double centre() const { return (lowest + highest + 1) / 2; }
  double width() const { return highest - lowest + 1; }
};
