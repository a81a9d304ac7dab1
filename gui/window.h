// On-screen windows.
#pragma once

#include "core/export.h"
#include "core/registry.h"

struct window {
  window* next = nullptr;
  char name[32] = "";
  binding_lists bindings;
};

ZT_API window* windowroot;
ZT_API window* curwindow;

ZT_API window* window_find_by_name(const char* name);
ZT_API window* window_get_current();
