#include "core/registry.h"

#include <new>

static uint64_t generation = 1;
static registry_walk* walks = nullptr;  // those under way

const bitname resourcelist_bitnames[] = {
    {"active", RESOURCE_ACTIVE}, {"visible", RESOURCE_VISIBLE}, {"visGUI", RESOURCE_VISGUI}, {nullptr, 0}};

uint64_t registry_generation() { return generation; }

static uint64_t other_offers = 0;
uint64_t registry_offers() { return generation + other_offers; }
void registry_offers_changed() { ++other_offers; }

registry_walk::registry_walk(const resourcelist* list) : node_(list ? list->first : nullptr), next_(walks) {
  if (next_) next_->previous_ = this;
  walks = this;
}

registry_walk::~registry_walk() {
  (previous_ ? previous_->next_ : walks) = next_;
  if (next_) next_->previous_ = previous_;
}

void registry_node_removed(const resource* node) {
  ++generation;
  for (registry_walk* walk = walks; walk; walk = walk->next_) {
    if (walk->node_ != node) continue;
    walk->node_ = node->next;
    walk->table_ = nullptr;
  }
}

void registry_table_changed(const void* table, void* replacement, int position, int added) {
  ++generation;
  for (registry_walk* walk = walks; walk; walk = walk->next_) {
    if (walk->table_ != table) continue;
    walk->table_ = replacement;
    if (position < walk->row_) walk->row_ += added;
    if (position < walk->end_) walk->end_ += added;
  }
}

int resource_register(resourcelist* list, const char* name, void* table, resource_owner owner, uint32_t flags,
                      int priority) {
  if (!list) return 2;
  if (strlen(name) > 30) return 1;
  auto* node = new (std::nothrow) resource{nullptr, "", table, owner, flags, priority};
  if (!node) return 3;
  memcpy(node->name, name, strlen(name));
  resource** place = &list->first;
  while (*place && (*place)->priority > priority) place = &(*place)->next;
  node->next = *place;
  *place = node;
  ++generation;
  return 0;
}

int resource_unregister(resourcelist* list, const char* name) {
  if (!list) return 2;
  for (resource** place = &list->first; *place; place = &(*place)->next) {
    resource* node = *place;
    if (strcmp(node->name, name) != 0) continue;
    *place = node->next;
    registry_node_removed(node);
    delete node;
    if (!list->first) {
      delete list->index;
      list->index = nullptr;
    }
    return 0;
  }
  return 1;
}

resource* resource_find_by_name(resourcelist* list, const char* name) {
  for (resource* node = list ? list->first : nullptr; node; node = node->next) {
    if (strcmp(node->name, name) == 0) return node;
  }
  return nullptr;
}
