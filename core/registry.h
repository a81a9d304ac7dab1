// Registry lists: named, prioritised tables of commands, events, keys, mouse actions, inputs and save
// plug-ins.
//
// One list of each kind is global; views, windows and renderer types carry their own. A list holds one node
// per registered table, highest priority first and among equals the newest first. The command lock serialises
// them.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/log.h"

enum resource_flags : uint32_t {
  RESOURCE_ACTIVE = 0x1,
  RESOURCE_VISIBLE = 0x2,
  RESOURCE_VISGUI = 0x4,
  RESOURCE_ALLOCATED = 0x10000000,  // the table was made at run time
};

using resource_owner = void (*)();

struct resource {
  resource* next;
  char name[32];
  void* table;
  resource_owner owner;
  uint32_t flags;
  int priority;
};

struct resourcelist {
  resource* first = nullptr;
  int uses = 0;  // readers, or -1 while held exclusively: finds nested misuse, guards nothing
  const char* holder = nullptr;
};

ZT_API const bitname resourcelist_bitnames[];

ZT_API int resource_register(resourcelist* list, const char* name, void* table, resource_owner owner,
                             uint32_t flags, int priority);
ZT_API int resource_unregister(resourcelist* list, const char* name);
ZT_API resource* resource_find_by_name(resourcelist* list, const char* name);

// Grows with every change of any registry list or of a table in one: what was looked up before may be stale.
uint64_t registry_generation();
void registry_changed();

// The five lists that views, windows and renderer types carry.
struct binding_lists {
  resourcelist mouse, key, command, event, input;
};
