#include "tools/common/grey_values.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <stdexcept>
#include <utility>
#include <vector>

grey_values::grey_values(std::span<const uint8_t> bytes, const file_numbers& numbers)
    : bytes_(bytes),
      numbers_(numbers),
      range_(numbers.range(bytes)),
      scale_(scale_for(range_.lowest, range_.highest, range_.whole)) {}

// Does a number far from all others leave them only few grey values? Samples tell. Differences behind the
// fourth decimal are noise, or those of probabilities that are as good as 0.
bool grey_values::lose_differences() const {
  if (scale_.slope == 1) return false;
  constexpr size_t most_samples = 16384, few = 64;
  const size_t size = numbers_.size(), count = bytes_.size() / size;
  const size_t step = std::max<size_t>(count / most_samples, 1) | 1;  // not only the first of each row
  std::set<double> numbers, greys;
  for (size_t i = 0; i < count; i += step) {
    const double number = numbers_.first(bytes_.subspan(i * size, size));
    numbers.insert(std::round(number * 1e4));
    greys.insert(grey_coder(scale_)(number));
  }
  return greys.size() <= few && numbers.size() >= 2 * greys.size();
}

void grey_values::write_keys(volume_stream& volume, const grey_scale& file_scale) const {
  const bool usable =
      file_scale.slope != 0 && std::isfinite(file_scale.slope) && std::isfinite(file_scale.intercept);
  const grey_scale outer = usable ? file_scale : grey_scale(), scale = scale_.then(outer);
  if (scale != grey_scale()) {
    volume.comment("Dicom/(0028,1052)RescaleIntercept", {scale.intercept});
    volume.comment("Dicom/(0028,1053)RescaleSlope", {scale.slope});
  }
  if (lose_differences()) volume.comment(lost_differences_key, {std::fabs(scale.slope)});
  grey_window shown = {outer.number(range_.lowest), outer.number(range_.highest)};
  if (shown.lowest > shown.highest) std::swap(shown.lowest, shown.highest);
  volume.comment("Dicom/(0028,1050)WindowCenter", {shown.centre()});
  volume.comment("Dicom/(0028,1051)WindowWidth", {shown.width()});
}

void grey_values::write_slices(volume_stream& volume) const {
  std::vector<uint16_t> grey(volume.slice_size());
  const size_t slice_bytes = grey.size() * numbers_.size();
  for (size_t z = 0; z < volume.slices(); ++z) {
    numbers_.code(bytes_.subspan(z * slice_bytes, slice_bytes), scale_, grey.data());
    volume.slice(grey.data());
  }
}

void grey_values::refer_to_input(volume_stream& volume, int64_t offset) const {
  volume.comment(numbers_in_place::key, numbers_in_place{numbers_, scale_, offset}.text());
  volume.end_header();
}

void write_voxels(volume_stream& volume, const file_bytes& data, const voxel_form& form,
                  const grey_scale& file_scale, bool refer) {
  if (form.samples == 1) {
    const grey_values grey(data.get(), form.numbers);
    grey.write_keys(volume, file_scale);
    if (refer && data.place_in_input() >= 0)
      grey.refer_to_input(volume, data.place_in_input());
    else
      grey.write_slices(volume);
    return;
  }
  if (form.numbers.type != number_type::u8 || form.samples < 3 || form.samples > 4)
    throw std::runtime_error("voxels of " + std::to_string(form.samples) + " numbers cannot be read");
  volume.comment("Dicom/(0028,0004)PhotometricInterpretation", "RGB");
  for (size_t z = 0; z < volume.slices(); ++z)
    volume.colour_slice(&data.get()[z * form.size() * volume.slice_size()], form.samples);
}
