// Numbers of any type as 16-bit grey values, without loss wherever 16 bits suffice.
#pragma once

#include <cstdint>
#include <span>

#include "core/grey_scale.h"
#include "tools/common/volume_stream.h"

enum class number_type { none, u8, s8, u16, s16, u32, s32, u64, s64, f32, f64 };
size_t number_size(number_type type);

class grey_values {
 public:
  // The numbers must stay; `swapped` ones are in the other byte order, and put into ours.
  grey_values(std::span<uint8_t> numbers, number_type type, bool swapped);

  // How to get the numbers back, which the file itself may scale (a slope of 0: it does not), and a window
  // that shows them all.
  void write_keys(volume_stream& volume, const grey_scale& file_scale = {}) const;
  // The volume's slices one after another, as the numbers lie.
  void write_slices(volume_stream& volume) const;

 private:
  std::span<const uint8_t> numbers_;
  number_type type_;
  grey_window numbers_between_;
  grey_scale scale_;
};
