// The tables of settings, for the files that make, reset and copy views and renderer instances.
#pragma once

#include "language/sync.h"
#include "view/settings.h"

struct renderer;
struct view;

extern const settings_table view_settings;
extern const settings_table renderer_settings;

// For the variables of numbers in an object, their owner.
template <class Object, void (*Mark)(Object*) = nullptr>
void setting_written(varentry* entry) {
  auto* const object = static_cast<Object*>(entry->funcarg);
  if constexpr (Mark != nullptr) Mark(object);
  const size_t size = entry->type == VAR_INT ? sizeof(int32_t) : sizeof(double);
  sync_send_bytes(object, entry->value, size);
}

// As a member of $root.view, and of $root.renderer. False when there is no such array.
bool view_create_vars(view* where);
void view_remove_vars(view* where);
void renderer_remove_vars(renderer* instance);
