// A DICOM file: its attributes as metadata, its frames in stacks by their positions.
#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <cmath>
#include <cstdint>
#include <cstdio>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "core/grey_scale.h"
#include "tools/common/volume_stream.h"

struct attribute {
  std::string key, value;
};

// What becomes a volume: every position at the first time from below, then at the next.
struct frame_stack {
  int height = 0, times = 1;
  std::vector<int> frames;  // their numbers in the file; -1 where one is missing
  int missing = 0;
  bool even = true;   // else the distances differ
  bool whole = true;  // else slices are missing here, or lie in another stack
};

// Thrown for documents, directories and the like.
struct no_picture : std::runtime_error {
  no_picture() : std::runtime_error("the file holds no picture") {}
};

class dicom_file {
 public:
  explicit dicom_file(const std::string& path);
  explicit dicom_file(std::vector<uint8_t> data);

  int width() const { return width_; }
  int height() const { return height_; }
  bool colour() const { return colour_; }
  int frames() const { return frames_; }
  std::vector<frame_stack> stacks() const;
  // All stacks above one another.
  frame_stack one_stack() const;

  // One line per attribute. Those of single frames name their slice in the stack.
  void write_comments(FILE* output, const frame_stack& stack);

  // What the grey values of a frame mean.
  grey_scale scale(int frame) const;

  // Two bytes a pixel, or for colours three: red, green, blue.
  void read_frame(int frame, std::vector<uint16_t>& grey);
  void read_colours(int frame, std::vector<uint8_t>& pixels);

 private:
  void examine();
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
  int width_ = 0, height_ = 0, frames_ = 1;
  bool colour_ = false;
  // Grey value = (stored value + offset_) >> shift_.
  int64_t offset_ = 0;
  int shift_ = 0;
  grey_scale stored_scale() const { return {std::ldexp(1, shift_), -static_cast<double>(offset_)}; }
};
