// Commands: their tables, the context in which they run, and the lookup that turns a name into a handler
// call.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "core/export.h"
#include "core/registry.h"

struct auth_session;
struct cmd_context;
struct cmdentry;
struct script_handle;
struct tcp_connection;
struct var_scope;
struct view;

// `args` is the rest of the line after the command's name, null when nothing follows. Handlers may write into
// it. Headers list them by the file that holds them: "command_function paint, erase;".
using command_function = int(cmdentry* row, cmd_context* context, char* args);
using cmd_handler = command_function*;

enum cmdentry_flags : uint32_t { CMD_ENABLED = 0x1, CMD_LISTED = 0x2, CMD_DEPRECATED = 0x100 };

// One row of a command table; a row without a name ends the table. A row whose name is empty and whose help
// text begins with "# " is a section heading.
struct cmdentry {
  const char* name = nullptr;
  const char* help = nullptr;  // ends with the synopsis in parentheses
  cmd_handler handler = nullptr;
  void* value = nullptr;  // for the generic setters: the value, or a pointer to its base object
  int32_t offset = -1;    // -1: value is the address itself. Event tables keep their event mask here.
  double minimum = 0;
  double maximum = 0;
  uint32_t view_flags = 0;
  uint32_t volume_flags = 0;
  uint32_t flags = CMD_ENABLED | CMD_LISTED;
  int (*destructor)(cmdentry* row) = nullptr;
  void* priv = nullptr;
};

constexpr cmdentry cmd_section(const char* title) {
  cmdentry row;
  row.name = "";
  row.help = title;
  row.flags = CMD_LISTED;
  return row;
}

struct cmd_context {
  tcp_connection* reply = nullptr;  // null drops all replies
  var_scope* scope = nullptr;
  script_handle* script = nullptr;  // the running script, if the command comes from one
  char result_name[32] = "";        // variable that receives the command's result
  int status = 0;
  cmd_context* parent = nullptr;
  std::shared_ptr<auth_session> session;  // who asks
  bool last_if = true;                    // the last IF of this context was true: ELSE asks
  int depth = 0;  // nesting of macros, functions and expressions below the outermost context
};

ZT_API int cmdContextInit(cmd_context* context, cmd_context* parent);
ZT_API void cmdContextExit(cmd_context* context);

// The scope behind $root.context. Setting returns 1 when there is no such variable.
ZT_API var_scope* context_link_get();
ZT_API int context_link_set(var_scope* scope);

// A context for the life of a block.
class scoped_context : public cmd_context {
 public:
  explicit scoped_context(cmd_context* outer = nullptr) { cmdContextInit(this, outer); }
  ~scoped_context() { cmdContextExit(this); }
  scoped_context(const scoped_context&) = delete;
  scoped_context& operator=(const scoped_context&) = delete;
};

enum command_event : uint32_t {
  EVENT_PRERENDER = 1,
  EVENT_POSTRENDER = 2,
  EVENT_CLOSE = 4,
  EVENT_RESIZE = 8,
  EVENT_TIMER = 16,
  EVENT_LOGIN = 32,
};
ZT_API const bitname command_eventflags_bitnames[];
ZT_API int command_was_ran;  // set whenever a command ran

ZT_API int command_register(resourcelist* list, const char* name, cmdentry* table, resource_owner owner,
                            uint32_t flags, int priority);
ZT_API int command_unregister(resourcelist* list, const char* name);
ZT_API resource* command_find_resource_by_name(resourcelist* list, const char* name);
ZT_API void command_unregister_all(resourcelist* list);

// Tables made at run time: see core/registry.h for what they return.
ZT_API cmdentry* command_list_alloc();
ZT_API cmdentry* command_list_insert(cmdentry* table, int position, const cmdentry* row);
ZT_API cmdentry* command_list_delete(cmdentry* table, int index);
ZT_API void command_list_free(cmdentry* table);
ZT_API int command_destructor_freepriv(cmdentry* row);

// What the floor of the views adds: commands work on the current view unless they name another one.
ZT_API view* curview;
struct view_commands {
  // The row in the tables that a view offers, which come before the global ones, or null.
  cmdentry* (*find)(view* where, const char* name, uint32_t hash) = nullptr;
  void (*ran)() = nullptr;  // after every command
};
extern view_commands commands_of_views;

// The first enabled row of that name, or null.
cmdentry* find_command(resourcelist* list, const char* name, uint32_t hash);
// Runs the first enabled row of that name: 1, or 0 when there is none.
ZT_API int command_do_action(resourcelist* list, const char* name, char* args, cmd_context* context);
// The same over all lists that a view offers, then the global one; answers 400 when nothing is found.
ZT_API int command_do_actions(view* where, const char* name, char* args, cmd_context* context);
// For callers that keep the name's hash, and perhaps what was found the last time.
struct found_command {
  cmdentry* row = nullptr;  // one of the program's own commands, as long as the two below are the same
  const view* where = nullptr;
  uint64_t offers = 0;
};
uint32_t command_hash(std::string_view name);
int command_do_hashed(view* where, const char* name, uint32_t hash, char* args, cmd_context* context,
                      found_command* found = nullptr);
// Runs the enabled rows of an event list whose mask shares a bit; nonzero when there was one. Without a
// context they get a fresh one.
ZT_API int command_do_action_on_event(resourcelist* list, uint32_t mask, void* data, cmd_context* context);

ZT_API int command_list(resourcelist* list, tcp_connection* connection, const char* pattern);
ZT_API int command_apropos(resourcelist* list, tcp_connection* connection, const char* keyword);
