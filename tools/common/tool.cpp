#include "tools/common/tool.h"

#include <malloc.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <new>
#include <stdexcept>
#include <string_view>
#include <utility>

int run_tool(const char* name, const std::function<void()>& work) {
  try {
    work();
    if (fflush(stdout) != 0 || ferror(stdout)) throw std::runtime_error("cannot write the output");
    return 0;
  } catch (const std::exception& error) {
    fprintf(stderr, "%s: %s\n", name, error.what());
    return 1;
  }
}

void convert_many(const std::function<void(const std::string&, bool, FILE*)>& convert) {
  // The pages of a picture are kept for the next one: new ones take far longer than all the rest.
  constexpr int largest_picture = 32 << 20;
  mallopt(M_MMAP_THRESHOLD, largest_picture);
  mallopt(M_TRIM_THRESHOLD, 8 * largest_picture);
  char* request = nullptr;
  size_t capacity = 0;
  while (getdelim(&request, &capacity, 0, stdin) > 1) {
    const std::string name = request + 1;
    char* data = nullptr;
    size_t size = 0;
    FILE* const memory = open_memstream(&data, &size);
    if (!memory) throw std::bad_alloc();
    bool good = true;
    try {
      convert(name, *request == 'H', memory);
    } catch (const std::exception& error) {
      fprintf(stderr, "%s: %s\n", name.c_str(), error.what());
      good = false;
    }
    good &= fclose(memory) == 0;
    printf("%zu\n", good ? size : 0);
    if (good) fwrite(data, 1, size, stdout);
    free(data);
    if (fflush(stdout) != 0) break;
  }
  free(request);
}

bool may_refer(int argc, char** argv) { return argc > 1 && std::string_view(argv[1]) == "-r"; }

std::vector<uint8_t> read_bytes(FILE* input, size_t count) {
  constexpr size_t step = size_t{64} << 20;
  std::vector<uint8_t> data;
  while (data.size() < count) {
    const size_t old = data.size(), wanted = std::min(count - old, std::max(step, old));
    data.resize(old + wanted);
    if (fread(data.data() + old, 1, wanted, input) != wanted)
      throw std::runtime_error("the file is cut short");
  }
  return data;
}

std::vector<uint8_t> read_to_end(FILE* input) {
  std::vector<uint8_t> data;
  size_t got = 0;
  do {
    const size_t old = data.size();
    data.resize(old + std::max(size_t{1} << 20, old));
    got = fread(data.data() + old, 1, data.size() - old, input);
    data.resize(old + got);
  } while (got > 0);
  if (ferror(input)) throw std::runtime_error("cannot read the file");
  return data;
}

file_bytes::file_bytes(FILE* input, size_t count) {
  struct stat info = {};
  const off_t start = ftello(input);
  if (start >= 0 && fstat(fileno(input), &info) == 0 && S_ISREG(info.st_mode) &&
      info.st_size - start >= static_cast<off_t>(count)) {
    const off_t page = start / getpagesize() * getpagesize();
    const size_t size = count + static_cast<size_t>(start - page);
    void* const mapped = mmap(nullptr, size, PROT_READ, MAP_SHARED, fileno(input), page);
    if (mapped != MAP_FAILED) {
      mapped_ = mapped;
      mapped_size_ = size;
      if (input == stdin) place_in_input_ = start;
      bytes_ = {static_cast<const uint8_t*>(mapped) + (start - page), count};
      return;
    }
  }
  read_ = read_bytes(input, count);
  bytes_ = read_;
}

file_bytes::file_bytes(file_bytes&& other) noexcept
    : read_(std::move(other.read_)),
      mapped_(std::exchange(other.mapped_, nullptr)),
      mapped_size_(other.mapped_size_),
      place_in_input_(other.place_in_input_),
      bytes_(std::exchange(other.bytes_, {})) {}

file_bytes::~file_bytes() {
  if (mapped_) munmap(mapped_, mapped_size_);
}

void skip_bytes(FILE* input, size_t count) {
  char block[4096];
  while (count > 0) {
    const size_t got = fread(block, 1, std::min(count, sizeof block), input);
    if (got == 0) throw std::runtime_error("the file is cut short");
    count -= got;
  }
}

std::string input_path() {
  char path[PATH_MAX];
  const ssize_t length = readlink("/proc/self/fd/0", path, sizeof path);
  if (length <= 0 || path[0] != '/')
    throw std::runtime_error("the data is in another file, but this header came through a pipe");
  return {path, static_cast<size_t>(length)};
}

FILE* open_data_file(const std::string& name) {
  std::string path = name;
  if (!name.starts_with('/')) {
    path = input_path();
    path.replace(path.rfind('/') + 1, std::string::npos, name);
  }
  // Looked at first: opening a pipe would wait for its writer.
  struct stat info = {};
  FILE* const file =
      stat(path.c_str(), &info) == 0 && S_ISREG(info.st_mode) ? fopen(path.c_str(), "rb") : nullptr;
  if (!file) throw std::runtime_error("cannot open the data file " + path);
  return file;
}

size_t checked_count(const std::vector<int64_t>& sizes) {
  constexpr int64_t most = int64_t{1} << 40;  // voxels, of four bytes each in the output
  int64_t count = 1;
  for (const int64_t size : sizes) {
    if (size < 1 || size > INT_MAX || count > most / size)
      throw std::runtime_error("the sizes in the header are impossible");
    count *= size;
  }
  return static_cast<size_t>(count);
}
