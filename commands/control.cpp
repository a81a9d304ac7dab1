// Conditions, jumps and loops. All of them move the read position of the running script.
#include <cctype>
#include <cstring>
#include <string>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "language/results.h"
#include "language/script.h"
#include "view/view.h"

constexpr size_t longest_name = 255;

int tcp_findknobs(char** cursor, char** rest) {
  if (parse_skipwhitespace(cursor) != 0 || !**cursor || **cursor == '#') return 0;
  char* end = *cursor;
  while (*end && !isspace(static_cast<unsigned char>(*end))) ++end;
  if (*end) *end++ = '\0';
  parse_skipwhitespace(&end);
  *rest = *end ? end : nullptr;
  return 0;
}

int tcp_execcommandparm(cmd_context* context, const char* command, char* parameters) {
  if (!command_do_actions(curview, command, parameters, context))
    tcp_printf(context->reply, "501 Command %s not understood. Try HELP.\n", command);
  return 1;
}

static int run_rest(command_call& call) {
  char* command = *call.cursor();
  char* parameters = nullptr;
  tcp_findknobs(&command, &parameters);
  return tcp_execcommandparm(call.context(), command, parameters);
}

int tcp_cmd_if(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(cond)");
  const bool condition = call.uint_in(0, UINT32_MAX, "condition") != 0;
  if (call.answered()) return 0;
  context->last_if = condition;
  if (!condition) return call.ok("IF (false)");
  tcp_write(context->reply, "303-IF (true) executing\n");
  return run_rest(call);
}

int tcp_cmd_else(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(command)");
  if (call.answered()) return 0;
  if (context->last_if) return call.ok("ELSE (false)");
  tcp_write(context->reply, "303-ELSE (true) executing\n");
  return run_rest(call);
}

static bool rewind_script(command_call& call) {
  script_handle* script = call.context()->script;
  if (script && script_fseek(script, 0, 0) == 0) return true;
  call.fail("Not in a seekable command stream.");
  return false;
}

int tcp_cmd_goto(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "label");
  if (call.answered()) return rc_set_int(context, -1500), 0;
  const int here = context->script ? script_ftell(context->script) : 0;
  if (!rewind_script(call)) return rc_set_int(context, -1501), 0;
  if (script_find_marker_line(context->script, ":", args, 0) == 0) return call.ok();
  debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "Macro: GOTO label %s not found.\n", args);
  rc_set_int(context, -1502);
  script_fseek(context->script, here, 0);
  return call.fail("Goto-Label not found.");
}

// Goes on behind the loop's closing line.
static int skip_loop(cmd_context* context, const char* name) {
  if (script_find_marker_line(context->script, "}", name, 0) == 0)
    return tcp_printf(context->reply, "303 O.K. Ending loop %s.\n", name);
  debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "Macro: Loop %s end label not found.\n", name);
  return tcp_printf(context->reply, "501 Error: Breaking loop %s failed.\n", name);
}

static int run_switch(command_call& call, const char* name) {
  cmd_context* context = call.context();
  const std::string label = call.word(longest_name, "switch label");
  if (call.answered()) return 0;
  const int here = context->script ? script_ftell(context->script) : 0;
  if (script_find_marker_line(context->script, "case", label.c_str(), 0) == 0)
    return tcp_printf(context->reply, "303 O.K. Jumped to case %s.\n", label.c_str());
  if (context->script) script_fseek(context->script, here, 0);
  if (script_find_marker_line(context->script, "case", "*", 0) == 0)
    return tcp_printf(context->reply, "303 O.K. Jumped to case * for %s.\n", label.c_str());
  if (context->script) script_fseek(context->script, here, 0);
  debug_printf(LOG_SYS_MACROS, LOG_SEV_DEBUG, "Macro: case not found and no case * for %s.\n", label.c_str());
  return skip_loop(context, name);
}

int tcp_cmd_loop_open(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name [condition])");
  const std::string name = call.word(longest_name, "label");
  if (call.answered()) return 0;
  uint32_t condition = 1;
  if (parse_getuint(call.cursor(), &condition) != 0 && call.next_word(longest_name) == "switch")
    return run_switch(call, name.c_str());
  if (!condition) return skip_loop(context, name.c_str());
  return tcp_printf(context->reply, "303 O.K. Entering loop %s.\n", name.c_str());
}

int tcp_cmd_loop_close(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name [iterator] [condition])");
  const std::string name = call.word(longest_name, "label");
  if (call.answered()) return 0;
  // The iterator did its work when the line was expanded.
  uint32_t condition = 1;
  if (call.next_word(longest_name)) parse_getuint(call.cursor(), &condition);
  if (!condition) return tcp_printf(context->reply, "303 O.K. Ending loop %s.\n", name.c_str());
  if (!rewind_script(call)) return 0;
  if (script_find_marker_line(context->script, "{", name.c_str(), 1) == 0)
    return tcp_printf(context->reply, "303 O.K. Restart loop %s.\n", name.c_str());
  debug_printf(LOG_SYS_MACROS, LOG_SEV_ERROR, "Macro: Loop %s start label not found.\n", name.c_str());
  return tcp_printf(context->reply, "501 Error: Restarting loop %s failed.\n", name.c_str());
}

// Moves to the line that closes the innermost block around the read position, or behind it.
static bool find_block_end(script_handle* script, bool run_it) {
  if (!script) return false;
  int depth = 0;
  char line[64];
  for (int start = script_ftell(script); script_fgets(line, sizeof line, script);
       start = script_ftell(script)) {
    const char first = line[strspn(line, " \t\n\v\f\r")];
    if (first == '{') ++depth;
    if (first != '}' || --depth >= 0) continue;
    if (run_it) script_fseek(script, start, 0);
    return true;
  }
  return false;
}

// BREAK goes on behind the closing line of a loop, CONTINUE with it.
static int leave_loop(command_call& call, bool run_end, const std::string& verb) {
  if (call.answered()) return 0;
  cmd_context* context = call.context();
  const std::string doing = static_cast<char>(toupper(verb[0])) + verb.substr(1);
  if (const auto name = call.next_word(longest_name)) {
    if (script_find_marker_line(context->script, "}", name->c_str(), run_end) == 0)
      return tcp_printf(context->reply, "303 O.K. %s loop %s.\n", doing.c_str(), name->c_str());
    script_log(context, LOG_SEV_ERROR, doing + " loop " + *name + " failed.\n");
    return tcp_printf(context->reply, "501 Error: %s loop %s failed.\n", doing.c_str(), name->c_str());
  }
  if (find_block_end(context->script, run_end)) {
    script_log(context, LOG_SEV_WARNING, doing + " unnamed loops is discouraged.\n");
    return call.ok(("But " + verb + " unnamed loops is discouraged.").c_str());
  }
  script_log(context, LOG_SEV_ERROR, doing + " unnamed loop failed.\n");
  return call.fail((doing + " unnamed loop failed.").c_str());
}

int tcp_cmd_loop_break(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([label])", command_call::optional);
  return leave_loop(call, false, "breaking");
}

int tcp_cmd_loop_continue(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name])", command_call::optional);
  return leave_loop(call, true, "continuing");
}

// Runs only when the block of the case before it goes on into this one.
int tcp_cmd_loop_case(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([label])");
  if (call.answered()) return 0;
  if (!call.next_word(longest_name)) return call.usage();
  script_log(context, LOG_SEV_DEBUG, "Fallthough in switch statement.\n");
  return call.ok("Case label");
}
