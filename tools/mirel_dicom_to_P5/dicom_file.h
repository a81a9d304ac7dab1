// A DICOM file: its attributes as metadata, its frames in the order of their positions.
#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <cstdint>
#include <cstdio>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "tools/common/volume_stream.h"

struct attribute {
  std::string key, value;
};

class dicom_file {
 public:
  explicit dicom_file(const std::string& path);
  explicit dicom_file(std::vector<uint8_t> data);

  int width() const { return width_; }
  int height() const { return height_; }
  bool colour() const { return colour_; }
  int frames() const { return static_cast<int>(order_.size()); }
  // Width, height, positions and, when every position was taken several times, times.
  std::vector<int64_t> sizes() const { return {width_, height_, positions_, frames() / positions_}; }

  // One line per attribute. Those of single frames name their slice: as in sizes(), or all above each other.
  void write_comments(FILE* output, bool stacked);

  // What the grey values of a frame mean: slope, intercept.
  std::pair<double, double> scale(int frame) const;

  // Two bytes a pixel, or for colours three: red, green, blue.
  void read_frame(int frame, std::vector<uint16_t>& grey);
  void read_colours(int frame, std::vector<uint8_t>& pixels);

 private:
  void examine();
  void sort_frames();
  E_TransferSyntax pixel_syntax();
  void find_shift();
  void describe_grey(std::map<DcmTagKey, attribute>& attributes, bool always) const;
  template <class Visitor>
  void visit_frame(int frame, Visitor&& visit);
  DcmItem* frame_attributes(int frame) const;

  std::vector<uint8_t> data_;
  DcmFileFormat file_;
  DcmDataset* dataset_ = nullptr;
  E_TransferSyntax syntax_ = EXS_Unknown;
  int width_ = 0, height_ = 0, positions_ = 1;
  bool colour_ = false;
  std::vector<int> order_;  // the file's frame for each of ours
  // Grey value = (stored value + offset_) >> shift_.
  int64_t offset_ = 0;
  int shift_ = 0;
};
