// Who runs the program, and how it leaves the terminal.
#pragma once

#include <cstdio>

#include "core/export.h"

ZT_API int user_init();  // global_state.user becomes the login name
ZT_API int drop_to_group(const char* name);
ZT_API int drop_to_user(const char* name);
ZT_API int daemonize();  // 0 in the child, 1 in the parent
ZT_API int logprintf(int level, FILE* stream, const char* format, ...) __attribute__((format(printf, 3, 4)));
ZT_API void logprintf_setmaxlevel(int level);
