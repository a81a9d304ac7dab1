#include "net/run_line.h"

#include <cstring>
#include <ctime>

#include "core/global_state.h"
#include "core/lock.h"
#include "core/main_thread.h"
#include "gui/event_loop.h"
#include "language/command.h"
#include "language/command_line.h"
#include "language/reply.h"
#include "language/session.h"
#include "net/server.h"

constexpr int longest_turn = 256;  // lines, while others wait
constexpr size_t most_collected = 1 << 17;

// Changes every few milliseconds. Asking costs next to nothing, unlike an exact clock.
static long clock_tick() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_nsec;
}

command_batch::command_batch(const tcp_connection* client, tcp_connection* replies, lines kind)
    : connection_(replies), client_(client->socket), kind_(kind) {
  command_lock().lock();
  taken_at_ = clock_tick();
}

command_batch::~command_batch() {
  turn_.reset();
  const bool for_the_loop = commands_left_work();
  command_lock().unlock();
  if (for_the_loop) wake_event_loop();
}

void command_batch::pause_if_needed() {
  const bool much_output = connection_->out.size() > most_collected;
  const bool others_turn =
      command_lock().waiting() > 0 && (++lines_ > longest_turn || clock_tick() != taken_at_);
  if (!much_output && !others_turn) return;
  {
    const kept_choice ours;
    const command_lock_break others_first;
    if (much_output) tcp_flush(connection_);
  }
  lines_ = 0;
  taken_at_ = clock_tick();
}

int command_batch::run(cmd_context* context, std::string_view line) {
  if (kind_ == ONE_BY_ONE) turn_.reset();
  pause_if_needed();
  if ((connection_->flags & CONN_CLOSE) || nobody_waits() || global_state.quit != -1) return 1;
  if (line.size() >= longest_command_line) {
    tcp_sayerror(context, REPLY_ERROR, "Oversized command. Ignoring.");
    return 1;
  }
  if (!turn_) turn_.emplace();
  activeuser_set(context->session);   // others may have run in between
  char buffer[longest_command_line];  // the values that replace expressions need room
  memcpy(buffer, line.data(), line.size());
  buffer[line.size()] = 0;
  return parse_and_run_command_in_curview(context, buffer, sizeof buffer) != 0;
}
