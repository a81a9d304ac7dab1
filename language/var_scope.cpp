// Scopes: their memory, the order of their entries, and lookup by name.
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "core/identifiers.h"
#include "core/log.h"
#include "language/var_storage.h"
#include "language/vars.h"

var_scope* rootscope;
void (*varentry_destroyed)(varentry*);

constexpr int slot_step = 32;
constexpr int indexed_from = 17;  // entries; below that a walk over the slots is faster
constexpr int longest_link_chain = 64;

static recycler<varentry> entry_pool;
static recycler<var_scope> scope_pool;
struct slot_block {
  varentry* slots[slot_step];
};
static recycler<slot_block> slot_pool;  // the first slots of every scope: most never need more

// ---- The index of a large scope ----

// Open addressing with linear probing. Duplicates of a name have a row each; the lowest slot is the first
// match. Entries without a name are left out: they are temporaries, many and never looked up.
struct var_index {
  struct row {
    uint32_t hash;
    int32_t slot;  // -1: free
  };
  uint32_t mask;
  uint32_t used;
  row rows[];

  row* find(uint32_t hash, int slot) {
    for (uint32_t i = hash & mask;; i = (i + 1) & mask) {
      if (rows[i].slot < 0) return nullptr;
      if (rows[i].slot == slot) return &rows[i];
    }
  }
  void insert(uint32_t hash, int slot) {
    uint32_t i = hash & mask;
    while (rows[i].slot >= 0) i = (i + 1) & mask;
    rows[i] = {hash, slot};
    ++used;
  }
  void erase(uint32_t hash, int slot) {
    row* found = find(hash, slot);
    if (!found) return;
    // Close the gap: a later row moves into it unless the gap lies before that row's home.
    uint32_t gap = static_cast<uint32_t>(found - rows);
    for (uint32_t i = (gap + 1) & mask; rows[i].slot >= 0; i = (i + 1) & mask) {
      if (((i - rows[i].hash) & mask) < ((i - gap) & mask)) continue;
      rows[gap] = rows[i];
      gap = i;
    }
    rows[gap].slot = -1;
    --used;
  }
};

static void drop_index(var_scope* scope) {
  free(scope->index);
  scope->index = nullptr;
}

// Without memory there is no index and lookups walk the slots.
static bool build_index(var_scope* scope) {
  uint32_t size = 64;
  while (size < 3u * static_cast<uint32_t>(scope->count)) size *= 2;
  auto* index = static_cast<var_index*>(malloc(sizeof(var_index) + size * sizeof(var_index::row)));
  if (!index) return false;
  index->mask = size - 1;
  index->used = 0;
  for (uint32_t i = 0; i < size; ++i) index->rows[i].slot = -1;
  for (int slot = 0; slot < scope->count; ++slot) {
    if (scope->entries[slot]->name[0]) index->insert(scope->entries[slot]->hash, slot);
  }
  scope->index = index;
  return true;
}

static void index_entry(var_scope* scope, const varentry* entry) {
  var_index* index = scope->index;
  if (!index || !entry->name[0]) return;
  if (2 * (index->used + 1) > index->mask) {
    drop_index(scope);  // the next lookup builds a larger one
  } else {
    index->insert(entry->hash, entry->slot);
  }
}

static void unindex_entry(var_scope* scope, const varentry* entry) {
  if (scope->index && entry->name[0]) scope->index->erase(entry->hash, entry->slot);
}

// ---- Memory ----

// The name and the local value are the caller's to fill: clearing all took longer than the rest of an
// addition.
varentry* allocate_entry() {
  varentry* entry = entry_pool.take();
  if (!entry) return nullptr;
  entry->scope = nullptr;
  entry->value = nullptr;
  entry->type = VAR_VOID;
  entry->flags = 0;
  entry->links = 0;
  entry->check = nullptr;
  entry->notify = nullptr;
  entry->funcarg = nullptr;
  entry->methods = nullptr;
  entry->maxlen = 0;
  return entry;
}

void free_entry(varentry* entry) { entry_pool.give(entry); }

void varentry_init(varentry* entry) { *entry = varentry{}; }

var_scope* var_scope_create() {
  var_scope* scope = scope_pool.take();
  if (scope) *scope = var_scope{};
  return scope;
}

static void free_slots(var_scope* scope) {
  if (scope->capacity == slot_step) {
    slot_pool.give(reinterpret_cast<slot_block*>(scope->entries));
  } else {
    free(scope->entries);
  }
  scope->entries = nullptr;
  scope->capacity = scope->count = 0;
  drop_index(scope);
}

static int reserve_slots(var_scope* scope, int capacity) {
  if (capacity <= scope->capacity) return 0;
  varentry** slots;
  if (capacity <= slot_step) {
    capacity = slot_step;
    slots = reinterpret_cast<varentry**>(slot_pool.take());
  } else {
    slots = static_cast<varentry**>(malloc(static_cast<size_t>(capacity) * sizeof *slots));
  }
  if (!slots) return 1;
  const int count = scope->count;
  std::copy_n(scope->entries, count, slots);
  std::fill(slots + count, slots + capacity, nullptr);
  var_index* index = scope->index;
  scope->index = nullptr;
  free_slots(scope);
  scope->index = index;
  scope->entries = slots;
  scope->capacity = capacity;
  scope->count = count;
  return 0;
}

// By steps of 32 slots, by more once the scope is large.
int var_var_scope_extend(var_scope* scope) {
  const int step = std::max(slot_step, scope->capacity / 2 / slot_step * slot_step);
  return reserve_slots(scope, scope->capacity + step);
}

// ---- Destruction ----

// Frees what the entry owns, then the record unless links still point at it. Scopes that it owned are put in
// front of `pending` (linked by their parents), so that no depth of nesting can exhaust the stack.
static void discard(varentry* entry, var_scope** pending) {
  if (varentry_destroyed) varentry_destroyed(entry);
  if (entry->type == VAR_LINK) {
    var_bind(entry, nullptr);
  } else if (entry->type == VAR_SCOPEPTR) {
    point_at_scope(entry, nullptr);
  } else if (entry->flags & VAR_BORROWS_SCOPE) {
    release_scope(entry->as_scope());
  } else if ((entry->type == VAR_STRUCT || entry->type == VAR_ARRAY) && entry->value) {
    entry->as_scope()->parent = *pending;
    *pending = entry->as_scope();
  } else if (entry->flags & (VAR_OWNS_STRING | VAR_OWNS_VALUE) && entry->value != &entry->local) {
    free(entry->value);
  }
  if (entry->flags & VAR_OWNS_FUNCARG) free(entry->funcarg);
  release_scope(entry->methods);
  if (!entry->links) return free_entry(entry);
  const uint32_t links = entry->links;
  varentry_init(entry);
  entry->links = links;
  entry->flags = VAR_GONE;
}

static void discard_scopes(var_scope* pending) {
  while (pending) {
    var_scope* scope = pending;
    pending = scope->parent;
    for (int slot = 0; slot < scope->count; ++slot) discard(scope->entries[slot], &pending);
    free_slots(scope);
    if (scope->holders) {
      scope->gone = true;
      scope->parent = nullptr;
    } else {
      scope_pool.give(scope);
    }
  }
}

void hold_scope(var_scope* scope) {
  if (scope) ++scope->holders;
}

void release_scope(var_scope* scope) {
  if (scope && --scope->holders == 0 && scope->gone) var_scope_destroy(scope);
}

void point_at_scope(varentry* scopeptr, var_scope* scope) {
  hold_scope(scope);
  release_scope(scopeptr->as_scope());
  scopeptr->value = scope;
}

int var_scope_destroy(var_scope* scope) {
  if (!scope) return 0;
  scope->parent = nullptr;
  discard_scopes(scope);
  return 0;
}

int var_scope_makeempty(var_scope* scope) {
  var_scope* pending = nullptr;
  for (int slot = 0; slot < scope->count; ++slot) discard(scope->entries[slot], &pending);
  free_slots(scope);
  discard_scopes(pending);
  return 0;
}

void varentry_destroy(varentry* entry) {
  if (!entry) return;
  var_scope* pending = nullptr;
  discard(entry, &pending);
  discard_scopes(pending);
}

void var_release(varentry* entry) {
  if (--entry->links == 0 && entry->flags & VAR_GONE) free_entry(entry);
}

// ---- Order ----

int var_add_var_toscope(var_scope* scope, varentry* entry) {
  entry->scope = scope;
  if (scope->count == scope->capacity && var_var_scope_extend(scope)) return 1;
  entry->slot = scope->count;
  scope->entries[scope->count++] = entry;
  index_entry(scope, entry);
  return 0;
}

int var_var_find_index_inscope(const var_scope* scope, const varentry* entry) {
  if (!scope || !entry) return -1;
  const int slot = entry->slot;
  if (slot >= 0 && slot < scope->count && scope->entries[slot] == entry) return slot;
  varentry** end = scope->entries + scope->count;
  varentry** found = std::find(scope->entries, end, entry);
  return found == end ? -1 : static_cast<int>(found - scope->entries);
}

int var_var_is_inscope(const var_scope* scope, const varentry* entry) {
  if (!scope) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_ERROR, "AIEEE - var_var_is_inscope NULL scope.\n");
    return 1;
  }
  return var_var_find_index_inscope(scope, entry) >= 0;
}

varentry* var_take_fromscope(var_scope* scope, varentry* entry) {
  const int slot = var_var_find_index_inscope(scope, entry);
  if (slot < 0) return nullptr;
  const int last = scope->count - 1;
  unindex_entry(scope, entry);
  if (slot != last) {
    varentry* moved = scope->entries[last];
    if (scope->index && moved->name[0]) {
      scope->index->erase(moved->hash, last);
      scope->index->insert(moved->hash, slot);
    }
    moved->slot = slot;
    scope->entries[slot] = moved;
  }
  scope->entries[last] = nullptr;
  scope->count = last;
  entry->scope = nullptr;
  return entry;
}

int var_var_destroy_inscope(var_scope* scope, varentry* entry) {
  if (!scope) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_ERROR, "AIEEE - var_var_destroy_inscope NULL scope.\n");
    return 1;
  }
  if (!var_take_fromscope(scope, entry)) return 1;
  varentry_destroy(entry);
  return 0;
}

int var_var_swap_inscope_bynumber(var_scope* scope, int first, int second) {
  if (first < 0 || second < 0 || first >= scope->count || second >= scope->count) return 1;
  if (first == second) return 0;
  varentry*& one = scope->entries[first];
  varentry*& other = scope->entries[second];
  unindex_entry(scope, one);
  unindex_entry(scope, other);
  std::swap(one, other);
  one->slot = first;
  other->slot = second;
  index_entry(scope, one);
  index_entry(scope, other);
  return 0;
}

int var_rename(varentry* entry, const char* name) {
  var_scope* scope = entry->scope;
  if (scope) unindex_entry(scope, entry);
  set_entry_name(entry, name);
  if (scope) index_entry(scope, entry);
  return 0;
}

void var_scope_reordered(var_scope* scope) {
  drop_index(scope);
  for (int slot = 0; slot < scope->count; ++slot) scope->entries[slot]->slot = slot;
}

// Numbers first, by value, then the other names by their bytes.
void var_scope_sort(var_scope* scope) {
  struct key {
    varentry* entry;
    long number;
    bool numeric;
  };
  if (scope->count < 2) return;
  const auto keys = std::unique_ptr<key[]>(new key[static_cast<size_t>(scope->count)]);
  key* const end = keys.get() + scope->count;
  for (int slot = 0; slot < scope->count; ++slot) {
    varentry* entry = scope->entries[slot];
    char* rest;
    const long number = strtol(entry->name, &rest, 10);
    keys[static_cast<size_t>(slot)] = {entry, number, rest != entry->name};
  }
  const auto less = [](const key& a, const key& b) {
    if (a.numeric != b.numeric) return a.numeric;
    return a.numeric ? a.number < b.number : strcmp(a.entry->name, b.entry->name) < 0;
  };
  std::stable_sort(keys.get(), end, less);
  for (key* k = keys.get(); k != end; ++k) {
    scope->entries[k - keys.get()] = k->entry;
    if (k != keys.get() && !less(k[-1], k[0])) {
      debug_printf(LOG_SYS_VARS, LOG_SEV_ERROR, "cmp_var_name: Two vars with same name in one scope?\n");
    }
  }
  var_scope_reordered(scope);
}

// Pointers to `source` below it follow the entries that they looked at.
static void repoint_scope(var_scope* within, const var_scope* source, var_scope* destination) {
  const nesting deeper;
  if (deeper.too_deep()) return;
  for (int slot = 0; slot < within->count; ++slot) {
    varentry* entry = within->entries[slot];
    if (entry->type == VAR_SCOPEPTR && entry->value == source) {
      point_at_scope(entry, destination);
    } else if ((entry->type == VAR_STRUCT || entry->type == VAR_ARRAY) && entry->value) {
      repoint_scope(entry->as_scope(), source, destination);
    }
  }
}

int var_scope_move_entries(var_scope* destination, var_scope* source) {
  if (destination == source) return 0;
  const int count = destination->count + source->count;
  if (reserve_slots(destination, (count + slot_step - 1) / slot_step * slot_step)) return 1;
  repoint_scope(source, source, destination);
  drop_index(source);
  for (int slot = 0; slot < source->count; ++slot) {
    var_add_var_toscope(destination, source->entries[slot]);
    source->entries[slot] = nullptr;
  }
  source->count = 0;
  return 0;
}

// ---- Lookup ----

varentry* var_find_hashed(const var_scope* scope, const char* name, uint32_t hash) {
  // The index is a cache: a constant scope may get one.
  if (scope->count >= indexed_from && name[0] &&
      (scope->index || build_index(const_cast<var_scope*>(scope)))) {
    const var_index& index = *scope->index;
    int first = scope->count;
    for (uint32_t i = hash & index.mask; index.rows[i].slot >= 0; i = (i + 1) & index.mask) {
      const auto [row_hash, slot] = index.rows[i];
      if (row_hash == hash && slot < first && !strcmp(scope->entries[slot]->name, name)) first = slot;
    }
    return first < scope->count ? scope->entries[first] : nullptr;
  }
  for (int slot = 0; slot < scope->count; ++slot) {
    varentry* entry = scope->entries[slot];
    if (entry->hash == hash && !strcmp(entry->name, name)) return entry;
  }
  return nullptr;
}

varentry* var_var_find_link_inscope(const var_scope* scope, const char* name) {
  if (!scope) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_ERROR, "AIEEE - var_var_find_link_inscope NULL scope.\n");
    return nullptr;
  }
  return name ? var_find_hashed(scope, name, crc32_text(name)) : nullptr;
}

varentry* var_var_find_inscope(const var_scope* scope, const char* name) {
  return var_var_dereflinks(var_var_find_link_inscope(scope, name));
}

varentry* var_var_dereflinks(varentry* entry) {
  for (int hops = 0; entry; ++hops) {
    if (entry->flags & VAR_GONE) return nullptr;
    if (entry->type != VAR_LINK) return entry;
    if (hops == longest_link_chain) return nullptr;  // links that lead back to themselves
    entry = entry->as_link();
  }
  return nullptr;
}

varentry* var_var_find_inscope_bynumber(const var_scope* scope, int index) {
  return scope && index >= 0 && index < scope->count ? scope->entries[index] : nullptr;
}

varentry* var_find_member(const varentry* object, const char* name, uint32_t hash) {
  const auto find = [&](const var_scope* scope) {
    return scope ? var_var_dereflinks(var_find_hashed(scope, name, hash)) : nullptr;
  };
  if (object->has_scope()) {
    if (varentry* const own = find(object->as_scope())) return own;
    const varentry* const table = var_var_find_inscope(object->as_scope(), "_vft");
    if (table && table->type != VAR_ARRAY && table->has_scope()) {
      if (varentry* const found = find(table->as_scope())) return found;
    }
  }
  return find(object->methods);
}

varentry* var_var_find_funcarg_recursive_inscope(const var_scope* scope, const void* funcarg) {
  if (!scope) {
    debug_printf(LOG_SYS_VARS, LOG_SEV_ERROR, "AIEEE - var_var_find_funcarg_recursive_inscope NULL scope.\n");
    return nullptr;
  }
  const nesting deeper;
  if (deeper.too_deep()) return nullptr;
  for (int slot = 0; slot < scope->count; ++slot) {
    varentry* entry = scope->entries[slot];
    if (entry->funcarg == funcarg) return entry;
    if (entry->type != VAR_STRUCT && entry->type != VAR_ARRAY) continue;
    if (varentry* found = var_var_find_funcarg_recursive_inscope(entry->as_scope(), funcarg)) return found;
  }
  return nullptr;
}
