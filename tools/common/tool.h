// What the converter programs share: a file on standard input, a volume or a picture on standard output.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <span>
#include <string>
#include <vector>

// Runs the program's work. An exception is the message for standard error, and exit status 1; so is output
// that cannot be written.
int run_tool(const char* name, const std::function<void()>& work);
// Converts many files in one run. Reads requests from standard input: "H" for the header or "P" for the
// pictures, the name of a file, a zero byte. Answers each with a line that holds the number of bytes, then
// the bytes; none when `convert` throws, whose message goes to standard error.
void convert_many(
    const std::function<void(const std::string& name, bool only_header, FILE* output)>& convert);
// Of the programs that turn a file into a volume: "-r" says that its reader has the file, too, so that grey
// values which lie in it need not be written out.
bool may_refer(int argc, char** argv);

// Throws when the input ends early. Memory grows with what arrives, not with what a header promises.
std::vector<uint8_t> read_bytes(FILE* input, size_t count);
std::vector<uint8_t> read_to_end(FILE* input);

// Many bytes of a file. One on the disk lends its own, which take no memory.
class file_bytes {
 public:
  file_bytes(FILE* input, size_t count);  // throws when the input ends early
  explicit file_bytes(std::vector<uint8_t> bytes) : read_(std::move(bytes)), bytes_(read_) {}
  file_bytes(file_bytes&& other) noexcept;
  ~file_bytes();

  std::span<const uint8_t> get() const { return bytes_; }
  // Where they begin in the file that is standard input; -1 when they are not in it as they stand.
  int64_t place_in_input() const { return place_in_input_; }

 private:
  std::vector<uint8_t> read_;
  void* mapped_ = nullptr;
  size_t mapped_size_ = 0;
  int64_t place_in_input_ = -1;
  std::span<const uint8_t> bytes_;
};
void skip_bytes(FILE* input, size_t count);

// Some headers have their data in a file of its own, beside them. The file that standard input comes from;
// throws for a pipe.
std::string input_path();
// Opens a regular file, named as seen from the header's folder.
FILE* open_data_file(const std::string& name);

// The product, when it is at least 1 and small enough for a volume of the program; throws otherwise.
size_t checked_count(const std::vector<int64_t>& sizes);
