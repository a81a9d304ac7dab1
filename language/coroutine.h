// Coroutines: command lines that run in phases of the drawing. Whoever drives a phase runs them.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/registry.h"

struct cmd_context;

enum coroutine_phase : uint32_t { COROUTINE_PRERENDER = 0x1, COROUTINE_POSTRENDER = 0x2 };

// Without a list they mean the program's own. 0, or 1 for what cannot be done.
ZT_API int coroutine_register(resourcelist* list, const char* name, uint32_t phases, const char* command,
                              int priority);
ZT_API int coroutine_unregister(resourcelist* list, const char* name);
ZT_API int coroutine_runall(resourcelist* list, uint32_t phases);
// Writes those of a name, or all for an empty one.
ZT_API int coroutine_list(resourcelist* list, cmd_context* context, const char* pattern);
