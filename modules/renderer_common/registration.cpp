#include "modules/renderer_common/registration.h"

static constexpr uint32_t flags = RESOURCE_ACTIVE | RESOURCE_VISIBLE;
static constexpr int priority = 500;

void module_table::add() const {
  if (type_) renderer_register(nullptr, name_, type_, nullptr, flags, priority);
  if (commands_) command_register(list_, name_, commands_, nullptr, flags, priority);
  if (keys_) keys_register(list_, name_, keys_, nullptr, flags, priority);
}

void module_table::remove() const {
  if (type_) renderer_unregister(nullptr, name_);
  if (commands_) command_unregister(list_, name_);
  if (keys_) keys_unregister(list_, name_);
}

int add_tables(std::span<const module_table> tables) {
  if (!module_matches_host()) return 1;
  for (const module_table& table : tables) table.add();
  return 0;
}

void remove_tables(std::span<const module_table> tables) {
  for (auto table = tables.rbegin(); table != tables.rend(); ++table) table->remove();
}
