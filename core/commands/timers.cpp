// Timers whose firing runs a command line.
#include <cmath>
#include <cstring>
#include <string>

#include "core/command_call.h"
#include "core/command_line.h"
#include "core/commands/handlers.h"
#include "core/results.h"
#include "core/timer.h"
#include "core/vars.h"
#include "gui/event_loop.h"

// The structure of that name, made when it is missing.
static var_scope* structure(var_scope* scope, const char* name) {
  varentry* entry = var_var_find_inscope(scope, name);
  if (!entry || !entry->has_scope()) entry = var_add_struct(scope, name);
  return entry->as_scope();
}

static void set_number(var_scope* scope, const char* name, double value) {
  varentry* entry = var_var_find_inscope(scope, name);
  if (!entry)
    var_add_double(scope, name, value);
  else if (entry->type == VAR_INT)
    var_set_int(entry, static_cast<int32_t>(value));
  else
    var_set_double(entry, value);
}

// What the command line sees in $root.global.event.
static void describe_event(const timer_entry& timer, double now) {
  var_scope* event = structure(structure(rootscope, "global"), "event");
  if (varentry* type = var_var_find_inscope(event, "type"))
    var_set_string(type, "timer");
  else
    var_add_string(event, "type", "timer");
  const double since_last = now - timer.last;
  const double count = std::trunc(since_last / timer.interval);
  var_scope* details = structure(event, "timer");
  if (!var_var_find_inscope(details, "id")) var_add_int(details, "id", 0);
  if (!var_var_find_inscope(details, "actnum")) var_add_int(details, "actnum", 0);
  set_number(details, "id", timer.id);
  set_number(details, "interval", timer.interval);
  set_number(details, "sincelast", since_last);
  set_number(details, "actnum", count > 0 && count < INT32_MAX ? count : 0);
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

int tcp_cmd_timer_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts] interval command)");
  uint32_t mode = TIMER_ONCE;
  while (const char option = call.option("oms"))
    mode = option == 'o' ? TIMER_ONCE : option == 'm' ? TIMER_KEEP_PHASE : TIMER_FROM_NOW;
  const double interval = call.double_in(-HUGE_VAL, HUGE_VAL, "interval");
  if (call.answered()) return 0;
  const char* const command = call.rest();
  char* const line = strdup(command ? command : "");
  rc_set_int(context, MRTimerAdd(interval, mode | TIMER_OWNS_DATA, tcp_cmd_timer_add_cb, line));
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
