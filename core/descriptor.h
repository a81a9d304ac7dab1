// Reading and writing open descriptors: files, pipes, terminals and sockets alike.
#pragma once

#include <fcntl.h>

#include <cstddef>
#include <cstdio>
#include <string_view>

#include "core/export.h"

// Opens what a user names, as open() and fopen() do, but waits for nobody: a named pipe that nobody writes is
// empty, and one that nobody reads cannot be opened.
ZT_API int open_path(const char* path, int flags = O_RDONLY, mode_t mode = 0666);
ZT_API FILE* open_path_stream(const char* path, char mode = 'r');  // or 'a' to append

// Writes all of it, however often the system takes only a part. Returns how much went out: less after an
// error.
ZT_API_CLASS size_t write_descriptor(int descriptor, std::string_view bytes);

// Reads blocks where the caller wants lines, without taking from the descriptor more than the caller used:
// what was read too much is put back in a file, only looked at in a socket, and kept for the next reader of a
// pipe or terminal. Relies on the command lock.
class descriptor_input {
 public:
  explicit descriptor_input(int descriptor);

  // Waits for the next bytes, at most `wanted` of them. Empty at the end of the input and after an error.
  // Tell with take() how many were used before looking again.
  std::string_view peek(size_t wanted);
  void take(size_t used);
  bool failed() const { return failed_; }

  // To call before closing a descriptor that was read this way.
  static void forget(int descriptor);

 private:
  enum class kind { file, socket, stream };

  int descriptor_;
  kind kind_;
  bool failed_ = false;
  size_t seen_ = 0;
  char block_[8192];
};
