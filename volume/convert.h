// One numeric conversion between all element types.
//
// Integers keep their low bits, reals are cut toward zero. A real beyond the range of an integer type keeps
// its low bits too, as far as 32 bits (64 for the types that are wider) hold its whole part; else it becomes
// 0, and so does what is not a number.
#pragma once

#include <cstdint>
#include <type_traits>

#include "volume/elements.h"

template <class To, class From>
constexpr To convert_element(From value) {
  if constexpr (std::is_same_v<From, f96>) {
    return convert_element<To>(static_cast<long double>(value));
  } else if constexpr (std::is_same_v<To, f96>) {
    return f96(static_cast<long double>(value));
  } else if constexpr (std::is_floating_point_v<To> || std::is_integral_v<From>) {
    return static_cast<To>(value);
  } else if constexpr (std::is_same_v<To, uint64_t>) {
    constexpr From top = 9223372036854775808.0;  // 2^63
    if (value >= top && value < 2 * top) return static_cast<uint64_t>(value);
    return static_cast<uint64_t>(convert_element<int64_t>(value));
  } else {
    // 32 bits are what every machine converts a vector at a time.
    using whole = std::conditional_t<(sizeof(To) < 4 || std::is_same_v<To, int32_t>), int32_t, int64_t>;
    constexpr From limit = sizeof(whole) == 4 ? 2147483648.0 : 9223372036854775808.0;
    constexpr bool has_fractions = -limit - 1 < -limit;  // at the lower end
    const bool fits = value < limit && (has_fractions ? value > -limit - 1 : value >= -limit);
    return static_cast<To>(fits ? static_cast<whole>(value) : whole{0});
  }
}
