// What keys, the mouse and input devices do: tables of rows, registered in the lists of views, windows,
// renderer types and the program, as commands are.
//
//   keyentry keys[] = {{.name = "next", .key = 'n', .help = "Next slice", .handler = next_slice}, {}};
//   keys_register(&global_state.key, "slices", keys, owner, RESOURCE_ACTIVE | RESOURCE_VISIBLE, 500);
//
// A handler returns nonzero when it took the event. gui/input_bindings.h offers events to the rows.
#pragma once

#include <cstdint>
#include <memory>

#include "core/export.h"
#include "core/registry.h"
#include "language/input_vars.h"

struct auth_session;
struct cmd_context;
struct gii_key_event;
struct tcp_connection;
union gii_event;

enum binding_flags : uint32_t { BINDING_ENABLED = 0x1, BINDING_VISIBLE = 0x2 };

constexpr uint32_t any_key = 0xe000;  // no key of its own

// Each kind of table ends with an empty row.
struct keyentry {
  const char* name = nullptr;
  uint32_t key = any_key;  // the symbol: what the key means, not what is printed on it
  const char* help = nullptr;
  // The pointer's position is that in the view.
  int (*handler)(keyentry* row, const gii_key_event* event, input_point pointer,
                 const std::shared_ptr<auth_session>& session) = nullptr;
  uint32_t flags = BINDING_ENABLED;
  int (*destructor)(keyentry* row) = nullptr;
  void* priv = nullptr;
};

enum mouse_kind : uint32_t {
  MOUSE_MOVE = 0x1,
  MOUSE_PRESS = 0x2,
  MOUSE_RELEASE = 0x4,
  MOUSE_DOUBLE = 0x8,
  MOUSE_TRIPLE = 0x10,
  MOUSE_HOVER = 0x100,
  MOUSE_LONG = 0x200,
};
enum mouse_button : uint32_t {
  MOUSE_LEFT = 0x1,
  MOUSE_RIGHT = 0x2,
  MOUSE_MIDDLE = 0x4,
  MOUSE_ANY = 0x10000000,
  MOUSE_NONE = 0x20000000,
};

struct mouse_event {
  input_point relative = {}, absolute = {};
  input_point view = {};  // the pixel of the view
  input_point window = {};
  input_point wheel = {};
  uint32_t kind = 0;       // of mouse_kind
  uint32_t button = 0;     // that was pressed or released, of mouse_button
  uint32_t buttons = 0;    // that are held
  uint32_t modifiers = 0;  // as getggimodmask() has them
};

struct mouseentry {
  const char* name = nullptr;
  uint32_t modvalue = 0;  // of the modifiers in modmask
  uint32_t modmask = 0;
  uint32_t kinds = 0;    // of mouse_kind
  uint32_t buttons = 0;  // for a move or hover those that are held; bit 0x200: for long presses only
  const char* help = nullptr;
  int (*handler)(mouseentry* row, const mouse_event* event, cmd_context* context) = nullptr;
  uint32_t flags = BINDING_ENABLED | BINDING_VISIBLE;
  int (*destructor)(mouseentry* row) = nullptr;
  void* priv = nullptr;
};

constexpr uint32_t any_origin = 0;  // no source has it

struct inputentry {
  const char* name = nullptr;
  const char* help = nullptr;
  uint32_t origin = any_origin;  // of the device
  int (*handler)(inputentry* row, const gii_event* event,
                 const std::shared_ptr<auth_session>& session) = nullptr;
  uint32_t flags = BINDING_ENABLED;
  int (*destructor)(inputentry* row) = nullptr;
  void* priv = nullptr;
};

// Lists: as command_register and the like. 1 or null without a list.
ZT_API int keys_register(resourcelist* list, const char* name, keyentry* table, resource_owner owner,
                         uint32_t flags, int priority);
ZT_API int keys_unregister(resourcelist* list, const char* name);
ZT_API resource* keys_find_resource_by_name(resourcelist* list, const char* name);
ZT_API int keys_unregister_all(resourcelist* list);
ZT_API int mouse_register(resourcelist* list, const char* name, mouseentry* table, resource_owner owner,
                          uint32_t flags, int priority);
ZT_API int mouse_unregister(resourcelist* list, const char* name);
ZT_API resource* mouse_find_resource_by_name(resourcelist* list, const char* name);
ZT_API int mouse_unregister_all(resourcelist* list);
ZT_API int inputs_register(resourcelist* list, const char* name, inputentry* table, resource_owner owner,
                           uint32_t flags, int priority);
ZT_API int inputs_unregister(resourcelist* list, const char* name);
ZT_API resource* inputs_find_resource_by_name(resourcelist* list, const char* name);
// All five lists of a view, a window or a renderer instance that ends.
ZT_API void bindings_unregister_all(binding_lists* lists);

// Tables made at run time: see core/registry.h for what they return.
ZT_API keyentry* keys_list_alloc();
ZT_API keyentry* keys_list_insert(keyentry* table, int position, const keyentry* row);
ZT_API keyentry* keys_list_delete(keyentry* table, int index);
ZT_API void keys_list_free(keyentry* table);
ZT_API int keys_destructor_freepriv(keyentry* row);
ZT_API mouseentry* mouse_list_alloc();
ZT_API mouseentry* mouse_list_insert(mouseentry* table, int position, const mouseentry* row);
ZT_API mouseentry* mouse_list_delete(mouseentry* table, int index);
ZT_API void mouse_list_free(mouseentry* table);
ZT_API int mouse_destructor_freepriv(mouseentry* row);
ZT_API inputentry* inputs_list_alloc();
ZT_API inputentry* inputs_list_insert(inputentry* table, int position, const inputentry* row);
ZT_API inputentry* inputs_list_delete(inputentry* table, int index);
ZT_API int inputs_destructor_freepriv(inputentry* row);

// Write the rows of the module that the pattern names, or of all for an empty one.
ZT_API int keys_list(resourcelist* list, tcp_connection* connection, const char* pattern);
ZT_API int mouse_list(resourcelist* list, tcp_connection* connection, const char* pattern);
ZT_API int inputs_list(resourcelist* list, tcp_connection* connection, const char* pattern);

// Switch rows on and off: those of a key, or of all for any_key; those of a name, or of all for "*". How
// many.
ZT_API int keys_allow(resourcelist* list, uint32_t key, int on);
ZT_API int mouse_allow(resourcelist* list, const char* name, int on);

bool mouse_matches(const mouseentry& row, const mouse_event& event);

// Offers an event to the rows of a list that match. Whoever takes it ends its own table, or with
// `first_taken` the whole offer; then tables that are switched off are left out, too. What the last handler
// answered.
enum class offer_rule { each_table, first_taken };
template <class Row, class Matches, class Run>
int offer_to_rows(const resourcelist* list, offer_rule rule, Matches matches, Run run) {
  int result = 0;
  table_walk<Row> walk(list);
  while (Row* const row = walk.next()) {
    if (rule == offer_rule::first_taken && !(walk.node()->flags & RESOURCE_ACTIVE)) {
      walk.leave_table();
      continue;
    }
    if (!row->handler || !(row->flags & BINDING_ENABLED) || !matches(*row)) continue;
    result = run(row);
    if (result && rule == offer_rule::first_taken) return result;
    if (result) walk.leave_table();
  }
  return result;
}
