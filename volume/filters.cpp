// Programs as filters on descriptors, and the chains of converters made of them.
#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <system_error>
#include <thread>

#include "core/descriptor.h"
#include "core/file_access.h"
#include "core/log.h"
#include "core/paths.h"

namespace {

constexpr int log_system = LOG_SYS_LOADSAVE;
constexpr int longest_chain = 16;  // a converter may yield its own type for ever

// Volumes pass through: with the usual 64 KB, writer and reader would wait for each other most of the time.
void widen_pipe(int pipe) { fcntl(pipe, F_SETPIPE_SZ, 1 << 20); }

bool start_filter(int input, const std::vector<std::string>& arguments, spawn_options how,
                  child_process* child) {
  how.in = input;
  const bool started = spawn_process(find_program(arguments), how, child);
  if (input > STDIN_FILENO) close(input);
  if (started && how.pipe_out) widen_pipe(child->out);
  return started;
}

// The kernel hands pages from pipe to pipe; what it cannot splice is copied.
void copy_all(int from, int to) {
  constexpr size_t most = 1 << 20;
  ssize_t moved;
  do moved = splice(from, nullptr, to, nullptr, most, SPLICE_F_MOVE);
  while (moved > 0 || (moved < 0 && errno == EINTR));
  if (moved == 0 || errno != EINVAL) return;
  char block[1 << 16];
  while ((moved = read(from, block, sizeof block)) > 0) {
    const auto bytes = static_cast<size_t>(moved);
    if (write_descriptor(to, {block, bytes}) < bytes) return;
  }
}

void relay(const std::string& first, int from, int to) {
  // A reader that has seen enough closes its end: that ends this copy, not the program.
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  if (write_descriptor(to, first) == first.size()) copy_all(from, to);
  close(from);
  close(to);
}

// A descriptor at the start of data of which the first bytes were read.
int put_back(const void* bytes, int count, int input) {
  return lseek(input, 0, SEEK_SET) == 0 ? input : pipeprefix(bytes, static_cast<size_t>(count), input);
}

const converter packed_types[] = {
    {MAGIC_GZIP, {"gunzip", "-c", "-q"}},
    {MAGIC_BZIP2, {"bunzip2", "-c"}},
    {MAGIC_LZMA, {"lzma", "-d", "-c"}},
};

const converter viewer_converters[] = {
    {MAGIC_DICOM, {"mirel_dicom_to_P5"}},
    {MAGIC_FST, {"mirel_FST_extract"}},
};

bool viewer_shows(int type) {
  return type == MAGIC_PNG || type == MAGIC_JPEG || type == MAGIC_TIFF || type == MAGIC_GIF ||
         (type >= MAGIC_ASF && type <= MAGIC_PDF);
}

}  // namespace

// The converters are installed beside this program, which need not be on the PATH.
std::vector<std::string> find_program(std::vector<std::string> arguments) {
  const std::string beside = std::string(prog_path) + "/bin/" + arguments.at(0);
  if (*prog_path && arguments[0].find('/') == std::string::npos && access(beside.c_str(), X_OK) == 0)
    arguments[0] = beside;
  return arguments;
}

int pipethrough(int input, const std::vector<std::string>& arguments) {
  child_process child;
  if (!start_filter(input, arguments, {.pipe_out = true}, &child)) return -1;
  forget_process(child);
  return child.out;
}

int pipeto(int input, const std::vector<std::string>& arguments) {
  child_process child;
  if (!start_filter(input, arguments, {.independent = true}, &child)) return -1;
  forget_process(child);
  return 0;
}

int pipeprefix(const void* bytes, size_t count, int input) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) == 0) {
    widen_pipe(ends[0]);
    try {
      std::thread(relay, std::string(static_cast<const char*>(bytes), count), input, ends[1]).detach();
      return ends[0];
    } catch (const std::system_error&) {
      close(ends[0]);
      close(ends[1]);
    }
  }
  close(input);
  return -1;
}

int convert_data(int input, std::span<const converter> converters, int* type,
                 std::vector<child_process>* programs) {
  for (int step = 0; input >= 0; ++step) {
    char buffer[512];
    int length = sizeof buffer;
    *type = getmagic_fromfd_tomem(input, buffer, &length);
    input = put_back(buffer, length, input);
    const auto next = std::ranges::find(converters, *type, &converter::type);
    if (next == converters.end() || input < 0) return input;
    if (step == longest_chain) {
      debug_printf(log_system, LOG_SEV_ERROR, "Data is still %s after %d conversions.\n", magictomime(*type),
                   step);
      close(input);
      return -1;
    }
    child_process child;
    const bool started = start_filter(input, next->command, {.pipe_out = true, .log_err = true}, &child);
    input = started ? child.out : -1;
    child.out = -1;
    if (!started) {
      debug_printf(log_system, LOG_SEV_ERROR, "Cannot start %s.\n", next->command[0].c_str());
    } else if (programs) {
      programs->push_back(child);
    } else {
      forget_process(child);
    }
  }
  return -1;
}

std::span<const converter> decompressors() { return packed_types; }

int getmagic_open_compressed_fd(int input, int* output) {
  int type = MAGIC_ERROR;
  *output = convert_data(input, packed_types, &type);
  return type;
}

int getmagic_open_compressed(const char* path, int* output) {
  return getmagic_open_compressed_fd(open_to_read(path), output);
}

FILE* open_file_for_load(const char* path, int type) {
  int data;
  if (getmagic_open_compressed(path, &data) == type && data >= 0) {
    if (FILE* const stream = fdopen(data, "rb")) return stream;
  }
  if (data >= 0) close(data);
  return nullptr;
}

int open_file_via_OS(const char* path) {
  int data;
  int type = getmagic_open_compressed(path, &data);
  const int stored_type = type;
  if (data >= 0) data = convert_data(data, viewer_converters, &type);
  if (data < 0) return -1;
  if (type == MAGIC_3D32) {
    close(data);
    return -1;
  }
  // A picture that came out of a converter exists nowhere but in this pipe.
  const bool converted_picture = type != stored_type && type >= MAGIC_PBM && type <= MAGIC_PPM;
  int result;
  if (viewer_shows(type) || converted_picture) {
    result = pipeto(data, {"see", std::string(magictomime(type)) + ":-"});
  } else {
    debug_printf(log_system, LOG_SEV_ERROR,
                 "WARNING: File %s not convertible. Innermost format is %s (%d).\n", path, magictomime(type),
                 type);
    close(data);
    const std::string name = *path == '-' ? std::string("./") + path : path;  // no option of the viewer's
    result = pipeto(STDIN_FILENO, {"see", name});
  }
  if (result != 0) {
    debug_printf(log_system, LOG_SEV_ERROR, "'see' returned an error state (%d).\n", result);
  }
  return result;
}
