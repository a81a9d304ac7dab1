// Writes a volume the way the main program reads it: a text header, metadata as comment lines, then four
// bytes per voxel.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

class volume_stream {
 public:
  // Three to seven sizes; fewer are filled up with ones, further ones at the end are left out.
  explicit volume_stream(std::vector<int64_t> sizes, FILE* output = stdout);

  void comment(const std::string& key, const std::string& value);
  // Of plain numbers, separated by blanks.
  void comment(const std::string& key, std::initializer_list<double> numbers);
  // The axes, each row a direction in the world, and the middle of the first voxel, as other programs tell
  // it. The volume begins with that voxel's corner: so volumes fit over each other whatever their resolution.
  void placement(const double (&turn)[9], const double (&middle)[3], const double (&scale)[3],
                 const char* unit);
  // Instead of leaving it to the placement which side of a patient is where.
  void unknown_sides() { comment("Image/PatientSides", "unknown"); }

  void end_header();
  // Slice after slice, once all comments are written. Null classes are 0.
  void slice(const uint16_t* grey, const uint8_t* classes = nullptr);
  // Red, green and blue bytes, behind which others may stand.
  void colour_slice(const uint8_t* pixels, int samples = 3);

  size_t slice_size() const { return slice_size_; }
  size_t slices() const { return slices_; }

 private:
  void write_records();

  FILE* output_;
  size_t slice_size_ = 0, slices_ = 1;
  bool in_header_ = true;
  std::vector<uint32_t> records_;
};

// Plain numbers for metadata, short and exact enough to come back the same.
std::string number_text(double value);
