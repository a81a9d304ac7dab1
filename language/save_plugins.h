// Save plug-ins: what modules offer to write recorded pictures with. They register tables of rows in
// global_state.save; record modes are the enabled rows, counted from 0.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/registry.h"

struct tcp_connection;
struct view;
struct voxelfield;
struct window;

struct save_operations {
  const char* name;
  void* (*open)(struct saveplugin* plugin, const char* target, window* from, view* shown, voxelfield* volume);
  int (*write)(void* handle, const char* target, window* from, view* shown, voxelfield* volume);
  int (*close)(void* handle, window* from, view* shown, voxelfield* volume);
};

constexpr uint32_t SAVE_ENABLED = 0x1;
constexpr uint32_t SAVE_LISTED = 0x2;

// A table ends with a row without a name. The handle that `open` returns starts with a pointer to its row.
struct saveplugin {
  const save_operations* operations;
  const char* name;
  const char* description;
  const char* extension;  // of the files, with the dot
  void* priv;
  uint32_t flags;
  int (*destructor)(saveplugin*);
};

// As command_register and the like.
ZT_API int saveplugin_register(resourcelist* list, const char* name, saveplugin* table, resource_owner owner,
                               uint32_t flags, int priority);
ZT_API int saveplugin_unregister(resourcelist* list, const char* name);
ZT_API resource* saveplugin_find_resource_by_name(resourcelist* list, const char* name);
ZT_API saveplugin* saveplugin_list_alloc();
ZT_API saveplugin* saveplugin_list_insert(saveplugin* table, int position, const saveplugin* row);
ZT_API saveplugin* saveplugin_list_delete(saveplugin* table, int index);
ZT_API void saveplugin_list_free(saveplugin* table);
ZT_API int saveplugin_destructor_freepriv(saveplugin* row);

// Enabled rows, or null: the first of that name in that module, and the n-th of all.
ZT_API saveplugin* saveplugin_find_plugin_by_name(resourcelist* list, const char* module, const char* plugin);
ZT_API saveplugin* saveplugin_find_plugin_by_number(resourcelist* list, int n);
// The names of the n-th enabled row and of its module; 1 when there are fewer.
ZT_API int saveplugin_find_pluginname_by_number(const resourcelist* list, int n, const char** module,
                                                const char** plugin);
// Writes the listed rows of one module, or of all for an empty pattern.
ZT_API int saveplugin_list(resourcelist* list, tcp_connection* connection, const char* pattern);
