#include "language/sync.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

#include "language/vars.h"

list_counters list_changes;

namespace {

struct synclist {
  std::vector<sync_item> items;
  bool sending = false;  // a partner's callback that announces its field again changes nothing
};

// While a list is sent, its callbacks may remove items or whole lists: those stay, empty, until no list is
// sent any more.
std::vector<std::unique_ptr<synclist>> pool;
int lists_being_sent = 0;

void complain(const char* text) { fputs(text, stderr); }

// An item that follows a pointer without an object stays as it was, until there is one again.
bool has_object(const sync_item& item) {
  return item.follow ? *item.follow != nullptr : item.base != nullptr;
}

// Moves an item on to the object that it follows.
void rebase(sync_item& item) {
  if (!item.follow || !*item.follow || *item.follow == item.base) return;
  char* const old_base = static_cast<char*>(item.base);
  const ptrdiff_t way = static_cast<char*>(*item.follow) - old_base;
  char* const dirty = reinterpret_cast<char*>(item.dirty);
  if (dirty > old_base && dirty < old_base + item.base_size) {
    item.dirty = reinterpret_cast<uint32_t*>(dirty + way);
  }
  item.field = static_cast<char*>(item.field) + way;
  item.base = *item.follow;
}

bool are_same(const sync_item& a, const sync_item& b) {
  return a.base == b.base && a.base_size == b.base_size && a.field == b.field && a.field_size == b.field_size;
}

bool is_variable(const sync_item& item) { return item.base_size == sizeof(varentry); }

// ---- Sending ----

// Marks the list for as long as it is sent, whatever the callbacks do.
class sending {
 public:
  explicit sending(synclist& list) : list_(list) {
    list_.sending = true;
    ++lists_being_sent;
  }
  ~sending() {
    list_.sending = false;
    --lists_being_sent;
  }
  sending(const sending&) = delete;
  sending& operator=(const sending&) = delete;

 private:
  synclist& list_;
};

int send_to_list(const sync_item& sender, synclist& list) {
  if (list.sending) return 0;
  const sending now(list);
  // Callbacks may end the sender and its partners.
  const sync_item from = sender;
  const auto* const bytes = static_cast<const char*>(from.field);
  const std::vector<char> value(bytes, bytes + from.field_size);
  const std::vector<sync_item> partners = list.items;
  int copies = 0;
  for (sync_item partner : partners) {
    const auto is_partner = [&](const sync_item& item) { return are_same(item, partner); };
    if (!(partner.flags & SYNC_RECEIVES) || std::ranges::none_of(list.items, is_partner)) continue;
    rebase(partner);
    if (partner.field_size != from.field_size) {
      complain("AIEE - sync item size mismatch!\n");
    } else if (has_object(partner) && (partner.base != from.base || partner.field != from.field)) {
      memcpy(partner.field, value.data(), value.size());
      if (partner.dirty) *partner.dirty |= partner.dirty_bits;
      if (partner.callback) partner.callback(&partner);
      ++copies;
    }
  }
  return copies;
}

// In each list the first item that sends and matches.
template <class Matches>
int send_matching(Matches&& matches) {
  int copies = 0;
  for (size_t i = 0; i < pool.size(); ++i) {
    synclist& list = *pool[i];
    for (sync_item& item : list.items) {
      if (!(item.flags & SYNC_SENDS)) continue;
      rebase(item);
      if (!has_object(item) || !matches(item)) continue;
      copies += send_to_list(item, list);
      break;
    }
  }
  return copies;
}

// ---- Variables ----

void variable_changed(varentry* entry) {
  send_matching([entry](const sync_item& item) { return item.base == entry && is_variable(item); });
}

void variable_destroyed(varentry* entry) { sync_remove_base(entry, sizeof *entry); }

// Tells the variable tree whether anybody wants to hear of its changes.
void watch_variables() {
  const bool any = std::ranges::any_of(
      pool, [](const auto& list) { return std::ranges::any_of(list->items, is_variable); });
  varentry_changed = any ? variable_changed : nullptr;
  varentry_destroyed = any ? variable_destroyed : nullptr;
}

// ---- Lists ----

void pool_changed() {
  for (const auto& list : pool) {
    if (list->items.size() < 2) list->items.clear();
  }
  if (!lists_being_sent) std::erase_if(pool, [](const auto& list) { return list->items.empty(); });
  watch_variables();
}

template <class Matches>
int remove_matching(Matches&& matches) {
  size_t count = 0;
  for (const auto& list : pool) count += std::erase_if(list->items, matches);
  if (count) pool_changed();
  return static_cast<int>(count);
}

// The list that holds the item, or null; clears `alone` when there are two.
synclist* find_list(const sync_item& item, bool* alone) {
  synclist* found = nullptr;
  for (const auto& list : pool) {
    const bool holds = std::ranges::any_of(list->items, [&](sync_item& each) {
      rebase(each);
      return are_same(each, item);
    });
    if (!holds) continue;
    if (found) *alone = false;
    found = list.get();
  }
  return found;
}

}  // namespace

int sync_send(sync_item* changed) {
  rebase(*changed);
  return send_matching([changed](const sync_item& item) { return are_same(item, *changed); });
}

int sync_send_bytes(const void* base, const void* bytes, size_t size) {
  const auto* const first = static_cast<const char*>(bytes);
  return send_matching([=](const sync_item& item) {
    const auto* const field = static_cast<const char*>(item.field);
    return item.base == base && field < first + size && first < field + item.field_size;
  });
}

int sync_send_indirect(void** follow) {
  return send_matching([follow](const sync_item& item) { return item.follow == follow; });
}

int sync_add_pair(sync_item* a, sync_item* b) { return sync_add_pair_ext(a, b, 0); }

int sync_add_pair_ext(sync_item* a, sync_item* b, int options) {
  if (a->field_size != b->field_size) {
    complain("Warning, not syncing nonmatching sizes.\n");
    return 0;
  }
  rebase(*a);
  rebase(*b);
  bool unique = true;
  synclist* list_a = find_list(*a, &unique);
  synclist* const list_b = find_list(*b, &unique);
  if (!unique) {
    complain("AIEE. same entry in two synclists?\n");
    return 0;
  }
  if (list_a && list_a == list_b) {
    complain("Pair is already synced. Ignoring.\n");
    return 0;
  }
  if (!list_a && !list_b) {
    pool.push_back(std::make_unique<synclist>());
    list_a = pool.back().get();
    list_a->items = {*a, *b};
  } else if (!list_a) {
    list_b->items.push_back(*a);
  } else if (!list_b) {
    list_a->items.push_back(*b);
  } else {
    list_a->items.insert(list_a->items.end(), list_b->items.begin(), list_b->items.end());
    list_b->items.clear();
  }
  pool_changed();
  if (!(options & 1)) sync_send(a);
  return 1;
}

int sync_remove(sync_item* removed) {
  rebase(*removed);
  return remove_matching([removed](sync_item& item) {
    rebase(item);
    if (item.follow != removed->follow || item.base != removed->base || item.field != removed->field)
      return false;
    if (item.base_size != removed->base_size) complain("WARNING! basesize not matching.Removing anyway.\n");
    if (item.field_size != removed->field_size) complain("WARNING! itemsize not matching.Removing anyway.\n");
    return true;
  });
}

int sync_remove_base(const void* base, size_t size) {
  return remove_matching([=](sync_item& item) {
    rebase(item);
    if (item.base != base || !has_object(item)) return false;
    if (item.base_size != size) complain("WARNING! basesize not matching.Removing anyway.\n");
    return true;
  });
}

int sync_remove_indirect(void** follow) {
  return remove_matching([follow](const sync_item& item) { return item.follow == follow; });
}
