#include "core/file_access.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <future>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <system_error>

#include "core/descriptor.h"
#include "core/log.h"

namespace fs = std::filesystem;

namespace {

// What is behind a stream besides a plain file that is read.
struct open_file {
  child_process program;  // the compressor
  std::string part;       // what is written, beside the target
  std::string target;
};
std::mutex lock;
std::map<FILE*, open_file>& open_files() {
  static std::map<FILE*, open_file> files;
  return files;
}

// Replies only say that a file was not written.
void log_failure(const std::string& path, int reason) {
  debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "Cannot write %s: %s\n", path.c_str(), strerror(reason));
}

open_file forget(FILE* stream) {
  const std::lock_guard guard(lock);
  const auto node = open_files().extract(stream);
  return node ? std::move(node.mapped()) : open_file();
}

struct compressor {
  std::string_view ending;
  std::vector<std::string> unpack, pack;
};
const compressor compressors[] = {
    {".gz", {"gzip", "-q", "-d"}, {"gzip", "-1", "-c"}},
    {".bz2", {"bzip2", "-d"}, {"bzip2", "-c"}},
};

// Null for a name that has no such ending, or nothing before it.
const compressor* compressor_for(std::string_view path) {
  for (const compressor& known : compressors) {
    if (path.size() > known.ending.size() && path.ends_with(known.ending)) return &known;
  }
  return nullptr;
}

// The stream to or from the program that works on `descriptor`; closes the latter.
FILE* open_packed(int descriptor, const std::vector<std::string>& command, bool save, open_file* file) {
  const spawn_options options = save ? spawn_options{.pipe_in = true,
                                                     .out = descriptor,
                                                     .log_err = true,
                                                     .independent = true,
                                                     .finishes = true}
                                     : spawn_options{.pipe_out = true, .in = descriptor, .log_err = true};
  const bool started = spawn_process(command, options, &file->program);
  close(descriptor);
  if (!started) return nullptr;
  int& end = save ? file->program.in : file->program.out;
  FILE* const stream = fdopen(end, save ? "wb" : "rb");
  if (stream)
    end = -1;
  else
    wait_process(file->program);
  return stream;
}

FILE* open_stream(int descriptor, const char* path, bool save, int* piped, open_file file) {
  const compressor* const packed = compressor_for(path);
  if (piped) *piped = packed ? 1 : 0;
  FILE* stream;
  if (packed) {
    stream = open_packed(descriptor, save ? packed->pack : packed->unpack, save, &file);
  } else {
    stream = fdopen(descriptor, save ? "wb" : "rb");
    if (!stream) close(descriptor);
  }
  if (!stream) {
    if (!file.part.empty()) unlink(file.part.c_str());
  } else if (packed || save) {
    const std::lock_guard guard(lock);
    open_files()[stream] = std::move(file);
  }
  return stream;
}

// What a large file took is given back after the reply that it was replaced, since that lasts half as long as
// the writing. Who saves next waits for it: he may need the room.
std::mutex leaving_lock;
std::future<int> leaving;

void wait_for_room() {
  const std::lock_guard guard(leaving_lock);
  leaving = {};
}

bool replace_file(const std::string& part, const std::string& target) {
  const int old = open(target.c_str(), O_PATH | O_CLOEXEC);
  const bool good = rename(part.c_str(), target.c_str()) == 0;
  if (old < 0) return good;
  const std::lock_guard guard(leaving_lock);
  try {
    leaving = std::async(std::launch::async, close, old);
  } catch (const std::system_error&) {
    close(old);
  }
  return good;
}

// Opens the file that is to replace `path`, or `path` itself when that is a device or a pipe.
int create_part(const char* path, open_file* file) {
  file->target = path;
  struct stat old = {};
  const bool exists = stat(path, &old) == 0;
  if (!exists && errno == ENOENT) {
    std::error_code no_link;
    const fs::path made = fs::read_symlink(path, no_link);
    if (!no_link) return create_part((fs::path(path).parent_path() / made).c_str(), file);
  }
  if (exists && !S_ISREG(old.st_mode)) return open_path(path, O_WRONLY);
  if (exists && access(path, W_OK) != 0) return -1;
  wait_for_room();
  // A link stays a link: the file that it leads to is replaced, or made above.
  char* const real = exists ? realpath(path, nullptr) : nullptr;
  if (real) file->target = real;
  free(real);
  static std::atomic<unsigned> counter;
  int descriptor;
  do {
    file->part = file->target + ".part" + std::to_string(getpid()) + "-" + std::to_string(++counter);
    descriptor = open(file->part.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, exists ? 0600 : 0666);
  } while (descriptor < 0 && errno == EEXIST);
  // Keep who may read the file, if we may.
  if (descriptor >= 0 && exists && fchmod(descriptor, old.st_mode & 07777) != 0) errno = 0;
  return descriptor;
}

}  // namespace

int open_to_read(const char* path) {
  const int descriptor = open_path(path);
  struct stat status = {};
  if (descriptor < 0 || fstat(descriptor, &status) != 0 || !S_ISFIFO(status.st_mode)) return descriptor;
  // The writer may fall silent: a program that reads the pipe can be ended, this thread cannot.
  child_process reader;
  spawn_process({"cat"}, {.pipe_out = true, .in = descriptor}, &reader);
  close(descriptor);
  forget_process(reader);
  return reader.out;
}

FILE* fileio_fopenloadfile(const char* path, int* piped) {
  const int descriptor = open_to_read(path);
  return descriptor < 0 ? nullptr : open_stream(descriptor, path, false, piped, {});
}

FILE* fileio_fopensavefile(const char* path, int* piped) {
  open_file file;
  const int descriptor = create_part(path, &file);
  if (descriptor < 0) log_failure(path, errno);
  return descriptor < 0 ? nullptr : open_stream(descriptor, path, true, piped, std::move(file));
}

namespace {

// Begins to write the file out, or waits until all of it is on the disk.
bool write_out(const std::string& path, bool wait) {
  int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) file = open(path.c_str(), O_WRONLY | O_CLOEXEC);  // we may write what we may not read
  if (file < 0) return false;
  if (!wait) sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE);
  const bool good = !wait || fsync(file) == 0 || errno == EINVAL || errno == ENOTSUP;  // some have no disk
  close(file);
  return good;
}

}  // namespace

bool saved_set::finish(FILE* stream) {
  int reason = errno;  // of the write that has failed, if one has
  open_file file = forget(stream);
  bool good = !ferror(stream);
  if (fclose(stream) != 0) {
    if (good) reason = errno;
    good = false;
  }
  if (!good && !file.target.empty()) log_failure(file.target, reason);
  if (file.program.pid >= 0) good &= wait_process(file.program) == 0;
  if (file.part.empty()) return good;
  files_.push_back({file.part, file.target});
  return good && write_out(file.part, false);
}

bool saved_set::commit() {
  const auto on_disk = [](const written_file& file) { return write_out(file.part, true); };
  if (!std::ranges::all_of(files_, on_disk)) return false;
  std::set<std::string> folders;
  while (!files_.empty()) {
    const written_file& next = files_.front();
    if (!replace_file(next.part, next.target)) return false;
    const size_t slash = next.target.rfind('/');
    folders.insert(slash == std::string::npos ? "." : next.target.substr(0, slash + 1));
    files_.erase(files_.begin());
  }
  for (const std::string& folder : folders) write_out(folder, true);  // the names
  return true;
}

saved_set::~saved_set() {
  for (const written_file& file : files_) unlink(file.part.c_str());
}

int fileio_close(FILE* stream) {
  saved_set alone;
  return alone.finish(stream) && alone.commit() ? 0 : -1;
}

void fileio_discard(FILE* stream) {
  const int reason = errno;
  open_file file = forget(stream);
  if (ferror(stream)) log_failure(file.target, reason);
  fclose(stream);
  wait_process(file.program);
  if (!file.part.empty()) unlink(file.part.c_str());
}
