#include "tools/common/grey_values.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <span>
#include <stdexcept>
#include <type_traits>

namespace {

template <class Visitor>
void visit_type(number_type type, Visitor&& visit) {
  switch (type) {
    case number_type::u8:
      return visit(uint8_t{});
    case number_type::s8:
      return visit(int8_t{});
    case number_type::u16:
      return visit(uint16_t{});
    case number_type::s16:
      return visit(int16_t{});
    case number_type::u32:
      return visit(uint32_t{});
    case number_type::s32:
      return visit(int32_t{});
    case number_type::u64:
      return visit(uint64_t{});
    case number_type::s64:
      return visit(int64_t{});
    case number_type::f32:
      return visit(float{});
    case number_type::f64:
      return visit(double{});
    case number_type::none:
      break;
  }
  throw std::runtime_error("voxels of a type that cannot be read");
}

// A number behind a text header may lie anywhere.
template <class T>
struct __attribute__((packed)) stored {
  T value;
  operator T() const { return value; }
};

template <class T>
std::span<const stored<T>> numbers_of(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const stored<T>*>(bytes.data()), bytes.size() / sizeof(T)};
}

void swap_bytes(std::span<uint8_t> bytes, size_t width) {
  for (size_t i = 0; i + width <= bytes.size(); i += width)
    std::reverse(bytes.data() + i, bytes.data() + i + width);
}

}  // namespace

size_t number_size(number_type type) {
  size_t size = 0;
  visit_type(type, [&](auto number) { size = sizeof number; });
  return size;
}

grey_values::grey_values(std::span<uint8_t> numbers, number_type type, bool swapped)
    : numbers_(numbers), type_(type) {
  if (swapped) swap_bytes(numbers, number_size(type));
  bool whole = true;
  visit_type(type, [&](auto tag) {
    using T = decltype(tag);
    T lowest = std::numeric_limits<T>::max(), highest = std::numeric_limits<T>::lowest();
    for (const T number : numbers_of<T>(numbers_)) {
      if constexpr (std::is_floating_point_v<T>) {
        if (!std::isfinite(number)) {
          lowest = std::min(lowest, T{0});  // what is no number becomes 0
          highest = std::max(highest, T{0});
          continue;
        }
        whole &= number == std::floor(number);
      }
      lowest = std::min(lowest, number);
      highest = std::max(highest, number);
    }
    if (lowest > highest) lowest = highest = 0;  // nothing but "not a number"
    numbers_between_ = {static_cast<double>(lowest), static_cast<double>(highest)};
  });
  scale_ = scale_for(numbers_between_.lowest, numbers_between_.highest, whole);
}

void grey_values::write_keys(volume_stream& volume, const grey_scale& file_scale) const {
  const bool usable =
      file_scale.slope != 0 && std::isfinite(file_scale.slope) && std::isfinite(file_scale.intercept);
  const grey_scale outer = usable ? file_scale : grey_scale(), scale = scale_.then(outer);
  if (scale != grey_scale()) {
    volume.comment("Dicom/(0028,1052)RescaleIntercept", {scale.intercept});
    volume.comment("Dicom/(0028,1053)RescaleSlope", {scale.slope});
  }
  grey_window shown = {outer.number(numbers_between_.lowest), outer.number(numbers_between_.highest)};
  if (shown.lowest > shown.highest) std::swap(shown.lowest, shown.highest);
  volume.comment("Dicom/(0028,1050)WindowCenter", {shown.centre()});
  volume.comment("Dicom/(0028,1051)WindowWidth", {shown.width()});
}

void grey_values::write_slices(volume_stream& volume) const {
  std::vector<uint16_t> grey(volume.slice_size());
  visit_type(type_, [&](auto tag) {
    using T = decltype(tag);
    const auto numbers = numbers_of<T>(numbers_);
    for (size_t z = 0; z < volume.slices(); ++z) {
      const auto slice = numbers.subspan(z * grey.size(), grey.size());
      if (scale_.slope == 1 && std::is_integral_v<T>) {
        // Wraps to the right value, as the difference fits.
        const double zero = scale_.intercept;
        const auto offset = static_cast<uint16_t>(zero < 0 ? static_cast<uint64_t>(static_cast<int64_t>(zero))
                                                           : static_cast<uint64_t>(zero));
        for (size_t i = 0; i < grey.size(); ++i)
          grey[i] = static_cast<uint16_t>(static_cast<uint64_t>(slice[i].value) - offset);
      } else {
        const grey_coder coded(scale_);
        for (size_t i = 0; i < grey.size(); ++i) {
          const auto number = static_cast<double>(slice[i].value);
          grey[i] = coded(std::isfinite(number) ? number : 0);
        }
      }
      volume.slice(grey.data());
    }
  });
}
