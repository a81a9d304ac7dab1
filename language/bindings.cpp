#include "language/bindings.h"

#include <strings.h>

#include <string>

#include "language/command.h"
#include "language/reply.h"

namespace {

int register_rows(resourcelist* list, const char* name, void* table, resource_owner owner, uint32_t flags,
                  int priority) {
  return list ? resource_register(list, name, table, owner, flags, priority) : 1;
}

int unregister_rows(resourcelist* list, const char* name) {
  return list ? resource_unregister(list, name) : 1;
}

// Calls write(row) for the rows of the modules that a pattern names.
template <class Row, class Write>
int list_rows(const resourcelist* list, tcp_connection* connection, const char* pattern, Write write) {
  if (!list) return 1;
  for (const resource* node = list->first; node; node = node->next) {
    if (*pattern && strcasecmp(pattern, node->name) != 0) continue;
    tcp_printf(connection, "300- ** MODULE: %s\n", node->name);
    for (auto* row = static_cast<const Row*>(node->table); row->name; ++row) write(*row);
  }
  return 0;
}

template <class Row, class Matches>
int allow_rows(resourcelist* list, int on, Matches matches) {
  int changed = 0;
  table_walk<Row> walk(list);
  while (Row* const row = walk.next()) {
    if (!row->handler || !matches(*row)) continue;
    row->flags = on ? row->flags | BINDING_ENABLED : row->flags & ~uint32_t{BINDING_ENABLED};
    ++changed;
  }
  return changed;
}

std::string key_label(uint32_t key) {
  static const char* const named[] = {"<Up>",   "<Down>", "<Left>", "<Right>",
                                      "<PgUp>", "<PgDn>", "<Home>", "<End>"};
  constexpr uint32_t insert = 0xe022, up = 0xe032, end = 0xe039, f1 = 0xe101, f12 = 0xe10c;
  if (key >= 0x20 && key <= 0x7e) return {'\'', static_cast<char>(key), '\''};
  if (key <= 30) return std::string("Ctrl-") + static_cast<char>(key + 64);
  if (key == 0x7f) return "<Del>";
  if (key == insert) return "<Ins>";
  if (key >= up && key <= end) return named[key - up];
  if (key >= f1 && key <= f12) return "<F" + std::to_string(key - f1 + 1) + ">";
  return "Special";
}

// The second and third are written in ISO 8859-1: a raised two and three.
const bitname kind_names[] = {{"Move", MOUSE_MOVE},   {"Press", MOUSE_PRESS}, {"Release", MOUSE_RELEASE},
                              {"\xb2", MOUSE_DOUBLE}, {"\xb3", MOUSE_TRIPLE}, {"Hover", MOUSE_HOVER},
                              {"Long", MOUSE_LONG}};
const bitname button_letters[] = {{"L", MOUSE_LEFT}, {"R", MOUSE_RIGHT}, {"M", MOUSE_MIDDLE}, {"4", 0x8},
                                  {"5", 0x10},       {"A", MOUSE_ANY},   {"N", MOUSE_NONE}};

template <size_t Count>
std::string joined(const bitname (&names)[Count], uint32_t bits, const char* between) {
  std::string text;
  for (const bitname& each : names) {
    if (!(bits & static_cast<uint32_t>(each.value))) continue;
    if (!text.empty()) text += between;
    text += each.name;
  }
  return text;
}

}  // namespace

int keys_register(resourcelist* list, const char* name, keyentry* table, resource_owner owner, uint32_t flags,
                  int priority) {
  return register_rows(list, name, table, owner, flags, priority);
}
int keys_unregister(resourcelist* list, const char* name) { return unregister_rows(list, name); }
resource* keys_find_resource_by_name(resourcelist* list, const char* name) {
  return resource_find_by_name(list, name);
}
int keys_unregister_all(resourcelist* list) { return table_unregister_all<keyentry>(list); }

int mouse_register(resourcelist* list, const char* name, mouseentry* table, resource_owner owner,
                   uint32_t flags, int priority) {
  return register_rows(list, name, table, owner, flags, priority);
}
int mouse_unregister(resourcelist* list, const char* name) { return unregister_rows(list, name); }
resource* mouse_find_resource_by_name(resourcelist* list, const char* name) {
  return resource_find_by_name(list, name);
}
int mouse_unregister_all(resourcelist* list) { return table_unregister_all<mouseentry>(list); }

int inputs_register(resourcelist* list, const char* name, inputentry* table, resource_owner owner,
                    uint32_t flags, int priority) {
  return register_rows(list, name, table, owner, flags, priority);
}
int inputs_unregister(resourcelist* list, const char* name) { return unregister_rows(list, name); }
resource* inputs_find_resource_by_name(resourcelist* list, const char* name) {
  return resource_find_by_name(list, name);
}

void bindings_unregister_all(binding_lists* lists) {
  command_unregister_all(&lists->command);
  command_unregister_all(&lists->event);
  keys_unregister_all(&lists->key);
  mouse_unregister_all(&lists->mouse);
  table_unregister_all<inputentry>(&lists->input);
}

keyentry* keys_list_alloc() { return table_alloc<keyentry>(); }
keyentry* keys_list_insert(keyentry* table, int position, const keyentry* row) {
  return table_insert(table, position, *row);
}
keyentry* keys_list_delete(keyentry* table, int index) { return table_delete(table, index); }
void keys_list_free(keyentry* table) { table_free(table); }
int keys_destructor_freepriv(keyentry* row) { return row_free_priv(row); }

mouseentry* mouse_list_alloc() { return table_alloc<mouseentry>(); }
mouseentry* mouse_list_insert(mouseentry* table, int position, const mouseentry* row) {
  return table_insert(table, position, *row);
}
mouseentry* mouse_list_delete(mouseentry* table, int index) { return table_delete(table, index); }
void mouse_list_free(mouseentry* table) { table_free(table); }
int mouse_destructor_freepriv(mouseentry* row) { return row_free_priv(row); }

inputentry* inputs_list_alloc() { return table_alloc<inputentry>(); }
inputentry* inputs_list_insert(inputentry* table, int position, const inputentry* row) {
  return table_insert(table, position, *row);
}
inputentry* inputs_list_delete(inputentry* table, int index) { return table_delete(table, index); }
int inputs_destructor_freepriv(inputentry* row) { return row_free_priv(row); }

int keys_list(resourcelist* list, tcp_connection* connection, const char* pattern) {
  return list_rows<keyentry>(list, connection, pattern, [&](const keyentry& row) {
    if (!row.handler || !(row.flags & BINDING_ENABLED)) return;
    tcp_printf(connection, "300- %04x %-7s %s\n", row.key, key_label(row.key).c_str(),
               row.help ? row.help : "");
  });
}

int mouse_list(resourcelist* list, tcp_connection* connection, const char* pattern) {
  return list_rows<mouseentry>(list, connection, pattern, [&](const mouseentry& row) {
    if (!(row.flags & BINDING_VISIBLE)) {
      debug_printf(LOG_SYS_MOUSE, LOG_SEV_DEBUG, "Invisible command %s not shown.\n", row.name);
      return;
    }
    tcp_printf(connection, "300- %c%-10s %s (mod&%08x)=%08x btn=%s\n300-   %s\n",
               row.flags & BINDING_ENABLED ? ' ' : 'D', row.name, joined(kind_names, row.kinds, "/").c_str(),
               row.modmask, row.modvalue, joined(button_letters, row.buttons, "").c_str(),
               row.help ? row.help : "");
  });
}

int inputs_list(resourcelist* list, tcp_connection* connection, const char* pattern) {
  return list_rows<inputentry>(list, connection, pattern, [&](const inputentry& row) {
    if (!row.handler || !(row.flags & BINDING_ENABLED)) return;
    tcp_printf(connection, "300- %s %s\n", row.name, row.help ? row.help : "");
  });
}

int keys_allow(resourcelist* list, uint32_t key, int on) {
  return allow_rows<keyentry>(list, on,
                              [&](const keyentry& row) { return key == any_key || row.key == key; });
}

int mouse_allow(resourcelist* list, const char* name, int on) {
  const bool all = strcmp(name, "*") == 0;
  return allow_rows<mouseentry>(list, on,
                                [&](const mouseentry& row) { return all || strcmp(row.name, name) == 0; });
}

bool mouse_matches(const mouseentry& row, const mouse_event& event) {
  if (!(event.kind & row.kinds) || (event.modifiers & row.modmask) != row.modvalue) return false;
  if ((row.buttons & MOUSE_LONG) && !(event.kind & MOUSE_LONG)) return false;
  switch (event.kind & (MOUSE_MOVE | MOUSE_PRESS | MOUSE_RELEASE | MOUSE_HOVER)) {
    case MOUSE_MOVE:
    case MOUSE_HOVER:
      return row.buttons & (event.buttons | (event.buttons & 0xff ? MOUSE_ANY : MOUSE_NONE));
    case MOUSE_PRESS:
    case MOUSE_RELEASE:
      return row.buttons & (event.button | MOUSE_ANY);
    default:
      return true;
  }
}
