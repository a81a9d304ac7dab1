// Keeps fields of different objects equal: coupled cameras, linked settings, watched counters.
//
// Items that stay equal form a list. Whoever changes a field announces it; the engine copies the bytes into
// the partners, marks their objects and runs their callbacks. It knows addresses and sizes only, so objects
// take their items out before they end. It relies on the command lock.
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
  // Takes its base from this pointer, such as the current view, and moves on with it. No object: no copies.
  void** follow = nullptr;
};

// All return how many copies they made or items they removed. The given item is read and, when it follows a
// pointer, brought up to date.
//
// Announces exactly the field of the item.
ZT_API int sync_send(sync_item* changed);
// Announces bytes of an object: every item that shares one of them sends.
ZT_API int sync_send_bytes(const void* base, const void* bytes, size_t size);
// The pointer follows another object now.
ZT_API int sync_send_indirect(void** follow);

// Puts both items into one list, then sends the first, unless bit 0 of the options is set. 1, or 0 when they
// don't fit or are linked already.
ZT_API int sync_add_pair(sync_item* a, sync_item* b);
ZT_API int sync_add_pair_ext(sync_item* a, sync_item* b, int options);

ZT_API int sync_remove(sync_item* item);
ZT_API int sync_remove_base(const void* base, size_t size);
ZT_API int sync_remove_indirect(void** follow);

// Counters that only links read.
struct list_counters {
  uint32_t windows = 0;   // the change channel "CH_WINDOWLIST"
  uint32_t commands = 0;  // the change channel "CH_COMMANDLIST"
};
extern list_counters list_changes;

// Announces a field of an object.
template <class Field>
int sync_send_field(const void* object, const Field* field) {
  return sync_send_bytes(object, field, sizeof(Field));
}

inline void count_list_change(uint32_t list_counters::*counter) {
  ++(list_changes.*counter);
  sync_send_field(&list_changes, &(list_changes.*counter));
}
