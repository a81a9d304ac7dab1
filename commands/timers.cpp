// Timers whose firing runs a command line.
#include <algorithm>
#include <cfloat>
#include <cstring>
#include <string>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/paths.h"
#include "core/timer.h"
#include "gui/event_loop.h"
#include "gui/input_events.h"
#include "language/command_line.h"
#include "language/input_vars.h"
#include "language/results.h"

// What the command line sees in $root.global.event.
static void describe_event(const timer_entry& timer, double now) {
  zt_strncpy(global_event.type, "timer", sizeof global_event.type);
  auto& event = global_event.timer;
  event.id = timer.id;
  event.interval = timer.interval;
  event.sincelast = now - timer.last;
  const double count = event.sincelast / timer.interval;  // infinite or none for an interval of 0
  event.actnum = count >= 0 && count < INT32_MAX ? static_cast<int32_t>(count) : 0;
}

int tcp_cmd_timer_add_cb(timer_entry* timer, double now) {
  constexpr size_t size = 10240;
  std::string line = static_cast<const char*>(timer->data);
  describe_event(*timer, now);
  line.resize(std::max(size, line.size() + 1));

  char *command, *parameters;
  uint32_t flags;
  {
    scoped_context context;
    if (parse_command(line.data(), static_cast<int>(line.size()), &command, &parameters, &flags, &context))
      return 0;
  }
  if (!*command) return 0;
  if (accept_input_schedule_command(command, parameters, flags, 0, nullptr, nullptr, nullptr, nullptr) != 0)
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "Can't schedule command %s:%s\n", command,
                 parameters ? parameters : "");
  return 0;
}

int tcp_cmd_timer_event_cb(timer_entry* timer, double now) {
  queued_event queued = {gii_new_event(evCommand, 0), nullptr};
  queued.event.command.code = GII_TIMER;
  queued.event.command.timer = {0, timer->id, now};
  if (accept_input_enqueue_event(&queued) != 0)
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "Can't schedule timer event from %d\n", timer->id);
  return 0;
}

namespace {

struct timer_settings {
  uint32_t mode = TIMER_ONCE;
  double interval = 0;
};

timer_settings read_settings(command_call& call) {
  constexpr double shortest_period = 0.001;  // less would leave the loop no rest
  timer_settings timer;
  while (const char option = call.option("oms"))
    timer.mode = option == 'o' ? TIMER_ONCE : option == 'm' ? TIMER_KEEP_PHASE : TIMER_FROM_NOW;
  timer.interval = call.double_in(-DBL_MAX, DBL_MAX, "interval");
  if (timer.mode != TIMER_ONCE) timer.interval = std::max(timer.interval, shortest_period);
  return timer;
}

}  // namespace

int tcp_cmd_timer_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts] interval command)");
  const timer_settings timer = read_settings(call);
  if (call.answered()) return 0;
  const char* const command = call.rest();
  char* const line = strdup(command ? command : "");
  rc_set_int(context, MRTimerAdd(timer.interval, timer.mode | TIMER_OWNS_DATA, tcp_cmd_timer_add_cb, line));
  return call.ok();
}

int tcp_cmd_timer_event(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts] interval)");
  const timer_settings timer = read_settings(call);
  if (call.answered()) return 0;
  rc_set_int(context, MRTimerAdd(timer.interval, timer.mode, tcp_cmd_timer_event_cb, nullptr));
  return call.ok();
}

int tcp_cmd_timer_del(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(id)");
  const int id = call.int_in(INT32_MIN, INT32_MAX, "id");
  if (call.answered()) return 0;
  const bool deleted = MRTimerDel(id) == 0;
  rc_set_int(context, deleted ? -1250 : 0);
  return deleted ? call.ok() : call.fail("Timer not found");
}
