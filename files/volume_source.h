// A file to read a volume from: unpacked, and converted until the program can read it.
#pragma once

#include <cstdio>
#include <initializer_list>
#include <span>
#include <vector>

#include "core/file_access.h"

class volume_source {
 public:
  volume_source(const char* path, std::span<const converter> converters);
  ~volume_source() { finish(); }
  volume_source(const volume_source&) = delete;
  volume_source& operator=(const volume_source&) = delete;

  FILE* stream() const { return stream_; }          // null when nothing could be opened
  int type() const { return type_; }                // of what the stream delivers
  int stored_type() const { return stored_type_; }  // of the unpacked file
  // Of that or, before any conversion, of the unpacked file.
  bool is_or_was(std::initializer_list<file_type> types) const;

  // To ask when all has been read: has no program on the way found its input damaged?
  bool arrived_whole();

 private:
  bool finish();

  int stored_type_ = MAGIC_ERROR;
  int type_ = MAGIC_ERROR;
  FILE* stream_ = nullptr;
  std::vector<child_process> programs_;
};
