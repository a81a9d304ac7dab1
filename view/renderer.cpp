#include "view/renderer.h"

#include <cstdio>
#include <cstring>

#include "view/view.h"
#include "volume/voxelfield.h"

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

void view_renderer_remove_voxfield(view* where, const voxelfield* volume) {
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    if (strcmp(node->instance->field, volume->name) == 0) node->instance->field[0] = 0;
  }
}

void views_renderer_remove_voxfield(const voxelfield* volume) {
  for (view* where = viewroot; where; where = where->next) view_renderer_remove_voxfield(where, volume);
}

voxelfield* renderer_get_defaultfield(const renderer* instance) {
  return *instance->field ? get_voxelfield_by_name(instance->field) : curvoxelfield;
}
