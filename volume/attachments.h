// Private data that subsystems hang on views and renderer instances, and redirections of field names.
#pragma once

#include "core/export.h"

struct extradata {
  extradata* next;
  void (*id)();  // the function that creates and looks up this kind of attachment
  void (*destructor)(extradata*);
  void* data;
};
// The newest attachment comes first. Results: 0, or 1 when there was none.
ZT_API extradata* extradata_create(void (*id)());
ZT_API int extradata_attach(extradata** list, extradata* record);
ZT_API int extradata_detach(extradata** list, extradata* record);
ZT_API extradata* extradata_find_byid(extradata** list, void (*id)());
// Its destructor runs before the record goes.
ZT_API int extradata_destroy(extradata* record);
ZT_API int extradata_destroy_byid(extradata** list, void (*id)());
ZT_API int extradata_destroy_all(extradata** list);

struct aliaslist {
  aliaslist* next;
  char* from;
  char* to;  // relative to the same container, or absolute
};
// Both texts are copied. The newest redirection of a name holds.
ZT_API aliaslist* aliaslist_alloc(const char* from, const char* to);
ZT_API void aliaslist_add(aliaslist** list, aliaslist* entry);
ZT_API int aliaslist_del(aliaslist** list, aliaslist* entry);
ZT_API aliaslist* aliaslist_get_bynumber(aliaslist** list, int n);
ZT_API aliaslist* aliaslist_get_byfrom(aliaslist** list, const char* name);
ZT_API void aliaslist_free(aliaslist* entry);
ZT_API int aliaslist_del_all(aliaslist** list);
