#include "core/numbers.h"

#include <bit>
#include <charconv>
#include <cmath>

char* write_int(char* to, int32_t value) { return std::to_chars(to, to + 11, value).ptr; }

char* write_fixed(char* to, double value) {
  // A double is mantissa / 2^shift. With 128 bits the digits behind the point come out exactly, so that they
  // round as printf rounds them: to the nearest, halves to the even digit.
  const auto bits = std::bit_cast<uint64_t>(value);
  const int exponent = static_cast<int>(bits >> 52) & 0x7ff;
  const int shift = 1075 - exponent;
  if (shift <= 0 || shift >= 128) {
    if (shift >= 128) value = std::copysign(0.0, value);
    return std::to_chars(to, to + max_fixed_text, value, std::chars_format::fixed, 6).ptr;
  }
  __extension__ using wide = unsigned __int128;
  const uint64_t mantissa = (bits & ((uint64_t{1} << 52) - 1)) | uint64_t{1} << 52;
  uint64_t whole = shift < 64 ? mantissa >> shift : 0;
  const wide mask = (wide{1} << shift) - 1;
  const wide scaled = (mantissa & mask) * 1000000;
  const wide rest = scaled & mask;
  const wide half = wide{1} << (shift - 1);
  auto digits = static_cast<uint32_t>(scaled >> shift);
  if (rest > half || (rest == half && digits % 2)) ++digits;
  if (digits == 1000000) {
    digits = 0;
    ++whole;
  }
  if (bits >> 63) *to++ = '-';
  to = std::to_chars(to, to + 20, whole).ptr;
  *to = '.';
  for (int i = 6; i > 0; --i, digits /= 10) to[i] = static_cast<char>('0' + digits % 10);
  return to + 7;
}
