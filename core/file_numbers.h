// Numbers of any type, as files of other programs hold them, and the 16-bit grey values that they become.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "core/grey_scale.h"

enum class number_type { none, u8, s8, u16, s16, u32, s32, u64, s64, f32, f64 };
size_t number_size(number_type type);

struct number_range {
  double lowest = 0, highest = 0;
  bool whole = true;  // no fractions
};

struct file_numbers {
  number_type type = number_type::none;
  bool swapped = false;  // in the other byte order

  size_t size() const { return number_size(type); }
  // What is no number counts as 0. All workers look.
  number_range range(std::span<const uint8_t> bytes) const;
  // Codes as many as `bytes` holds. A scale of slope 1 must reach them all.
  void code(std::span<const uint8_t> bytes, const grey_scale& scale, uint16_t* grey) const;
  double first(std::span<const uint8_t> bytes) const;
};

// With this key a converter says how far numbers must differ to stay different, when many are closer.
constexpr const char* lost_differences_key = "Data/LostDifferences";

// With this key it tells the range of a slice's numbers: the lowest, the highest, and 1 when all are whole.
// Other files may hold its neighbours, and all have to get one scale.
constexpr const char* number_range_key = "Data/NumberRange";

// A converter need not hand over voxels that lie in the file that it reads, one behind the other. It says
// where they are instead.
struct numbers_in_place {
  static constexpr const char* key = "Data/Representation";

  file_numbers numbers;
  grey_scale scale;  // of the grey values that they become
  int64_t offset = 0;

  std::string text() const;
  static std::optional<numbers_in_place> from(const char* text);
};
