#include "tools/common/volume_stream.h"

#include <cstdlib>
#include <stdexcept>

#include "core/file_access.h"
#include "tools/common/tool.h"

std::string number_text(double value) {
  value += 0.0;  // no minus before a zero
  char text[32];
  // The shortest form that reads back as the same number.
  for (const int digits : {6, 9, 12, 17}) {
    snprintf(text, sizeof text, "%.*g", digits, value);
    if (strtod(text, nullptr) == value) break;
  }
  return text;
}

volume_stream::volume_stream(std::vector<int64_t> sizes, FILE* output) : output_(output) {
  while (sizes.size() > 3 && sizes.back() == 1) sizes.pop_back();
  sizes.resize(std::max<size_t>(sizes.size(), 3), 1);
  if (sizes.size() > 7) throw std::runtime_error("more than seven dimensions");
  const size_t voxels = checked_count(sizes);
  slice_size_ = checked_count({sizes[0], sizes[1]});
  slices_ = voxels / slice_size_;

  if (sizes.size() == 3)
    fprintf(output_, "3D32\n");
  else
    fprintf(output_, "nD32\n%zu\n", sizes.size());
  for (size_t i = 0; i < sizes.size(); ++i) {
    fprintf(output_, "%lld%c", static_cast<long long>(sizes[i]), i + 1 < sizes.size() ? ' ' : '\n');
  }
}

void volume_stream::comment(const std::string& key, const std::string& value) {
  write_comment_maxlen(output_, 256, "", key.c_str(), value.c_str());
}

void volume_stream::comment(const std::string& key, std::initializer_list<double> numbers) {
  std::string text;
  for (const double number : numbers) text += (text.empty() ? "" : " ") + number_text(number);
  comment(key, text);
}

void volume_stream::placement(const double (&turn)[9], const double (&middle)[3], const double (&scale)[3],
                              const char* unit) {
  double corner[3];
  for (int i = 0; i < 3; ++i)
    corner[i] = middle[i] - (turn[i] * scale[0] + turn[3 + i] * scale[1] + turn[6 + i] * scale[2]) / 2;
  comment("Image/Physicalsize", {scale[0], scale[1], scale[2]});
  comment("Image/PhysicalsizeUnit", unit);
  comment("Image/Scale", {scale[0], scale[1], scale[2]});
  comment("Image/Offset", {corner[0], corner[1], corner[2]});
  comment("Image/PatientOffset", {middle[0], middle[1], middle[2]});
  comment("Image/TurnMatrix",
          {turn[0], turn[1], turn[2], turn[3], turn[4], turn[5], turn[6], turn[7], turn[8]});
}

void volume_stream::slice(const uint16_t* grey, const uint8_t* classes) {
  records_.resize(slice_size_);  // now that there is one: headers promise much
  // Depth 0, since rays leap over other voxels; the class; then the grey value with its low byte first.
  if (classes) {
    for (size_t i = 0; i < records_.size(); ++i)
      records_[i] = uint32_t{classes[i]} << 8 | uint32_t{grey[i]} << 16;
  } else {
    for (size_t i = 0; i < records_.size(); ++i) records_[i] = uint32_t{grey[i]} << 16;
  }
  write_records();
}

void volume_stream::colour_slice(const uint8_t* pixels, int samples) {
  records_.resize(slice_size_);
  for (size_t i = 0; i < records_.size(); ++i) {
    const uint8_t* const pixel = pixels + samples * i;
    records_[i] = uint32_t{pixel[0]} << 8 | pixel[1] << 16 | uint32_t{pixel[2]} << 24;
  }
  write_records();
}

void volume_stream::end_header() {
  if (in_header_) fputc('\n', output_);
  in_header_ = false;
}

void volume_stream::write_records() {
  end_header();
  if (fwrite(records_.data(), 4, records_.size(), output_) != records_.size())
    throw std::runtime_error("cannot write the output");
}
