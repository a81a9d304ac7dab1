#include "net/run_line.h"

#include <cstring>

#include "core/command.h"
#include "core/command_line.h"
#include "core/global_state.h"
#include "core/lock.h"
#include "core/reply.h"
#include "gui/event_loop.h"
#include "net/server.h"

using std::chrono::steady_clock;

constexpr auto longest_turn = std::chrono::microseconds(200);  // while others wait
constexpr size_t most_collected = 1 << 17;

command_batch::command_batch(tcp_connection* connection) : connection_(connection) {
  command_lock().lock();
  taken_ = steady_clock::now();
}

command_batch::~command_batch() {
  const bool ends_program = global_state.quit != -1;
  command_lock().unlock();
  if (ends_program) wake_event_loop();
}

void command_batch::pause_if_needed() {
  const bool much_output = connection_->out.size() > most_collected;
  if (!much_output && (!command_lock().contended() || steady_clock::now() - taken_ < longest_turn)) return;
  {
    const command_lock_break others_first;
    if (much_output) tcp_flush(connection_);
  }
  taken_ = steady_clock::now();
}

int command_batch::run(cmd_context* context, std::string_view line) {
  pause_if_needed();
  if (line.size() >= longest_command_line) {
    tcp_sayerror(context, REPLY_ERROR, "Oversized command. Ignoring.");
    return 1;
  }
  char buffer[longest_command_line];  // the values that replace expressions need room
  memcpy(buffer, line.data(), line.size());
  buffer[line.size()] = 0;
  return parse_and_run_command_in_curview(context, buffer, sizeof buffer) != 0;
}
