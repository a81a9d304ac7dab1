// The voxels of other programs' files as grey values and colours.
#pragma once

#include <cstdint>
#include <span>

#include "core/file_numbers.h"
#include "tools/common/tool.h"
#include "tools/common/volume_stream.h"

// Numbers of any type as 16-bit grey values, without loss wherever 16 bits suffice.
class grey_values {
 public:
  grey_values(std::span<const uint8_t> bytes, const file_numbers& numbers);  // the bytes must stay

  const number_range& range() const { return range_; }
  const grey_scale& scale() const { return scale_; }
  // How to get the numbers back, which the file itself may scale (a slope of 0: it does not), and a window
  // that shows them all.
  void write_keys(volume_stream& volume, const grey_scale& file_scale = {}) const;
  // The volume's slices one after another, as the numbers lie.
  void write_slices(volume_stream& volume) const;
  // In their place: where the numbers begin in the file that is standard input.
  void refer_to_input(volume_stream& volume, int64_t offset) const;

 private:
  bool lose_differences() const;

  std::span<const uint8_t> bytes_;
  file_numbers numbers_;
  number_range range_;
  grey_scale scale_;
};

// How voxels lie in a file, one behind another.
struct voxel_form {
  file_numbers numbers;
  int samples = 1;  // 3 and 4 bytes are a colour, the fourth of which says how opaque it is

  size_t size() const { return samples * numbers.size(); }
};
// Ends the volume. With `refer` the reader takes a reference to the file in place of grey values.
void write_voxels(volume_stream& volume, const file_bytes& data, const voxel_form& form,
                  const grey_scale& file_scale, bool refer);
