// The pages of a TIFF file as a volume: plain stacks, microscope files and stacks of image processing
// programs that describe their order in a comment.
#pragma once

#include <tiffio.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tools/common/grey_values.h"

class tiff_stack {
 public:
  // Closes the descriptor.
  explicit tiff_stack(int descriptor);

  // Width, height, slices, times, channels. Channels take the place of a single time.
  std::vector<int64_t> sizes() const {
    if (times_ == 1) return {width_, height_, slices_, channels_, 1};
    return {width_, height_, slices_, times_, channels_};
  }
  // Edges of a voxel, and their unit; false when the file does not say.
  bool voxel_size(double (&edges)[3], std::string& unit) const;
  bool colour() const { return colour_; }
  // How to show the pixels, as DICOM says it; null for plain grey values.
  const char* interpretation() const { return colour_ ? "RGB" : inverted_ ? "MONOCHROME1" : nullptr; }
  number_type type() const { return type_; }
  // Appends the n-th slice in the volume's order: numbers of type(), or red, green and blue.
  void read_slice(int64_t n, std::vector<uint8_t>& pixels);

 private:
  void find_microscope_block();
  void examine_page();
  int channels_in_pixels();
  void find_order();
  void read_comment(const std::string& comment);
  void read_xml(const std::string& comment);
  int pictures_behind(int told);
  void read_samples(int sample, std::vector<uint8_t>& pixels);
  void read_behind(size_t picture, std::vector<uint8_t>& pixels);
  void read_rendered(std::vector<uint8_t>& pixels);

  std::unique_ptr<TIFF, void (*)(TIFF*)> file_;
  std::vector<uint32_t> pages_;  // without small previews
  uint64_t behind_ = 0;          // where pictures lie one after another that have no pages; else 0
  int width_ = 0, height_ = 0, samples_ = 1;
  int slices_ = 1, channels_ = 1, times_ = 1;
  std::string order_ = "CZT";  // of the pages: channels change first, then slices, then times
  number_type type_ = number_type::u8;
  bool microscope_ = false;
  bool side_by_side_ = false;  // channels, as samples of each pixel; else each has pages of its own
  bool colour_ = false;
  bool inverted_ = false;     // 0 is white
  bool upside_down_ = false;  // the first row is the lowest
  bool rendered_ = false;     // by the library, as the pixels are no plain numbers
  double edges_[3] = {};
  std::string unit_;
};
