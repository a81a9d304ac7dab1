// A file with the given content, for the life of a test.
#pragma once

#include <doctest/doctest.h>
#include <unistd.h>

#include <fstream>
#include <string>

class scratch_file {
 public:
  explicit scratch_file(const std::string& content) {
    const int descriptor = mkstemp(name_);
    REQUIRE(descriptor >= 0);
    close(descriptor);
    std::ofstream(name_, std::ios::binary) << content;
  }
  ~scratch_file() { unlink(name_); }
  scratch_file(const scratch_file&) = delete;
  scratch_file& operator=(const scratch_file&) = delete;

  const char* path() const { return name_; }

 private:
  char name_[32] = "/tmp/zemtal-file-XXXXXX";
};
