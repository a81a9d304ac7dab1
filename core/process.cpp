#include "core/process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <sstream>
#include <system_error>
#include <thread>

#include "core/asker.h"
#include "core/log.h"

namespace {

void close_descriptor(int* descriptor) {
  if (*descriptor >= 0) close(*descriptor);
  *descriptor = -1;
}

int wait_for(pid_t pid) {
  siginfo_t ended;
  while (waitid(P_PID, pid, &ended, WEXITED | WNOWAIT) < 0)
    if (errno != EINTR) return -1;
  remove_awaited_program(pid);
  int status = 0;
  while (waitpid(pid, &status, 0) < 0)
    if (errno != EINTR) return -1;
  return status;
}

// What posix_spawn needs, and the child's ends of the pipes: gone when the child runs.
class launch {
 public:
  launch(bool leads_group, bool finishes) {
    posix_spawn_file_actions_init(&actions_);
    posix_spawnattr_init(&attributes_);
    // What this program ignores or blocks is no business of the child's: "yes | head" must end.
    sigset_t signals;
    sigemptyset(&signals);
    for (const int number : {SIGTERM, SIGINT, SIGHUP})
      if (finishes) sigaddset(&signals, number);
    posix_spawnattr_setsigmask(&attributes_, &signals);
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    sigaddset(&signals, SIGXFSZ);
    sigaddset(&signals, SIGALRM);
    posix_spawnattr_setsigdefault(&attributes_, &signals);
    posix_spawnattr_setflags(&attributes_, static_cast<short>(POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF |
                                                              (leads_group ? POSIX_SPAWN_SETPGROUP : 0)));
  }
  ~launch() {
    posix_spawnattr_destroy(&attributes_);
    posix_spawn_file_actions_destroy(&actions_);
    for (int& end : child_ends_) close_descriptor(&end);
  }
  launch(const launch&) = delete;
  launch& operator=(const launch&) = delete;

  // Connects the child's descriptor `number` with a new pipe, whose other end goes to `parent_end`.
  bool connect_pipe(int number, int* parent_end) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return false;
    const int child_side = number == STDIN_FILENO ? 0 : 1;
    *parent_end = ends[1 - child_side];
    child_ends_[number] = ends[child_side];
    connect(number, ends[child_side]);
    return true;
  }
  void connect(int number, int descriptor) {
    posix_spawn_file_actions_adddup2(&actions_, descriptor, number);
  }
  int start(const std::vector<std::string>& arguments, pid_t* pid) {
    std::vector<char*> words;
    words.reserve(arguments.size() + 1);
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    return posix_spawnp(pid, words[0], &actions_, &attributes_, words.data(), environ);
  }

 private:
  posix_spawn_file_actions_t actions_;
  posix_spawnattr_t attributes_;
  int child_ends_[3] = {-1, -1, -1};
};

}  // namespace

bool spawn_process(const std::vector<std::string>& arguments, const spawn_options& options,
                   child_process* child) {
  *child = {};
  if (nobody_waits() && !options.independent) {
    errno = ECANCELED;
    return false;
  }
  const bool leads_group = asker::current() && !options.independent;
  launch start(leads_group, options.finishes);
  const struct {
    bool piped;
    int descriptor;
    int* parent_end;
  } streams[] = {{options.pipe_in, options.in, &child->in},
                 {options.pipe_out, options.out, &child->out},
                 {options.pipe_err, options.err, &child->err}};
  int error = arguments.empty() ? EINVAL : 0;
  if (options.log_err) {
    child->messages = memfd_create("messages", MFD_CLOEXEC);
    if (child->messages >= 0) start.connect(STDERR_FILENO, child->messages);
  }
  for (int i = 0; i < 3 && !error; ++i) {
    if (streams[i].piped) {
      if (!start.connect_pipe(i, streams[i].parent_end)) error = errno;
    } else if (streams[i].descriptor >= 0) {
      start.connect(i, streams[i].descriptor);
    }
  }
  if (!error) error = start.start(arguments, &child->pid);
  if (!error) {
    if (!options.independent) add_awaited_program(child->pid, leads_group);
    return true;
  }
  for (const auto& stream : streams) close_descriptor(stream.parent_end);
  close_descriptor(&child->messages);
  child->pid = -1;
  errno = error;
  return false;
}

int wait_process(child_process& child) {
  close_descriptor(&child.in);
  close_descriptor(&child.out);
  close_descriptor(&child.err);
  if (child.pid < 0) return -1;
  const int status = wait_for(child.pid);
  child.pid = -1;
  log_messages(child);
  close_descriptor(&child.messages);
  return status;
}

void log_messages(const child_process& child) {
  char text[4096];
  const ssize_t size = child.messages < 0 ? 0 : pread(child.messages, text, sizeof text, 0);
  if (size <= 0) return;
  std::istringstream lines(std::string(text, static_cast<size_t>(size)));
  for (std::string line; std::getline(lines, line);)
    if (!line.empty()) debug_printf(LOG_SYS_LOADSAVE, LOG_SEV_ERROR, "%s\n", line.c_str());
  // The child writes where we are, too.
  if (ftruncate(child.messages, 0) == 0) lseek(child.messages, 0, SEEK_SET);
}

void forget_process(const child_process& child) {
  if (child.pid < 0) return;
  child_process left = {.pid = child.pid, .messages = child.messages};
  try {
    std::thread([left]() mutable { wait_process(left); }).detach();
  } catch (const std::system_error&) {
    // No thread to be had: the zombie is the lesser evil.
    close_descriptor(&left.messages);
  }
}

int run_shell(const char* command_line) {
  child_process child;
  if (!spawn_process({"sh", "-c", command_line}, {}, &child)) return -1;
  return wait_process(child);
}
