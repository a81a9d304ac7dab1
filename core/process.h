// Child processes. Every child is started with posix_spawn and an argument vector, and waited for by its own
// number, so that its exit status is true; the parent's descriptors are close-on-exec everywhere.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "core/export.h"

struct child_process {
  pid_t pid = -1;
  int in = -1;   // write end of its standard input, when piped
  int out = -1;  // read ends, when piped
  int err = -1;
  int messages = -1;  // what it said on its standard error, when that is to be logged
};

struct spawn_options {
  bool pipe_in = false;
  bool pipe_out = false;
  bool pipe_err = false;
  int in = -1;  // an open descriptor to use instead, which stays the caller's; -1 inherits
  int out = -1;
  int err = -1;
  bool log_err = false;      // its standard error goes to the log when it has ended
  bool independent = false;  // may run on when the client has gone for whom it was started
  // Terminals and service managers tell a program to end together with all that it has started. This child
  // goes on until its input ends.
  bool finishes = false;
};

// The program (arguments[0]) is searched along PATH. False with errno set when it cannot be started.
// It ends with the client for whose command it runs, together with what it has started itself.
ZT_API_CLASS bool spawn_process(const std::vector<std::string>& arguments, const spawn_options& options,
                                child_process* child);
// The wait status as waitpid gives it, -1 on failure. Closes what is still open of the child's pipes.
ZT_API_CLASS int wait_process(child_process& child);
// What a child that goes on has said so far.
void log_messages(const child_process& child);
// A child that nobody waits for: a thread collects it by its number. Its pipes stay the caller's.
ZT_API_CLASS void forget_process(const child_process& child);

// A command line for the interpreter. As system(): the wait status, -1 when it cannot be started.
int run_shell(const char* command_line);
