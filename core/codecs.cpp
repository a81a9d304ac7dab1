#include <bit>
#include <cstdio>

#include "core/codecs.h"

namespace {

constexpr char base64_digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

int base64_value(char c) {
  if (c >= 'A' && c <= 'Z') return c - 'A';
  if (c >= 'a' && c <= 'z') return c - 'a' + 26;
  if (c >= '0' && c <= '9') return c - '0' + 52;
  if (c == '+') return 62;
  if (c == '/') return 63;
  return -1;
}

// binary32, halves rounded away from zero. What has no normal binary32 gets the nearest one that there is.
uint32_t binary32(double value) {
  constexpr int dropped_bits = 52 - 23;
  const auto bits = std::bit_cast<uint64_t>(value);
  const uint64_t rounded = (bits & ~(uint64_t{1} << 63)) + (uint64_t{1} << (dropped_bits - 1));
  const int exponent = static_cast<int>(rounded >> 52) - 1023;
  if (exponent < -126 || exponent > 127) return std::bit_cast<uint32_t>(static_cast<float>(value));
  return static_cast<uint32_t>(bits >> 63) << 31 |
         static_cast<uint32_t>((rounded >> dropped_bits) - (uint64_t{1023 - 127} << 23));
}

}  // namespace

int base64_encode(const void* data, int length, char* output) {
  const auto* input = static_cast<const uint8_t*>(data);
  char* out = output;
  for (; length > 0; length -= 3, input += 3) {
    const uint32_t group = input[0] << 16 | (length > 1 ? input[1] << 8 : 0) | (length > 2 ? input[2] : 0);
    *out++ = base64_digits[group >> 18];
    *out++ = base64_digits[group >> 12 & 63];
    *out++ = length > 1 ? base64_digits[group >> 6 & 63] : '=';
    *out++ = length > 2 ? base64_digits[group & 63] : '=';
  }
  return static_cast<int>(out - output);
}

int base64_decode(const char* text, int length, void* output) {
  auto* const begin = static_cast<uint8_t*>(output);
  uint8_t* out = begin;
  uint32_t bits = 0;
  int count = 0;  // bits that are not written yet
  for (int i = 0; i < length && text[i] != '='; ++i) {
    const int value = base64_value(text[i]);
    if (value < 0) continue;
    bits = bits << 6 | static_cast<uint32_t>(value);
    count += 6;
    if (count < 8) continue;
    count -= 8;
    *out++ = static_cast<uint8_t>(bits >> count);
  }
  return static_cast<int>(out - begin);
}

void bindata_write_uint(int order, uint32_t value, void* output, int width) {
  bindata_write_uint64(order, value, output, width);
}

void bindata_write_uint64(int order, uint64_t value, void* output, int width) {
  if (order != 0 && order != 1) return;
  auto* bytes = static_cast<uint8_t*>(output);
  for (int i = 0; i < width; ++i) {
    bytes[order ? width - 1 - i : i] = static_cast<uint8_t>(value);
    value >>= 8;
  }
}

void bindata_write_ieee754(int order, double value, void* output, int width) {
  if (width != 4 && width != 8) {
    fprintf(stderr, "ASSERTION failure: bindata_write_ieee754 can only write 32 and 64 bit.\n");
    return;
  }
  if (value == 0) value = 0;  // a negative zero loses its sign
  bindata_write_uint64(order, width == 4 ? binary32(value) : std::bit_cast<uint64_t>(value), output, width);
}
