#include "view/renderer.h"

#include <cstdio>
#include <cstring>

#include "view/view.h"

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
