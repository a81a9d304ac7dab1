// Numbers of the variable tree and their texts, quick and alike in every locale.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

constexpr int max_fixed_text = 320;  // the longest "%f" of a double

// Both write no NUL and return the end of what they wrote.
char* write_int(char* to, int32_t value);   // as "%d"
char* write_fixed(char* to, double value);  // as "%f"

// -1 for any other character.
inline int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  const int letter = (c | 0x20) - 'a';
  return letter >= 0 && letter < 6 ? letter + 10 : -1;
}

// Toward zero; what an int cannot hold becomes its nearest end, and what is no number 0.
inline int32_t int_of(double value) {
  if (value != value) return 0;
  return static_cast<int32_t>(std::clamp(value, -2147483648.0, 2147483647.0));
}
// "0x" starts a hexadecimal number and a leading 0 an octal one.
inline int32_t int_of(const char* text) { return static_cast<int32_t>(strtol(text, nullptr, 0)); }
