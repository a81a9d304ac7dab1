#include "files/blocks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>

#include "core/big_memory.h"
#include "core/log.h"
#include "core/parallel.h"
#include "core/waitbar.h"

namespace {

constexpr size_t blocks_a_part = 128;  // of what comes from another program
constexpr size_t blocks_a_push = 64;

// Where the stream stands in a plain file; -1 for anything else.
off_t plain_position(FILE* stream, off_t* size) {
  struct stat file;
  if (fstat(fileno(stream), &file) != 0 || !S_ISREG(file.st_mode)) return -1;
  *size = file.st_size;
  return ftello(stream);
}

bool read_at(int descriptor, char* buffer, size_t bytes, off_t offset) {
  while (bytes > 0) {
    const ssize_t got = pread(descriptor, buffer, bytes, offset);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    buffer += got;
    offset += got;
    bytes -= static_cast<size_t>(got);
  }
  return true;
}

}  // namespace

bool is_plain_file(FILE* stream) {
  off_t size;
  return plain_position(stream, &size) >= 0;
}

bool stream_may_hold(FILE* stream, size_t bytes) {
  off_t size = 0;
  const off_t start = plain_position(stream, &size);
  return start < 0 ? bytes <= INT64_MAX : size >= start && static_cast<size_t>(size - start) >= bytes;
}

bool read_blocks(FILE* stream, size_t element_size, size_t elements, const char* title,
                 const block_body& body) {
  const size_t block = block_bytes / element_size;
  const size_t blocks = (elements + block - 1) / block;
  const size_t bytes = elements * element_size;
  if (!stream_may_hold(stream, bytes)) return false;
  off_t size = 0;
  const off_t start = plain_position(stream, &size);

  const waitbar progress(title, blocks);
  if (start < 0) {
    // All workers take part: the first touch of the voxels' memory alone may last longer than the reading.
    const size_t together = std::min(blocks, blocks_a_part);
    const scratch<char> part(together * block_bytes);
    for (size_t first = 0; first < blocks; first += together) {
      const size_t count = std::min(together * block, elements - first * block);
      if (fread(part.data(), element_size, count, stream) != count) return false;
      parallel_slabs(
          static_cast<int64_t>((count + block - 1) / block), [&](int64_t from, int64_t to, int worker) {
            for (size_t i = from; i < static_cast<size_t>(to); ++i) {
              body(part.data() + i * block_bytes, (first + i) * block, std::min(block, count - i * block));
              waitbarUpdate(worker, 1, 0);
            }
          });
    }
    return true;
  }
  const scratch<char> buffers(std::max(worker_count(), 1) * block_bytes);
  std::atomic<bool> complete{true};
  parallel_bands(static_cast<int64_t>(blocks), 4, [&](int64_t from, int64_t to, int worker) {
    char* const buffer = buffers.data() + worker * block_bytes;
    for (size_t i = from; i < static_cast<size_t>(to) && complete; ++i) {
      const size_t first = i * block;
      const size_t count = std::min(block, elements - first);
      if (read_at(fileno(stream), buffer, count * element_size,
                  start + static_cast<off_t>(first * element_size)))
        body(buffer, first, count);
      else
        complete = false;
      waitbarUpdate(worker, 1, 0);
    }
  });
  return complete && fseeko(stream, start + static_cast<off_t>(bytes), SEEK_SET) == 0;
}

bool write_blocks(FILE* stream, size_t element_size, size_t elements, const char* title,
                  const block_body& body) {
  const size_t block = block_bytes / element_size;
  if (fflush(stream) != 0) return false;
  off_t size = 0;
  const off_t start = plain_position(stream, &size);
  // Faster than growing the file by and by, and a full disk shows at once.
  if (start >= 0 && elements > block) {
    const int result = fallocate(fileno(stream), 0, start, static_cast<off_t>(elements * element_size));
    if (result != 0 && (errno == ENOSPC || errno == EDQUOT || errno == EFBIG)) {
      debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "No room for %zu bytes: %s\n", elements * element_size,
                   strerror(errno));
      return false;
    }
  }
  const waitbar progress(title, (elements + block - 1) / block);
  const scratch<char> buffer(block_bytes);
  for (size_t first = 0; first < elements; first += block) {
    const size_t count = std::min(block, elements - first);
    body(buffer.data(), first, count);
    if (fwrite(buffer.data(), element_size, count, stream) != count) return false;
    // The reply waits until all is on the disk: let that begin early.
    if (start >= 0 && first / block % blocks_a_push == 0) {
      sync_file_range(fileno(stream), start, 0, SYNC_FILE_RANGE_WRITE);
    }
    waitbarUpdate(0, 1, 0);
  }
  return true;
}
