#include "language/save_plugins.h"

#include <strings.h>

#include "language/reply.h"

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
