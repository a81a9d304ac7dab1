// The commands that a view brings along: its own, those of its window and those of the renderers that it
// shows.
#include "gui/window.h"
#include "language/command.h"
#include "view/view.h"

namespace {

// Leaves `currenderer` at the renderer instance whose type's table has the row.
cmdentry* find_among_bindings(view* where, const char* name, uint32_t hash) {
  renderer* const current = where->current_renderer;
  currenderer = current;
  if (cmdentry* row = find_command(&where->bindings.command, name, hash)) return row;
  if (where->window) {
    if (cmdentry* row = find_command(&where->window->bindings.command, name, hash)) return row;
  }
  if (current && current->type) {
    if (cmdentry* row = find_command(&current->type->bindings.command, name, hash)) return row;
  }
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    if (!node->instance->type || node->instance->type == (current ? current->type : nullptr)) continue;
    currenderer = node->instance;
    if (cmdentry* row = find_command(&node->instance->type->bindings.command, name, hash)) return row;
  }
  return nullptr;
}

cmdentry* find_of_view(view* where, const char* name, uint32_t hash) {
  renderer* const before = currenderer;
  cmdentry* const row = find_among_bindings(where, name, hash);
  if (!row) currenderer = before;
  return row;
}

void command_ran() {
  if (!curview) return;
  currenderer = curview->current_renderer;  // the command may have been that of another one
  // Coupled programs follow a script's every step, even when no frame comes between them.
  if (curview->changed & VIEW_RERENDER) bus_send_view(curview);
}

[[gnu::constructor]] void join_commands() { commands_of_views = {find_of_view, command_ran}; }

}  // namespace
