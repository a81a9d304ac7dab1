// Registry lists: named, prioritised tables of commands, events, keys, mouse actions, inputs and save
// plug-ins.
//
// One list of each kind is global; views, windows and renderer types carry their own. A list holds one node
// per registered table, highest priority first and among equals the newest first. A table is an array of rows
// that ends with a row without a name. The command lock guards the lists.
//
// Handlers may register, unregister and edit tables, or end the object that owns the list, while somebody
// walks it: a `table_walk` stays right. Its handlers copy what they need from a row that was made at run time
// before they run anything, since the row itself may go.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <type_traits>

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

// What the reader of a list derives from its tables, good for one generation.
struct registry_index {
  uint64_t generation = 0;
  virtual ~registry_index() = default;
};

struct resourcelist {
  resource* first = nullptr;
  registry_index* index = nullptr;  // goes with the last table
};

// The five lists that views, windows and renderer types carry.
struct binding_lists {
  resourcelist mouse, key, command, event, input;
};

ZT_API const bitname resourcelist_bitnames[];

// 0, 1 for a name of more than 30 characters, 2 without a list, 3 without memory.
ZT_API int resource_register(resourcelist* list, const char* name, void* table, resource_owner owner,
                             uint32_t flags, int priority);
// Removes the node; the table stays its owner's. 0, 1 when there is none of that name, 2 without a list.
ZT_API int resource_unregister(resourcelist* list, const char* name);
ZT_API resource* resource_find_by_name(resourcelist* list, const char* name);

// Grows with every change of any registry list or of a table made at run time: what was looked up before may
// be stale.
uint64_t registry_generation();
// Also grows when other lists than before are asked, or tables are switched on or off: a row that was found
// for a name is still the first of that name as long as this stays the same.
uint64_t registry_offers();
ZT_API void registry_offers_changed();

// A position in a list: the tables in order, the rows that each had when the walk came to it.
class registry_walk {
 public:
  registry_walk(const registry_walk&) = delete;
  registry_walk& operator=(const registry_walk&) = delete;

 protected:
  explicit registry_walk(const resourcelist* list);
  ~registry_walk();

  resource* node_;
  void* table_ = nullptr;  // null until the walk enters the node
  int row_ = 0;            // the next one
  int end_ = 0;

 private:
  friend void registry_node_removed(const resource* node);
  friend void registry_table_changed(const void* table, void* replacement, int position, int added);
  registry_walk* next_;
  registry_walk* previous_ = nullptr;
};

template <class Row>
int table_count(const Row* table) {
  int count = 0;
  while (table[count].name) ++count;
  return count;
}

template <class Row>
class table_walk : public registry_walk {
 public:
  explicit table_walk(const resourcelist* list) : registry_walk(list) {}

  // Null behind the last row.
  Row* next() {
    for (; node_; node_ = node_->next, table_ = nullptr) {
      if (!table_) {
        table_ = node_->table;
        row_ = 0;
        end_ = table_count(static_cast<Row*>(table_));
      }
      if (row_ < end_) return static_cast<Row*>(table_) + row_++;
    }
    return nullptr;
  }
  // Behind a row: the registration that it belongs to, unless the row's handler has ended that.
  const resource* node() const { return node_; }
  // Goes on with the next table.
  void leave_table() {
    if (!table_) return;  // it has gone by itself
    node_ = node_->next;
    table_ = nullptr;
  }
};

// Tables made at run time, for rows with `name`, `destructor` and `priv`. The caller keeps the pointer that
// an edit returns; null means that nothing changed: no such row, or no memory.

void registry_table_changed(const void* table, void* replacement, int position, int added);

template <class Row>
Row* table_alloc() {
  static_assert(std::is_trivially_copyable_v<Row>);
  auto* table = static_cast<Row*>(malloc(sizeof(Row)));
  if (table) *table = Row{};
  return table;
}

template <class Row>
Row* table_resized(const Row* table, int position, int added) {
  const int count = table_count(table) + 1;  // the end row goes along
  auto* copy = static_cast<Row*>(malloc((count + size_t{1}) * sizeof(Row)));
  if (!copy) return nullptr;
  const int kept = added < 0 ? position + 1 : position;
  memcpy(copy, table, position * sizeof(Row));
  memcpy(copy + kept + added, table + kept, static_cast<size_t>(count - kept) * sizeof(Row));
  return copy;
}

// A negative position appends.
template <class Row>
Row* table_insert(Row* table, int position, const Row& row) {
  const int count = table_count(table);
  if (position < 0) position = count;
  if (position > count) return nullptr;
  Row* grown = table_resized(table, position, 1);
  if (!grown) return nullptr;
  grown[position] = row;
  registry_table_changed(table, grown, position, 1);
  free(table);
  return grown;
}

template <class Row>
Row* table_delete(Row* table, int index) {
  if (index < 0 || index >= table_count(table)) return nullptr;
  Row* shrunk = table_resized(table, index, -1);
  if (!shrunk) return nullptr;
  if (table[index].destructor) table[index].destructor(&table[index]);
  registry_table_changed(table, shrunk, index, -1);
  free(table);
  return shrunk;
}

// Runs the destructors; the memory of the table stays the caller's.
template <class Row>
void table_free(Row* table) {
  for (Row* row = table; row->name; ++row) {
    if (row->destructor) row->destructor(row);
  }
}

template <class Row>
int row_free_priv(Row* row) {
  free(row->priv);
  row->priv = nullptr;
  return 0;
}

// Destroys the rows and removes the tables of a list; frees those made at run time.
template <class Row>
int table_unregister_all(resourcelist* list) {
  int result = 0;
  while (list && list->first) {
    resource* node = list->first;
    auto* table = static_cast<Row*>(node->table);
    table_free(table);
    const bool allocated = node->flags & RESOURCE_ALLOCATED;
    result = resource_unregister(list, node->name);
    if (allocated) free(table);
  }
  return result;
}
