#include "view/view.h"

#include <cstdio>
#include <cstring>

view* viewroot = nullptr;
view* curview = nullptr;
renderer* currenderer = nullptr;

view* view_find_view_by_name(const char* name) {
  view* found = viewroot;
  while (found && strcmp(found->name, name) != 0) found = found->next;
  return found;
}

renderer* view_renderer_get_byname(view* where, const char* name) {
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    if (strcmp(node->instance->name, name) == 0) return node->instance;
  }
  return nullptr;
}

int renderer_get_id(const renderer* instance, char* buffer, int size) {
  snprintf(buffer, static_cast<size_t>(size), "ID_%p", static_cast<const void*>(instance));
  return 0;
}

int view_mark_all_for_disp_with(uint32_t bits) {
  int count = 0;
  for (view* each = viewroot; each; each = each->next, ++count) each->changed |= bits;
  return count;
}
