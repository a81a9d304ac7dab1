#include <strings.h>

#include "core/global_state.h"
#include "core/paths.h"
#include "language/command.h"
#include "language/reply.h"

int command_list(resourcelist* list, tcp_connection* connection, const char* pattern) {
  if (!list) list = &global_state.command;
  const bool every = !*pattern || strcmp(pattern, "*") == 0;
  for (const resource* node = list->first; node; node = node->next) {
    if (!every && strcasecmp(pattern, node->name) != 0) continue;
    tcp_printf(connection, "300- ** MODULE: %s\n", node->name);
    if (!*pattern) continue;
    for (auto* row = static_cast<const cmdentry*>(node->table); row->name; ++row) {
      if (!(row->flags & CMD_LISTED)) {
        debug_printf(LOG_SYS_COMMAND, LOG_SEV_DEBUG, "Invisible command %s not shown.\n", row->name);
        continue;
      }
      tcp_printf(connection, "300- %c%-16s %s\n", row->flags & CMD_ENABLED ? ' ' : 'D', row->name,
                 row->help ? row->help : "");
    }
  }
  return 0;
}

int command_apropos(resourcelist* list, tcp_connection* connection, const char* keyword) {
  if (!list) return -1;
  for (const resource* node = list->first; node; node = node->next) {
    for (auto* row = static_cast<const cmdentry*>(node->table); row->name; ++row) {
      const char* help = row->help ? row->help : "";
      if (zt_strcasestr(help, keyword) || zt_strcasestr(row->name, keyword)) {
        tcp_printf(connection, "300- %-16s %s\n", row->name, help);
      }
    }
  }
  return 0;
}
