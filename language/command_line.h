// From a line of text to a running command.
//
// Comments and blank lines do nothing; a leading "-" silences the log; "$name =" stores the command's result;
// every expression between "${" and "}" is replaced by its value; the first word then names the command.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "core/export.h"

struct cmd_context;

enum command_line_flags : uint32_t { LINE_QUIET = 0x1 };
constexpr size_t longest_command_line = 10240;  // with the terminator; what does not fit is not substituted

ZT_API int parse_command(char* line, int size, char** command, char** rest, uint32_t* flags,
                         cmd_context* context);
ZT_API int parse_and_run_command_in_curview(cmd_context* context, char* line, int size);
ZT_API int parse_subst_all(char* text, int size, int length, cmd_context* context);
ZT_API int parse_command_push_macroargs(cmd_context* context, const char* name, char* args);
ZT_API int parse_command_pop_macroargs();

// A line that will run again: literal text and compiled expressions in order, and the command found last
// time. Running it has the same effect as parse_and_run_command_in_curview on its text.
struct prepared_line;
struct prepared_line_delete {
  void operator()(prepared_line* line) const;
};
using prepared_line_ptr = std::unique_ptr<prepared_line, prepared_line_delete>;
prepared_line_ptr prepare_line(std::string_view text);
int run_prepared_line(cmd_context* context, prepared_line& line);
