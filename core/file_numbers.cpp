#include "core/file_numbers.h"

#include <algorithm>
#include <bit>
#include <cinttypes>
#include <cmath>
#include <cstdio>
#include <limits>
#include <mutex>
#include <stdexcept>
#include <type_traits>

#include "core/parallel.h"

namespace {

// A number behind a text header may lie anywhere.
template <class T, bool Swapped>
struct __attribute__((packed)) stored {
  T value;

  operator T() const {
    if constexpr (!Swapped || sizeof(T) == 1) {
      return value;
    } else if constexpr (sizeof(T) == 2) {
      return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<uint16_t>(value)));
    } else if constexpr (sizeof(T) == 4) {
      return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<uint32_t>(value)));
    } else {
      return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<uint64_t>(value)));
    }
  }
};

template <class T, class Visitor>
void visit_order(std::span<const uint8_t> bytes, bool swapped, Visitor&& visit) {
  const size_t count = bytes.size() / sizeof(T);
  if (swapped)
    visit(T{}, std::span(reinterpret_cast<const stored<T, true>*>(bytes.data()), count));
  else
    visit(T{}, std::span(reinterpret_cast<const stored<T, false>*>(bytes.data()), count));
}

// Calls visit(T{}, numbers) with a span whose elements read as T.
template <class Visitor>
void visit_numbers(std::span<const uint8_t> bytes, const file_numbers& form, Visitor&& visit) {
  switch (form.type) {
    case number_type::u8:
      return visit_order<uint8_t>(bytes, false, visit);
    case number_type::s8:
      return visit_order<int8_t>(bytes, false, visit);
    case number_type::u16:
      return visit_order<uint16_t>(bytes, form.swapped, visit);
    case number_type::s16:
      return visit_order<int16_t>(bytes, form.swapped, visit);
    case number_type::u32:
      return visit_order<uint32_t>(bytes, form.swapped, visit);
    case number_type::s32:
      return visit_order<int32_t>(bytes, form.swapped, visit);
    case number_type::u64:
      return visit_order<uint64_t>(bytes, form.swapped, visit);
    case number_type::s64:
      return visit_order<int64_t>(bytes, form.swapped, visit);
    case number_type::f32:
      return visit_order<float>(bytes, form.swapped, visit);
    case number_type::f64:
      return visit_order<double>(bytes, form.swapped, visit);
    case number_type::none:
      break;
  }
  throw std::runtime_error("voxels of a type that cannot be read");
}

template <class T>
T number_or_0(T number) {
  if constexpr (std::is_floating_point_v<T>)
    return std::abs(number) <= std::numeric_limits<T>::max() ? number : T{0};
  else
    return number;
}

// Rounds by adding a number whose next neighbour is 1 away, as that needs no function.
template <class T>
bool has_fraction(T number) {
  constexpr T large = T{1} / std::numeric_limits<T>::epsilon();
  const T size = std::abs(number);
  return size < large && (size + large) - large != size;
}

template <class T, class Numbers>
number_range range_of(const Numbers& numbers) {
  // Several side by side, which the compiler turns into vectors.
  constexpr size_t lanes = 64 / sizeof(T);
  T lowest[lanes], highest[lanes];
  uint8_t fractions[lanes] = {};
  std::ranges::fill(lowest, std::numeric_limits<T>::max());
  std::ranges::fill(highest, std::numeric_limits<T>::lowest());
  const auto look = [&](size_t lane, T stored) {
    const T number = number_or_0(stored);
    lowest[lane] = std::min(lowest[lane], number);
    highest[lane] = std::max(highest[lane], number);
    if constexpr (std::is_floating_point_v<T>) fractions[lane] |= has_fraction(number);
  };
  size_t i = 0;
  for (; i + lanes <= numbers.size(); i += lanes)
    for (size_t lane = 0; lane < lanes; ++lane) look(lane, numbers[i + lane]);
  for (; i < numbers.size(); ++i) look(0, numbers[i]);
  return {static_cast<double>(*std::ranges::min_element(lowest)),
          static_cast<double>(*std::ranges::max_element(highest)), std::ranges::count(fractions, 0) == lanes};
}

}  // namespace

size_t number_size(number_type type) {
  size_t size = 0;
  visit_numbers({}, {type}, [&](auto number, const auto&) { size = sizeof number; });
  return size;
}

number_range file_numbers::range(std::span<const uint8_t> bytes) const {
  constexpr size_t block = size_t{1} << 20;
  number_range all = {HUGE_VAL, -HUGE_VAL};
  std::mutex lock;
  parallel_bands(static_cast<int64_t>((bytes.size() + block - 1) / block), 1, [&](int64_t i, int64_t, int) {
    const size_t first = i * block;
    visit_numbers(bytes.subspan(first, std::min(block, bytes.size() - first)), *this,
                  [&]<class T>(T, const auto& numbers) {
                    const number_range part = range_of<T>(numbers);
                    const std::lock_guard guard(lock);
                    all = {std::min(all.lowest, part.lowest), std::max(all.highest, part.highest),
                           all.whole && part.whole};
                  });
  });
  return all;
}

void file_numbers::code(std::span<const uint8_t> bytes, const grey_scale& scale, uint16_t* grey) const {
  visit_numbers(bytes, *this, [&]<class T>(T, const auto& numbers) {
    if (scale.slope == 1 && std::is_integral_v<T>) {
      // Wraps to the right value, as the difference fits.
      const double zero = scale.intercept;
      const auto offset = static_cast<uint16_t>(zero < 0 ? static_cast<uint64_t>(static_cast<int64_t>(zero))
                                                         : static_cast<uint64_t>(zero));
      for (const T number : numbers) *grey++ = static_cast<uint16_t>(static_cast<uint16_t>(number) - offset);
    } else {
      const grey_coder coded(scale);
      for (const T number : numbers) *grey++ = coded(static_cast<double>(number_or_0(number)));
    }
  });
}

double file_numbers::first(std::span<const uint8_t> bytes) const {
  double number = 0;
  visit_numbers(bytes, *this, [&]<class T>(T, const auto& numbers) {
    if (!numbers.empty()) number = static_cast<double>(number_or_0<T>(numbers[0]));
  });
  return number;
}

std::string numbers_in_place::text() const {
  char text[128];
  snprintf(text, sizeof text, "%d %d %" PRId64 " %.17g %.17g", static_cast<int>(numbers.type),
           numbers.swapped, offset, scale.slope, scale.intercept);
  return text;
}

std::optional<numbers_in_place> numbers_in_place::from(const char* text) {
  numbers_in_place place;
  int type, swapped;
  if (sscanf(text, "%d %d %" SCNd64 " %lf %lf", &type, &swapped, &place.offset, &place.scale.slope,
             &place.scale.intercept) != 5 ||
      type <= static_cast<int>(number_type::none) || type > static_cast<int>(number_type::f64)) {
    return std::nullopt;
  }
  place.numbers = {static_cast<number_type>(type), swapped != 0};
  return place;
}
