// Who asks: the client for whom a thread runs commands. Who hangs up stops his command.
//
//   const asker client(connection->socket);  // for the life of a batch of commands
//
// A watchman looks at these clients a few times a second. Once one has gone, long operations and scripts that
// run for him find the abort key pressed, and the programs for which he waits are ended. Workers act for the
// client of the thread that called them.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <chrono>

class asker {
 public:
  explicit asker(int socket);  // which stays open meanwhile
  ~asker();
  asker(const asker&) = delete;
  asker& operator=(const asker&) = delete;

  // Of this thread; null when it acts for no client.
  static asker* current();
  bool gone() const { return gone_.load(std::memory_order_relaxed); }
  void look();  // for the watchman

 private:
  int socket_;
  asker* outer_;
  std::chrono::steady_clock::time_point last_word_{};  // when he said that he will send no more
  std::atomic<bool> gone_ = false;
};

// Lets a worker act for somebody else's client.
class acting_for {
 public:
  explicit acting_for(asker* client);
  ~acting_for();
  acting_for(const acting_for&) = delete;
  acting_for& operator=(const acting_for&) = delete;

 private:
  asker* before_;
};

// Has nobody any use for what this thread does? Its client has gone, or the program is to end.
bool nobody_waits();
// Stops all scripts, filters and programs that run for commands, whoever asked for them.
void stop_all_commands();

// Programs that a command of this thread waits for: they end when nobody waits. `leads_group` tells that the
// program's own children are in a process group with it.
void add_awaited_program(pid_t program, bool leads_group);
void remove_awaited_program(pid_t program);  // before it is collected: the number may then be anybody's
