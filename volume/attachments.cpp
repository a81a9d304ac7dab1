#include "volume/attachments.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "volume/linked_list.h"

static auto has_id(void (*id)()) {
  return [id](const extradata& record) { return record.id == id; };
}

extradata* extradata_create(void (*id)()) {
  return new (std::nothrow) extradata{nullptr, id, nullptr, nullptr};
}

int extradata_attach(extradata** list, extradata* record) {
  list_push(list, record);
  return 0;
}

int extradata_detach(extradata** list, extradata* record) { return !list_unlink(list, record); }

extradata* extradata_find_byid(extradata** list, void (*id)()) { return list_find(*list, has_id(id)); }

int extradata_destroy(extradata* record) {
  if (record->destructor) record->destructor(record);
  delete record;
  return 0;
}

int extradata_destroy_byid(extradata** list, void (*id)()) {
  extradata* const record = list_find(*list, has_id(id));
  if (!record) return 1;
  list_unlink(list, record);
  return extradata_destroy(record);
}

int extradata_destroy_all(extradata** list) {
  list_clear(list, extradata_destroy);
  return 0;
}

aliaslist* aliaslist_alloc(const char* from, const char* to) {
  auto* const entry = new (std::nothrow) aliaslist{nullptr, strdup(from), strdup(to)};
  if (entry && entry->from && entry->to) return entry;
  if (entry) aliaslist_free(entry);
  return nullptr;
}

void aliaslist_add(aliaslist** list, aliaslist* entry) { list_push(list, entry); }

int aliaslist_del(aliaslist** list, aliaslist* entry) { return !list_unlink(list, entry); }

aliaslist* aliaslist_get_bynumber(aliaslist** list, int n) { return list_at(*list, n); }

aliaslist* aliaslist_get_byfrom(aliaslist** list, const char* name) {
  return list_find(*list, [name](const aliaslist& entry) { return strcmp(entry.from, name) == 0; });
}

void aliaslist_free(aliaslist* entry) {
  free(entry->from);
  free(entry->to);
  delete entry;
}

int aliaslist_del_all(aliaslist** list) {
  list_clear(list, aliaslist_free);
  return 0;
}
