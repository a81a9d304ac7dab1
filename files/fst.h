// The fields of a MIREL_FST slice file. Standard error is not told anything: callers log or print.
#pragma once

#include <cstdint>
#include <cstdio>

struct fst_field {
  char letter;  // N, C or D for the standard fields, F for an encapsulated file
  int width, height;
  int element_size;
  int64_t bytes;  // that follow, padding included

  int64_t pixels() const { return int64_t{width} * height; }
};

enum class fst_result { FIELD, END, BAD };

class fst_reader {
 public:
  // The stream stands behind the file's first line.
  explicit fst_reader(FILE* stream) : stream_(stream) {}

  // Reads the next field's header; its data is next in the stream then, and must be read or skipped whole.
  fst_result next(fst_field* field);
  const char* problem() const { return problem_; }  // after BAD, with a line end

 private:
  fst_result bad(const char* format, ...) __attribute__((format(printf, 2, 3)));

  FILE* stream_;
  bool behind_field_ = false;
  char problem_[256] = "";
};

// False when the stream ends before.
bool skip_stream(FILE* stream, int64_t bytes);
