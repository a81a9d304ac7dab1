#include "gui/event_loop.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <deque>
#include <mutex>
#include <optional>
#include <string>

#include "core/command.h"
#include "core/global_state.h"
#include "core/lock.h"
#include "core/log.h"
#include "core/reply.h"
#include "core/timer.h"
#include "core/vars.h"
#include "net/server.h"
#include "net/session.h"
#include "view/view.h"

namespace {

struct scheduled_command {
  std::string name;
  std::optional<std::string> args;
  bool quiet;
  bool owns_scope;
  schedule_callback done;
  void* cookie;
  var_scope* scope;
  auth_session* session;
};

std::mutex schedule_mutex;  // guards the list, is never held while a command runs
std::deque<scheduled_command> schedule;

std::atomic<int> wake_descriptor{-1};

std::optional<scheduled_command> next_scheduled() {
  const std::lock_guard guard(schedule_mutex);
  if (schedule.empty()) return std::nullopt;
  scheduled_command next = std::move(schedule.front());
  schedule.pop_front();
  return next;
}

size_t count_scheduled() {
  const std::lock_guard guard(schedule_mutex);
  return schedule.size();
}

void run(scheduled_command& command) {
  tcp_connection capture;
  capture.flags = CONN_CAPTURE;
  {
    const log_silence silence(command.quiet);
    scoped_context context;
    if (command.session && authSessionValidate(command.session)) context.session = command.session;
    context.reply = &capture;
    var_var_add_toscope_byref(context.scope, "widget", VAR_SCOPEPTR, command.scope);
    char* const args = command.args ? command.args->data() : nullptr;
    if (!command_do_actions(curview, command.name.c_str(), args, &context)) {
      tcp_sayerror(&context, REPLY_UNKNOWN, command.name.c_str());
    }
  }
  if (capture.capture.length > 0 && command.done) {
    command.done(command.cookie, capture.capture.data, capture.capture.length);
  }
  tcp_stringbuffer_free(&capture.capture);
  if (command.owns_scope) var_scope_destroy(command.scope);
}

// Sleeps until somebody wakes the loop or a timer is due. All others may run commands meanwhile.
void wait_for_work() {
  const double next_timer = MRTimersNextEventOffset();
  constexpr double longest = 86400;
  const double seconds = next_timer < 0 ? longest : std::min(next_timer, longest);
  const timespec limit = {static_cast<time_t>(seconds), std::lround(std::fmod(seconds, 1) * 999999999)};
  pollfd wake = {wake_descriptor, POLLIN, 0};
  const command_lock_break others_run;
  if (ppoll(&wake, 1, &limit, nullptr) > 0) {
    eventfd_t count;
    eventfd_read(wake.fd, &count);
  }
}

}  // namespace

int accept_input_init(auth_session*) {
  wake_descriptor = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  return wake_descriptor < 0;
}

int accept_input_exit() {
  while (auto command = next_scheduled()) {
    if (command->owns_scope) var_scope_destroy(command->scope);
  }
  return close(wake_descriptor.exchange(-1));
}

void wake_event_loop() {
  const int descriptor = wake_descriptor;
  if (descriptor >= 0) eventfd_write(descriptor, 1);
}

int accept_input_schedule_command(const char* command, const char* args, unsigned quiet,
                                  unsigned destroy_scope, schedule_callback done, void* cookie,
                                  var_scope* scope, auth_session* session) {
  debug_printf(LOG_SYS_GGI_IN, LOG_SEV_JUNK, "Scheduling command %s:%s.\n", command, args ? args : "");
  scheduled_command entry{command,
                          args ? std::optional<std::string>(args) : std::nullopt,
                          (quiet & 1) != 0,
                          scope && (destroy_scope & 1),
                          done,
                          cookie,
                          scope,
                          session};
  {
    const std::lock_guard guard(schedule_mutex);
    schedule.push_back(std::move(entry));
  }
  wake_event_loop();
  return 0;
}

int accept_input(int wait) {
  if (command_lock().contended()) command_lock_break others_first;
  command_was_ran = 0;
  // Those that are scheduled meanwhile wait for the next pass, so that a command that schedules itself again
  // leaves time for frames and clients.
  for (size_t left = count_scheduled(); left > 0; --left) {
    auto command = next_scheduled();
    run(*command);
  }
  if (command_was_ran) return 1;
  int happened = MRTimersRun();
  if (wait && !happened && global_state.quit == -1) {
    wait_for_work();
    happened = MRTimersRun();
  }
  return command_was_ran ? 1 : happened;
}

int acceptInputAndRedraw() {
  while (global_state.quit == -1 && !accept_input(1)) {
  }
  return global_state.quit != -1;
}

// Input comes from windows; without any there is nothing to read.
int input_check_escapes() { return 0; }

int inputCheckEscapesTS() { return 0; }
