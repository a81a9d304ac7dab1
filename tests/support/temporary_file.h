// Files for the life of a test, and the output of commands.
#pragma once

#include <doctest/doctest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

class temporary_file {
 public:
  explicit temporary_file(const std::string& content = "") {
    const int descriptor = mkstemp(path);
    REQUIRE(write(descriptor, content.data(), content.size()) == static_cast<ssize_t>(content.size()));
    close(descriptor);
  }
  ~temporary_file() { unlink(path); }
  temporary_file(const temporary_file&) = delete;
  temporary_file& operator=(const temporary_file&) = delete;

  char path[24] = "/tmp/zemtal-test-XXXXXX";
};

// What the command writes.
inline std::string shell_output(const std::string& command) {
  std::string output;
  FILE* const stream = popen(command.c_str(), "r");
  for (int c; (c = fgetc(stream)) != EOF;) output += static_cast<char>(c);
  pclose(stream);
  return output;
}
