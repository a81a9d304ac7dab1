// Commands that run other programs. The first four take a command line for the system's interpreter; running
// it is what they are for.

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/file_access.h"
#include "core/global_state.h"
#include "core/paths.h"
#include "core/process.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/vars.h"
#include "net/server.h"

namespace {

constexpr size_t longest_piece = 10239;

// Hands the output of a command line to `take`, in lines, longer ones in pieces. False when it cannot be
// started.
template <typename Take>
bool read_output(const char* command_line, Take take) {
  child_process child;
  if (!spawn_process({"sh", "-c", command_line}, {.pipe_out = true}, &child)) return false;
  FILE* output = fdopen(child.out, "r");
  if (output) {
    child.out = -1;
    char piece[longest_piece + 1];
    while (fgets(piece, sizeof piece, output)) take(piece);
    fclose(output);
  }
  wait_process(child);
  return output != nullptr;
}

// Lets the command server read one of a task's pipes.
bool serve_task_pipe(int pipe, uint32_t type, connection_handler handler, const std::string& title) {
  tcp_server* server = &command_server;
  tcp_connection* connection = tcp_newconnection(server, pipe, type);
  if (!connection) {
    close(pipe);
    return false;
  }
  zt_strncpy(connection->user, title.c_str(), sizeof connection->user);
  connection->handler = handler;
  if (tcp_spawn_handler(connection) == 0) return true;
  tcp_close(server, connection);
  return false;
}

}  // namespace

int tcp_cmd_spawnprocess(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(commandline)");
  if (call.answered()) return 0;
  const int status = run_shell(args);
  rc_set_int(context, status);
  constexpr int not_found = 127;  // as the shell tells it
  if (status == -1) return call.fail("Cannot start the command.");
  if (WIFEXITED(status) && WEXITSTATUS(status) == not_found) return call.fail("Command not found.");
  tcp_printf(context->reply, "303 O.K. Command returned %d.\n", status);
  return 0;
}

int tcp_cmd_cechoprocess(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(commandline)");
  if (call.answered()) return 0;
  const bool started = read_output(args, [&](char* piece) {
    piece[strcspn(piece, "\r\n")] = '\0';
    tcp_write(context->reply, "303-" + std::string(piece) + "\n");
  });
  if (!started) return call.fail("popen() failed. Command not found?");
  rc_set_int(context, 0);
  return call.ok();
}

int tcp_cmd_varfromprocess(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(var commandline)");
  const std::string name = call.word(longest_piece, "varname");
  if (call.answered()) return 0;
  varentry* variable = var_var_find_inscope(context->scope, name.c_str());
  if (!variable || variable->type != VAR_STRING) {
    rc_set_int(context, variable ? -1251 : -1250);
    return call.invalid(variable ? "var must be of type string." : "var doesn't exist.");
  }
  const char* command_line = call.rest();
  std::string last = "error";
  const bool started =
      read_output(command_line ? command_line : "", [&](const char* piece) { last = piece; });
  last.resize(strcspn(last.c_str(), "\n"));
  if (!started || var_set_string(variable, last.c_str()) != 0) {
    rc_set_int(context, -1252);
    return call.fail("Error setting var");
  }
  rc_set_int(context, 0);
  return call.ok(last.c_str());
}

int tcp_cmd_spawn_bgtask(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(commandline)");
  std::string title = "BG Task";
  while (call.option("t")) {
    const auto text = call.next_text(31);
    if (!text) return call.invalid("title");
    title = *text;
  }
  const char* command_line = call.rest();
  if (!command_line) return call.usage();
  child_process task;
  if (!spawn_process({"sh", "-c", command_line}, {.pipe_out = true, .pipe_err = true, .independent = true},
                     &task))
    return call.fail("Cannot pipe to task.");
  forget_process(task);
  const bool out = serve_task_pipe(task.out, CONN_TASK_OUT, extapp_handle_out, title);
  const bool err = serve_task_pipe(task.err, CONN_TASK_ERR, extapp_handle_err, title);
  return out && err ? call.ok("Task started.") : call.fail("Cannot pipe to task.");
}

int tcp_cmd_playaudio(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(soundname)");
  const auto name = call.next_text(1016);
  if (call.answered()) return 0;
  const std::string path = name && !has_parent_component(*name) ? find_shared_file("sounds/" + *name) : "";
  if (path.empty()) return call.fail("Sound not found");
  child_process player;
  const bool started = spawn_process({"mpg321", "-q", path}, {.independent = true}, &player);
  if (started) forget_process(player);
  rc_set_int(context, started ? 0 : -1);
  return call.ok();
}

int tcp_cmd_file_view(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "filename");
  const auto path = call.next_word(2047);
  if (call.answered()) return 0;
  if (!path) return call.usage();
  const bool shown = open_file_via_OS(path->c_str()) == 0;
  rc_set_int(context, shown ? 0 : -1102);
  return shown ? call.ok("File handed to OS viewer.") : call.fail("File not found or viewer error.");
}
