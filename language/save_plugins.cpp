#include "language/save_plugins.h"

#include <strings.h>

#include <cstring>

#include "language/reply.h"

int saveplugin_register(resourcelist* list, const char* name, saveplugin* table, resource_owner owner,
                        uint32_t flags, int priority) {
  return resource_register(list, name, table, owner, flags, priority);
}
int saveplugin_unregister(resourcelist* list, const char* name) { return resource_unregister(list, name); }
resource* saveplugin_find_resource_by_name(resourcelist* list, const char* name) {
  return resource_find_by_name(list, name);
}

saveplugin* saveplugin_list_alloc() { return table_alloc<saveplugin>(); }
saveplugin* saveplugin_list_insert(saveplugin* table, int position, const saveplugin* row) {
  return table_insert(table, position, *row);
}
saveplugin* saveplugin_list_delete(saveplugin* table, int index) { return table_delete(table, index); }
void saveplugin_list_free(saveplugin* table) { table_free(table); }
int saveplugin_destructor_freepriv(saveplugin* row) { return row_free_priv(row); }

saveplugin* saveplugin_find_plugin_by_name(resourcelist* list, const char* module, const char* plugin) {
  const resource* const node = resource_find_by_name(list, module);
  if (!node) return nullptr;
  for (auto* row = static_cast<saveplugin*>(node->table); row->name; ++row) {
    if (row->flags & SAVE_ENABLED && strcmp(row->name, plugin) == 0) return row;
  }
  return nullptr;
}

saveplugin* saveplugin_find_plugin_by_number(resourcelist* list, int n) {
  const char *module, *plugin;
  if (saveplugin_find_pluginname_by_number(list, n, &module, &plugin) != 0) return nullptr;
  return saveplugin_find_plugin_by_name(list, module, plugin);
}

int saveplugin_find_pluginname_by_number(const resourcelist* list, int n, const char** module,
                                         const char** plugin) {
  if (!list || n < 0) return 1;
  for (const resource* node = list->first; node; node = node->next) {
    for (const auto* row = static_cast<const saveplugin*>(node->table); row->name; ++row) {
      if (!(row->flags & SAVE_ENABLED) || n-- > 0) continue;
      *module = node->name;
      *plugin = row->name;
      return 0;
    }
  }
  return 1;
}

int saveplugin_list(resourcelist* list, tcp_connection* connection, const char* pattern) {
  for (const resource* node = list->first; node; node = node->next) {
    if (*pattern && strcasecmp(pattern, node->name) != 0) continue;
    tcp_printf(connection, "300- ** MODULE: %s\n", node->name);
    for (const auto* row = static_cast<const saveplugin*>(node->table); row->name; ++row) {
      if (!(row->flags & SAVE_LISTED)) continue;
      tcp_printf(connection, "300- %s:%s - %s\n", row->operations->name, row->name, row->description);
    }
  }
  return 0;
}
