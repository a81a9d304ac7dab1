// Views: render targets with a camera, each with its own binding lists.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/registry.h"

struct renderer;
struct window;

enum view_change : uint32_t {
  VIEW_REDISPLAY = 0x1,
  VIEW_RERENDER = 0x2,
  VIEW_MERGE = 0x4,
  VIEW_RENDER_ONCE = 0x8,
  VIEW_RESIZED = 0x10,
  VIEW_WINDOW_RESIZED = 0x40,
};

struct renderer_type {
  const char* name = nullptr;
  binding_lists bindings;
};

struct renderer {
  renderer_type* type = nullptr;
  char name[32] = "";
  char volume[32] = "";  // the volume it shows; empty: the current one
  binding_lists bindings;
};

struct renderer_node {
  renderer_node* next;
  renderer* instance;
};

struct view {
  view* next = nullptr;
  char name[32] = "";
  struct window* window = nullptr;
  uint32_t changed = 0;  // view_change bits
  renderer* current_renderer = nullptr;
  renderer_node* renderers = nullptr;  // in drawing order
  char caption[256] = "";
  binding_lists bindings;
};

ZT_API view* viewroot;
ZT_API view* curview;
ZT_API renderer* currenderer;

ZT_API view* view_find_view_by_name(const char* name);
ZT_API renderer* view_renderer_get_byname(view* where, const char* name);
// The key of an instance in $root.renderer.
ZT_API int renderer_get_id(const renderer* instance, char* buffer, int size);
ZT_API int view_mark_all_for_disp_with(uint32_t bits);
