#include <algorithm>
#include <chrono>
#include <cstring>
#include <thread>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/asker.h"
#include "gui/event_loop.h"

int tcp_cmd_schedule(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(command)");
  char* const command = call.rest();
  if (!command) return call.usage();
  char* parameters = command + strcspn(command, " \t\n\v\f\r");
  if (*parameters) *parameters++ = '\0';
  parameters += strspn(parameters, " \t\n\v\f\r");
  call.ok();
  debug_printf(LOG_SYS_MACROS, LOG_SEV_JUNK, "Scheduling command %s %s\n", command, parameters);
  return accept_input_schedule_command(command, *parameters ? parameters : nullptr, 0, 0, nullptr, nullptr,
                                       nullptr, context->session);
}

int tcp_cmd_usleep(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(microseconds)");
  const uint32_t pause = call.uint_in(0, 600000000, "0-600e6");
  if (call.answered()) return 0;
  using std::chrono::steady_clock;
  const auto end = steady_clock::now() + std::chrono::microseconds(pause);
  for (auto now = steady_clock::now(); now < end && !nobody_waits(); now = steady_clock::now()) {
    std::this_thread::sleep_for(std::min<steady_clock::duration>(end - now, std::chrono::milliseconds(100)));
  }
  return call.ok();
}
