// For tools that leave the work to other programs. They link core/process.cpp.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

#include "core/process.h"

// Throws unless the program runs and is content.
inline void run_program(const std::vector<std::string>& arguments, const spawn_options& options = {}) {
  child_process program;
  if (!spawn_process(arguments, options, &program)) throw std::runtime_error("cannot start " + arguments[0]);
  const int status = wait_process(program);
  if (!WIFEXITED(status) || WEXITSTATUS(status) != 0) throw std::runtime_error(arguments[0] + " has failed");
}

// Nobody else can read it; it goes with this object.
class temporary_file {
 public:
  temporary_file() {
    const char* const folder = getenv("TMPDIR");
    path_ = std::string(folder && *folder ? folder : "/tmp") + "/mirel-XXXXXX";
    descriptor_ = mkstemp(path_.data());
    if (descriptor_ < 0) throw std::runtime_error("cannot make a temporary file");
  }
  ~temporary_file() {
    close(descriptor_);
    unlink(path_.c_str());
  }
  temporary_file(const temporary_file&) = delete;
  temporary_file& operator=(const temporary_file&) = delete;

  const std::string& path() const { return path_; }
  int descriptor() const { return descriptor_; }

 private:
  std::string path_;
  int descriptor_;
};

inline void copy_stream(FILE* from, FILE* to) {
  char block[1 << 16];
  for (size_t got; (got = fread(block, 1, sizeof block, from)) > 0;) {
    if (fwrite(block, 1, got, to) != got) throw std::runtime_error("cannot write a copy");
  }
  if (ferror(from) || fflush(to) != 0) throw std::runtime_error("cannot make a copy");
}
