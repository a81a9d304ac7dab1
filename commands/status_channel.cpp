// Commands for the lines that programs on one network send each other.
#include "net/status_channel.h"

#include <cstring>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "net/server.h"

int tcp_cmd_multicast(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(string)");
  if (call.answered()) return 0;
  if (command_server.multicast_send < 0) return call.fail("Multicast channel not available.");
  multicast_send(command_server.multicast_send, args);
  return call.ok("Sent");
}

int tcp_cmd_multicast_handler(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(string)");
  if (call.answered()) return 0;
  if (command_server.multicast_listen < 0) return call.fail("Multicast channel not available.");
  multicastSetHandler(strcmp(args, "\"\"") == 0 ? "" : args);
  return call.ok("Handler set.");
}
