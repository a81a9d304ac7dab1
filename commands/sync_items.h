// What the SYNC command links: settings of views and renderer instances, counters of changes, and variables,
// each by its name.
#pragma once

#include "language/sync.h"

struct cmd_context;
struct renderer;
struct varentry;
struct view;

// Reads an option with its words: "-g aspect", "-v view aspect", "-V aspect" (of the current view),
// "-r renderer aspect", "-R aspect" (of the current renderer) or "-w $variable". 0; 1 when no option is left;
// -1 for one that names nothing. `message` then says why.
ZT_API int parse_getsync(char** cursor, sync_item* item, const char** message, cmd_context* context);

// 0, or 1 for a variable whose value has no fixed size.
ZT_API int cmd_sync_mk_var_entry(sync_item* item, varentry* variable);

// The item of an aspect, compared in any case; false when there is no object or no such aspect. With `follow`
// it belongs to whatever that pointer points at.
bool sync_global_item(sync_item* item, const char* aspect);
bool sync_view_item(sync_item* item, const char* aspect, view* where, bool current);
bool sync_renderer_item(sync_item* item, const char* aspect, renderer* instance, bool current);
// The variable that an expression names; null for none, and for a value that is no variable.
varentry* sync_variable(const char* expression, cmd_context* context);
