// Runs the command lines that clients send.
#pragma once

#include <string_view>

struct cmd_context;
struct tcp_connection;

// Runs the lines of one client under the command lock, which it takes for all that have come, so that many
// small commands cost little. Between two of them it lets others have the lock and sends what has piled up.
class command_batch {
 public:
  explicit command_batch(tcp_connection* connection);
  ~command_batch();
  command_batch(const command_batch&) = delete;
  command_batch& operator=(const command_batch&) = delete;

  // In the current view, unless the connection is to be closed. 0 when no command of that name exists,
  // else 1. A line that is too long is refused with a reply.
  int run(cmd_context* context, std::string_view line);

 private:
  void pause_if_needed();

  tcp_connection* connection_;
  int lines_ = 0;  // run since others began to wait
  long taken_at_;  // clock tick
};
