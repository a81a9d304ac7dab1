#include "core/save_plugins.h"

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
