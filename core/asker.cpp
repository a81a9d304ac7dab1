#include "core/asker.h"

#include <poll.h>

#include <algorithm>
#include <condition_variable>
#include <csignal>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr auto round_time = 200ms;
// Who sends his last line and closes only that direction still reads the replies. Nothing tells him from one
// who has gone, so both get this long.
constexpr auto time_for_last_replies = 2s;

struct awaited_program {
  pid_t pid;
  bool leads_group;
  const asker* client;
  bool told = false;  // to end
};

std::atomic<bool> ending = false;
thread_local asker* current_asker = nullptr;

// Looks after all clients whose commands run, and sleeps when there are none.
class watchman {
 public:
  void add(asker* client) {
    const std::lock_guard guard(mutex_);
    clients_.push_back(client);
    wake();
  }
  void remove(const asker* client) {
    const std::lock_guard guard(mutex_);
    std::erase(clients_, client);
    std::erase_if(programs_, [client](const awaited_program& program) { return program.client == client; });
  }
  void add(const awaited_program& program) {
    const std::lock_guard guard(mutex_);
    programs_.push_back(program);
  }
  void remove(pid_t program) {
    const std::lock_guard guard(mutex_);
    std::erase_if(programs_, [program](const awaited_program& other) { return other.pid == program; });
  }
  void end_all() {
    const std::lock_guard guard(mutex_);
    ending = true;
    wake();
  }

 private:
  void wake() {
    try {
      if (!started_) std::thread(&watchman::watch, this).detach();
      started_ = true;
    } catch (const std::system_error&) {
      return;  // no thread to be had now: the next client tries again
    }
    if (std::exchange(asleep_, false)) woken_.notify_one();
  }

  [[noreturn]] void watch() {
    std::unique_lock guard(mutex_);
    for (;;) {
      while (clients_.empty() && !ending) {
        asleep_ = true;
        woken_.wait(guard);
      }
      for (asker* const client : clients_) client->look();
      for (awaited_program& program : programs_) {
        if (ending || (program.client && program.client->gone())) end(program);
      }
      guard.unlock();
      std::this_thread::sleep_for(round_time);
      guard.lock();
    }
  }

  static void end(awaited_program& program) {
    kill(program.leads_group ? -program.pid : program.pid, program.told ? SIGKILL : SIGTERM);
    program.told = true;
  }

  std::mutex mutex_;  // guards all below
  std::condition_variable woken_;
  bool started_ = false, asleep_ = false;
  std::vector<asker*> clients_;
  std::vector<awaited_program> programs_;
};

// Never destroyed: it watches until the process ends.
watchman& the_watchman() {
  static watchman& instance = *new watchman;
  return instance;
}

}  // namespace

asker::asker(int socket) : socket_(socket), outer_(current_asker) {
  the_watchman().add(this);
  current_asker = this;
}

asker::~asker() {
  current_asker = outer_;
  the_watchman().remove(this);
}

asker* asker::current() { return current_asker; }

void asker::look() {
  pollfd line = {socket_, POLLRDHUP, 0};
  if (gone() || poll(&line, 1, 0) <= 0) return;
  const auto now = steady_clock::now();
  if (last_word_ == steady_clock::time_point()) last_word_ = now;
  if (line.revents & (POLLERR | POLLHUP | POLLNVAL) || now - last_word_ >= time_for_last_replies)
    gone_ = true;
}

acting_for::acting_for(asker* client) : before_(current_asker) { current_asker = client; }
acting_for::~acting_for() { current_asker = before_; }

bool nobody_waits() {
  return (current_asker && current_asker->gone()) || ending.load(std::memory_order_relaxed);
}

void stop_all_commands() { the_watchman().end_all(); }

void add_awaited_program(pid_t program, bool leads_group) {
  the_watchman().add({program, leads_group, current_asker});
}

void remove_awaited_program(pid_t program) { the_watchman().remove(program); }
