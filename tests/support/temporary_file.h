// Files and folders for the life of a test, and the output of commands.
#pragma once

#include <doctest/doctest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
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

class temporary_folder {
 public:
  temporary_folder() {
    char name[] = "/tmp/zemtal-test-XXXXXX";
    REQUIRE(mkdtemp(name));
    path_ = name;
  }
  ~temporary_folder() { std::filesystem::remove_all(path_); }
  temporary_folder(const temporary_folder&) = delete;
  temporary_folder& operator=(const temporary_folder&) = delete;

  std::string path() const { return path_; }
  std::string path(const std::string& file) const { return path_ + "/" + file; }
  // Returns the new file's path.
  std::string write(const std::string& file, const std::string& content) const {
    std::ofstream(path(file), std::ios::binary) << content;
    return path(file);
  }
  std::string read(const std::string& file) const {
    std::ifstream stream(path(file), std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  std::ptrdiff_t files() const { return std::distance(std::filesystem::directory_iterator(path_), {}); }

 private:
  std::string path_;
};

// What the command writes.
inline std::string shell_output(const std::string& command) {
  std::string output;
  FILE* const stream = popen(command.c_str(), "r");
  for (int c; (c = fgetc(stream)) != EOF;) output += static_cast<char>(c);
  pclose(stream);
  return output;
}
