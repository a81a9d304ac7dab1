// A file to read a volume from: unpacked, and converted until the program can read it.
#pragma once

#include <cstdio>
#include <initializer_list>
#include <span>
#include <vector>

#include "core/file_access.h"

// What the readers of the program's own formats get.
struct volume_input {
  FILE* stream;
  // What the stream was converted from, if that is a plain file: voxels may be left in there.
  FILE* source = nullptr;
  bool converted = false;  // from a format of other programs
};

class volume_source {
 public:
  volume_source(const char* path, std::span<const converter> converters);
  ~volume_source() { finish(); }
  volume_source(const volume_source&) = delete;
  volume_source& operator=(const volume_source&) = delete;

  const volume_input& input() const { return input_; }
  FILE* stream() const { return input_.stream; }    // null when nothing could be opened
  int type() const { return type_; }                // of what the stream delivers
  int stored_type() const { return stored_type_; }  // of the unpacked file
  // Of that or, before any conversion, of the unpacked file.
  bool is_or_was(std::initializer_list<file_type> types) const;

  // To ask when all has been read: has no program on the way found its input damaged?
  bool arrived_whole();
  // Ends it, and lets the programs tell the log what they had to say. False when one of them has failed.
  bool finish();

 private:
  int stored_type_ = MAGIC_ERROR;
  int type_ = MAGIC_ERROR;
  volume_input input_ = {};
  std::vector<child_process> programs_;
};
