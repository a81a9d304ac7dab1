#include "core/command_line.h"

#include <cctype>
#include <cstdlib>
#include <cstring>

#include "core/command.h"
#include "core/reply.h"
#include "core/tokenise.h"
#include "core/vars.h"
#include "script/expression.h"
#include "view/view.h"

static bool is_white(char c) { return isspace(static_cast<unsigned char>(c)); }

int parse_subst_all(char* text, int size, int length, cmd_context* context) {
  char* const end = text + size;  // of the buffer
  char* after = text + length;    // the terminator
  char* dollar = text;
  while ((dollar = strchr(dollar, '$'))) {
    if (dollar[1] == ' ') {
      memmove(dollar + 1, dollar + 2, after - (dollar + 1));
      --after;
      ++dollar;
      continue;
    }
    if (dollar[1] != '{') {
      ++dollar;
      continue;
    }
    char* behind = dollar;
    char* value = nullptr;
    if (formula_parser2(&behind, &value, context) != 0) return 1;
    const size_t value_length = value ? strlen(value) : 0;
    const size_t rest = after - behind;
    if (dollar + value_length + rest < end) {
      memmove(dollar + value_length, behind, rest + 1);
      memcpy(dollar, value, value_length);
      after = dollar + value_length + rest;
      dollar += value_length;
    } else {
      dollar = behind;
    }
    free(value);
  }
  return 0;
}

// Reads what may stand before the command: "-" and "$name =". 1 when the latter is malformed.
static int read_prefixes(char** cursor, uint32_t* flags, cmd_context* context) {
  if (flags && **cursor == '-') {
    *flags |= LINE_QUIET;
    ++*cursor;
  }
  context->result_name[0] = 0;
  if (**cursor != '$' || (*cursor)[1] == '{') return 0;
  ++*cursor;
  if (parse_getidentifier(cursor, context->result_name, sizeof context->result_name) != 0) {
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "error parsing return variable name from %s.\n", *cursor);
    return 1;
  }
  parse_skipwhitespace(cursor);
  if (**cursor != '=') {
    debug_printf(LOG_SYS_COMMAND, LOG_SEV_ERROR, "Missing '=' after return variable name: %s.\n", *cursor);
    return 1;
  }
  ++*cursor;
  parse_skipwhitespace(cursor);
  return 0;
}

// Ends the first word in place; what follows it and its white space, or null.
static char* split_word(char* line) {
  while (*line && !is_white(*line)) ++line;
  if (!*line) return nullptr;
  *line++ = 0;
  while (is_white(*line)) ++line;
  return *line ? line : nullptr;
}

int parse_command(char* line, int size, char** command, char** rest, uint32_t* flags, cmd_context* context) {
  *command = line;
  *rest = nullptr;
  if (flags) *flags = 0;
  char* const end = line + size;
  parse_skipwhitespace(&line);
  if (!*line || *line == '#' || *line == ':') {
    *command = line + strlen(line);
    return 0;
  }
  const int malformed = read_prefixes(&line, flags, context);
  *command = line;
  if (malformed) return 1;
  {
    const log_silence quiet(flags && (*flags & LINE_QUIET));
    parse_subst_all(line, static_cast<int>(end - line), static_cast<int>(strlen(line)), context);
  }
  *rest = split_word(line);
  return 0;
}

int parse_and_run_command_in_curview(cmd_context* context, char* line, int size) {
  char *command, *rest;
  uint32_t flags;
  if (parse_command(line, size, &command, &rest, &flags, context) != 0) {
    tcp_sayerror(context, REPLY_ERROR, "Cannot parse the result variable.");
    return 1;
  }
  if (!*command) return 1;
  debug_printf(LOG_SYS_COMMAND, LOG_SEV_JUNK, "parsed command: %s: %s\n", command, rest ? rest : "");
  const log_silence quiet(flags & LINE_QUIET);
  return command_do_actions(curview, command, rest, context);
}
