#include "core/descriptor.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <unordered_map>

int open_path(const char* path, int flags, mode_t mode) {
  const int descriptor = open(path, flags | O_CLOEXEC | O_NONBLOCK, mode);
  if (descriptor >= 0) fcntl(descriptor, F_SETFL, flags & O_APPEND);
  return descriptor;
}

FILE* open_path_stream(const char* path, char mode) {
  const int descriptor = open_path(path, mode == 'r' ? O_RDONLY : O_WRONLY | O_APPEND | O_CREAT);
  if (descriptor < 0) return nullptr;
  FILE* const stream = fdopen(descriptor, mode == 'r' ? "rb" : "ab");
  if (!stream) close(descriptor);
  return stream;
}

size_t write_descriptor(int descriptor, std::string_view bytes) {
  size_t done = 0;
  while (done < bytes.size()) {
    const ssize_t written = write(descriptor, bytes.data() + done, bytes.size() - done);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) break;
    done += static_cast<size_t>(written);
  }
  return done;
}

namespace {

// What was read from a pipe or terminal before anybody wanted it. The numbers of the inode tell whether the
// descriptor is still the same.
struct read_ahead {
  dev_t device;
  ino_t inode;
  std::string bytes;
};
std::unordered_map<int, read_ahead> kept;

}  // namespace

descriptor_input::descriptor_input(int descriptor) : descriptor_(descriptor), kind_(kind::stream) {
  struct stat status = {};
  fstat(descriptor, &status);
  if (S_ISREG(status.st_mode)) kind_ = kind::file;
  if (S_ISSOCK(status.st_mode)) kind_ = kind::socket;
  if (kind_ != kind::stream) return;
  const auto found = kept.find(descriptor);
  if (found == kept.end()) return;
  if (found->second.device != status.st_dev || found->second.inode != status.st_ino) kept.erase(found);
}

void descriptor_input::forget(int descriptor) { kept.erase(descriptor); }

std::string_view descriptor_input::peek(size_t wanted) {
  wanted = std::min(wanted, sizeof block_);
  seen_ = 0;
  if (kind_ == kind::stream) {
    const auto found = kept.find(descriptor_);
    if (found != kept.end()) return std::string_view(found->second.bytes).substr(0, wanted);
  }
  ssize_t count;
  do {
    count = kind_ == kind::socket ? recv(descriptor_, block_, wanted, MSG_PEEK)
                                  : read(descriptor_, block_, wanted);
  } while (count < 0 && errno == EINTR);
  failed_ = count < 0;
  if (count > 0) seen_ = static_cast<size_t>(count);
  return {block_, seen_};
}

void descriptor_input::take(size_t used) {
  if (kind_ == kind::socket) {
    while (used > 0) {
      const ssize_t count = recv(descriptor_, block_, used, 0);
      if (count == 0 || (count < 0 && errno != EINTR)) return;
      if (count > 0) used -= static_cast<size_t>(count);
    }
  } else if (kind_ == kind::file) {
    if (used < seen_) lseek(descriptor_, static_cast<off_t>(used) - static_cast<off_t>(seen_), SEEK_CUR);
  } else if (seen_ > 0) {
    if (used == seen_) return;
    struct stat status = {};
    fstat(descriptor_, &status);
    kept[descriptor_] = {status.st_dev, status.st_ino, std::string(block_ + used, seen_ - used)};
  } else if (const auto found = kept.find(descriptor_); found != kept.end()) {
    found->second.bytes.erase(0, used);
    if (found->second.bytes.empty()) kept.erase(found);
  }
}
