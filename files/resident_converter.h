// A converter program that stays, for lists of files: starting it costs more than most conversions.
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "core/process.h"

class resident_converter {
 public:
  // The program reads requests: "H" for the header or "P" for the pictures, the name of a file, a zero byte.
  // It answers each with a line that holds a number of bytes, then the bytes. It starts with the first file.
  explicit resident_converter(std::vector<std::string> command) : command_(std::move(command)) {}
  ~resident_converter() { stop(); }
  resident_converter(const resident_converter&) = delete;
  resident_converter& operator=(const resident_converter&) = delete;

  // False when there is nothing: the program is missing, or cannot convert the file.
  bool header(const std::string& path, std::string& output) { return ask('H' + path, output); }
  bool pictures(const std::string& path, std::string& output) { return ask('P' + path, output); }

 private:
  bool ask(const std::string& request, std::string& output);
  bool start();
  void stop();

  std::vector<std::string> command_;
  child_process program_;
  FILE *names_ = nullptr, *answers_ = nullptr;
};

// Those for the pictures of one load: one of each kind for every worker that may need it.
class converter_crew {
 public:
  converter_crew();
  // Null when files of this type have none.
  resident_converter* of_worker(int worker, int type);

 private:
  std::vector<std::unique_ptr<resident_converter>> members_;
};

// It stays as long as somebody holds it, so that one load reads headers and pictures with the same programs.
std::shared_ptr<converter_crew> picture_crew();
