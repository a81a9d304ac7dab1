// Who the program runs as, and its life without a terminal.
#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <atomic>
#include <vector>

#include "core/daemon.h"
#include "core/global_state.h"
#include "core/paths.h"

namespace {

std::atomic<int> log_levels{63};

int write_stamped(FILE* stream, const char* format, va_list arguments) {
  const time_t now = time(nullptr);
  tm local = {};
  localtime_r(&now, &local);
  char date[32];
  strftime(date, sizeof date, "%Y-%m-%d %H:%M:%S", &local);
  flockfile(stream);
  int length = fprintf(stream, "%s [%d]:", date, getpid());
  length += vfprintf(stream, format, arguments);
  fflush(stream);
  funlockfile(stream);
  return length;
}

}  // namespace

int user_init() {
  std::vector<char> buffer(16384);
  passwd account;
  passwd* found = nullptr;
  getpwuid_r(getuid(), &account, buffer.data(), buffer.size(), &found);
  if (!found) return 1;
  zt_strncpy(global_state.user, found->pw_name, sizeof global_state.user);
  return 0;
}

int drop_to_group(const char* name) {
  std::vector<char> buffer(65536);
  group account;
  group* found = nullptr;
  getgrnam_r(name, &account, buffer.data(), buffer.size(), &found);
  if (!found) return 1;
  // The groups that root belongs to would otherwise stay.
  if (geteuid() == 0 && setgroups(1, &found->gr_gid) != 0) return -1;
  return setresgid(found->gr_gid, found->gr_gid, found->gr_gid);
}

int drop_to_user(const char* name) {
  std::vector<char> buffer(16384);
  passwd account;
  passwd* found = nullptr;
  getpwnam_r(name, &account, buffer.data(), buffer.size(), &found);
  if (!found) return 1;
  return setresuid(found->pw_uid, found->pw_uid, found->pw_uid);
}

int daemonize() {
  const pid_t child = fork();
  if (child < 0) return -1;
  if (child > 0) return 1;
  for (int descriptor = 0; descriptor < 1024; ++descriptor) close(descriptor);
  setsid();
  if (open("/dev/null", O_RDWR) == 0) {
    dup2(0, 1);
    dup2(0, 2);
  }
  return 0;
}

int logprintf(int level, FILE* stream, const char* format, ...) {
  if (!stream || !(level & log_levels)) return 0;
  va_list arguments;
  va_start(arguments, format);
  const int length = write_stamped(stream, format, arguments);
  va_end(arguments);
  return length;
}

void logprintf_setmaxlevel(int level) {
  log_levels = static_cast<int>(2U * static_cast<unsigned>(level) - 1);
}
