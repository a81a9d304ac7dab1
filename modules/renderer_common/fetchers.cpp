#include "modules/renderer_common/fetchers.h"

#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <exception>
#include <system_error>
#include <utility>

#include "core/log.h"
#include "view/late_pictures.h"

bool fetchers::start(std::function<void()> work) {
  const std::lock_guard guard(mutex_);
  collect_ended();
  const auto ended = std::make_shared<bool>(false);
  try {
    workers_.push_back({std::thread([this, ended, work = std::move(work)]() mutable {
                          try {
                            work();
                          } catch (const std::exception& problem) {
                            debug_printf(LOG_SYS_RENDERER, LOG_SEV_ERROR, "fetchers: %s\n", problem.what());
                          }
                          work = nullptr;  // what it held ends here, not when somebody looks for the thread
                          const std::lock_guard last(mutex_);
                          *ended = true;
                        }),
                        ended});
  } catch (const std::system_error&) {
    return false;
  }
  return true;
}

void fetchers::collect_ended() {
  std::erase_if(workers_, [](worker& each) {
    if (!*each.ended) return false;
    each.thread.join();
    return true;
  });
}

void fetchers::finish() {
  std::list<worker> rest;
  {
    const std::lock_guard guard(mutex_);
    rest.swap(workers_);
  }
  if (rest.empty()) return;
  without_command_lock([&] {
    for (worker& each : rest) each.thread.join();
  });
}

bool program_chain::start(const std::vector<std::vector<std::string>>& commands, life how_long) {
  finish();
  const std::lock_guard guard(mutex_);
  const int nowhere = stopped_ ? -1 : open("/dev/null", O_RDWR | O_CLOEXEC);
  int input = nowhere;
  for (const std::vector<std::string>& command : commands) {
    if (input < 0) break;
    child_process program;
    const spawn_options options = {
        .pipe_out = true, .in = input, .err = nowhere, .independent = how_long == OUTLIVES_COMMAND};
    const bool started = spawn_process(command, options, &program);
    if (input != nowhere) close(input);
    input = std::exchange(program.out, -1);
    if (started) programs_.push_back(program);
  }
  if (nowhere >= 0) close(nowhere);
  output_ = input >= 0 ? fdopen(input, "rb") : nullptr;
  return output_;
}

void program_chain::finish() {
  std::vector<child_process> ended;
  {
    const std::lock_guard guard(mutex_);
    kill_all();
    ended.swap(programs_);
  }
  if (output_) fclose(std::exchange(output_, nullptr));
  for (child_process& program : ended) wait_process(program);
}

void program_chain::stop() {
  const std::lock_guard guard(mutex_);
  stopped_ = true;
  kill_all();
}

void program_chain::kill_all() const {
  for (const child_process& program : programs_) kill(program.pid, SIGKILL);
}
