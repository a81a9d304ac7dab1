// Runs the command lines that clients send.
#pragma once

#include <optional>
#include <string_view>

#include "core/asker.h"
#include "view/turns.h"

struct cmd_context;
struct tcp_connection;

// Runs the lines of one client under the command lock, which it takes for all that have come, so that many
// small commands cost little. Between two of them it lets others have the lock and sends what has piled up.
// Who hangs up stops his command, and those behind it don't run.
class command_batch {
 public:
  // Lines that belong together go on with their own volume and view when others had the lock between them.
  enum lines { ONE_BY_ONE, TOGETHER };
  // The replies may be collected elsewhere than in the client's own connection.
  command_batch(const tcp_connection* client, tcp_connection* replies, lines kind = ONE_BY_ONE);
  ~command_batch();
  command_batch(const command_batch&) = delete;
  command_batch& operator=(const command_batch&) = delete;

  // In the current view, unless the connection is to be closed. 0 when no command of that name exists,
  // else 1. A line that is too long is refused with a reply.
  int run(cmd_context* context, std::string_view line);

 private:
  void pause_if_needed();

  tcp_connection* connection_;  // takes the replies
  const asker client_;
  const lines kind_;
  std::optional<command_turn> turn_;
  int lines_ = 0;  // run since others began to wait
  long taken_at_;  // clock tick
};
