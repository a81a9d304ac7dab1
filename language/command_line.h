// From a line of text to a running command.
//
// Comments and blank lines do nothing; a leading "-" silences the log; "$name =" stores the command's result;
// every expression between "${" and "}" is replaced by its value; the first word then names the command.
// Also here: the readers that turn a word into an object of the system.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "core/export.h"
#include "platform/ggi.h"

struct cmd_context;
struct extrafield;
struct renderer;
struct view;
struct voxelfield;
struct window;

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

// Objects: "*" is all (null), "." the current one. 0, or 1 when there is none of that name.
ZT_API int parse_getview(char** cursor, view** result);
ZT_API int parse_getwindow(char** cursor, window** result);
// "renderer" in the current view, or "view/renderer". `where` may be null; "*" is then no view.
ZT_API int parse_getrenderer(char** cursor, renderer** result, view** where);
ZT_API int parse_getvolume(char** cursor, voxelfield** result);
// An optional choice, "-V volume" or "-r renderer" for what that one shows; without it the current volume.
ZT_API int parse_getvolopt(char** cursor, voxelfield** result);
// A field by name or path, looked up from the given container (volume/field_access.h).
ZT_API int parse_getfield(char** cursor, int kind, void* container, extrafield** result);
ZT_API int parse_getfield_curvol(char** cursor, extrafield** result);

// Classes such as "1-3,7", "200-" or "!0" (all others) into the class sets of a mask, which are emptied
// first. 0, 1 when nothing is left to read, -1 when it is no such list.
ZT_API int parse_getset(char** cursor, uint32_t set);

ZT_API int parse_getvartype(char** cursor, uint32_t* type);  // a var_type by its name
// Channels as hexadecimal numbers: 0, or what parse_gethex returned for the first that is none.
ZT_API int parse_getcolor(char** cursor, ggi_color* color);
ZT_API int parse_getcolor_a(char** cursor, ggi_color* color);

// Half-axes such as "x+yz-": bits +x, -x, +y, -y, +z, -z; an axis without a sign gives both. Constraint 1
// allows one half-axis, 2 one axis. Then single axes: x, y, z are 0 to 2; t, s, u and digits go on to 9. "g"
// marks world axes: each stands for the axis of the current volume next to it. 0 or 1.
ZT_API int parse_getaxisset(char** cursor, uint32_t* bits, uint32_t constraints);
ZT_API int parse_getaxis(char** cursor, int* axis);
ZT_API int parse_getaxis2(char** cursor, int* axis);
