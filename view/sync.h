// Keeps fields of different objects equal: coupled cameras, linked settings, watched counters.
//
// Whoever changes a field announces it with sync_send; the engine copies the bytes into every partner, marks
// the partner's object and runs its callback. It relies on the command lock.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/export.h"

enum sync_flags : uint32_t { SYNC_SENDS = 1, SYNC_RECEIVES = 2, SYNC_BOTH = 3 };

struct sync_item {
  void* base = nullptr;  // the object
  size_t base_size = 0;
  void* field = nullptr;
  size_t field_size = 0;
  uint32_t flags = 0;
  uint32_t* dirty = nullptr;  // receives dirty_bits with a copy
  uint32_t dirty_bits = 0;
  void (*callback)(sync_item*) = nullptr;
  uint32_t spare = 0;
  void** follow = nullptr;  // takes its base from this pointer, such as the current view
};

struct synclist {
  int count;
  int capacity;
  sync_item* items;
};
struct syncpool_type {
  int count;
  int capacity;
  synclist* lists;
};
ZT_API syncpool_type syncpool;

ZT_API int sync_send(sync_item* changed);
ZT_API int sync_send_tolist(sync_item* changed, synclist* list);
ZT_API int sync_send_indirect(void** follow);
ZT_API int sync_add_pair(sync_item* a, sync_item* b);
ZT_API int sync_add_pair_ext(sync_item* a, sync_item* b, int options);
ZT_API int sync_remove(sync_item* item);
ZT_API int sync_remove_base(const void* base, size_t size);
ZT_API int sync_remove_indirect(void** follow);

// Announces a field of an object.
template <class Object, class Field>
int sync_send_field(Object* object, Field* field) {
  if (!syncpool.count) return 0;
  sync_item item;
  item.base = object;
  item.base_size = sizeof(Object);
  item.field = field;
  item.field_size = sizeof(Field);
  return sync_send(&item);
}
