// The renderer instances of a view, in drawing order.
#include <cstdio>
#include <cstring>
#include <new>
#include <utility>

#include "language/sync.h"
#include "view/view.h"
#include "volume/linked_list.h"
#include "volume/voxelfield.h"

// ---- Lists ----

// Where the instance's node hangs, or null.
static renderer_node** link_of(renderer_node** list, const renderer* instance) {
  while (*list && (*list)->instance != instance) list = &(*list)->next;
  return *list ? list : nullptr;
}

renderer_node* rendererlist_create() { return new (std::nothrow) renderer_node{}; }
void rendererlist_destroy(renderer_node* node) { delete node; }

int rendererlist_add(renderer_node** list, renderer* instance) {
  renderer_node* const node = rendererlist_create();
  if (!node) return -1;
  node->instance = instance;
  list_push(list, node);
  registry_offers_changed();
  return 0;
}

int rendererlist_del(renderer_node** list, renderer* instance) {
  renderer_node** const link = link_of(list, instance);
  if (!link) return -1;
  delete std::exchange(*link, (*link)->next);
  registry_offers_changed();
  return 0;
}

int rendererlist_swap(renderer_node** list, renderer* a, renderer* b) {
  renderer_node** const first = link_of(list, a);
  renderer_node** const second = link_of(list, b);
  if (!first || !second || a == b) return -1;
  std::swap((*first)->instance, (*second)->instance);
  return 0;
}

int rendererlist_movetopos(renderer_node** list, renderer* instance, int position) {
  renderer_node** link = link_of(list, instance);
  if (!link) return -1;
  renderer_node* const node = std::exchange(*link, (*link)->next);
  for (link = list; *link && position > 0; --position) link = &(*link)->next;
  list_push(link, node);
  return 0;
}

void renderer_destroy_all(renderer_node** list) {
  list_clear(list, [](renderer_node* node) {
    renderer_destroy(node->instance);
    delete node;
  });
}

// ---- The instances of a view ----

static void list_changed(view* where) {
  ++where->CH_RENDERLIST;
  sync_send_field(where, &where->CH_RENDERLIST);
}

int view_renderer_create_unique_name(const view* where, char* buffer) {
  for (int number = 1;; ++number) {
    snprintf(buffer, sizeof renderer::name, "Renderer%08d", number);
    if (!view_renderer_get_byname(const_cast<view*>(where), buffer)) return 0;
  }
}

int view_renderer_create_add(view* where, const char* name) {
  if (view_renderer_get_byname(where, name)) return -1;
  renderer* const made = renderer_create(name);
  if (!made) return -1;
  renderer_reset_initial(made);
  renderer_reset(made);
  if (where->current_renderer) renderer_clone_initial(made, where->current_renderer);
  if (rendererlist_add(&where->renderers, made) != 0) {
    renderer_destroy(made);
    return -1;
  }
  list_changed(where);
  return 0;
}

int view_renderer_set_current(view* where, const char* name) {
  renderer* const instance = where ? view_renderer_get_byname(where, name) : nullptr;
  if (!instance) return 1;
  where->current_renderer = instance;
  registry_offers_changed();
  if (where == curview) {
    currenderer = instance;
    sync_send_indirect(reinterpret_cast<void**>(&currenderer));
  }
  list_changed(where);
  return 0;
}

// The first instance in drawing order that matches, or null.
template <class Matches>
static renderer* find_renderer(const view* where, Matches&& matches) {
  const renderer_node* const node =
      list_find(where->renderers, [&](const renderer_node& each) { return matches(*each.instance); });
  return node ? node->instance : nullptr;
}

renderer* view_renderer_get_byname(view* where, const char* name) {
  return find_renderer(where, [name](const renderer& each) { return strcmp(each.name, name) == 0; });
}

renderer* view_renderer_get_byfield(view* where, const char* volume) {
  return find_renderer(where, [volume](const renderer& each) { return strcmp(each.field, volume) == 0; });
}

renderer* view_renderer_findfirst_for_voxelfield(view* where, const voxelfield* volume) {
  const auto shows = [volume](const renderer& each) {
    return volume && renderer_get_defaultfield(&each) == volume;
  };
  if (where->current_renderer && shows(*where->current_renderer)) return where->current_renderer;
  return find_renderer(where, shows);
}

ef_vector view_get_selectedpoint(view* where, const voxelfield* volume) {
  const renderer* const instance = view_renderer_findfirst_for_voxelfield(where, volume);
  return instance ? renderer_get_selectedpoint(instance) : ef_vector_null;
}

int view_shows_field_coordinates(view* where, const char* volume, const ef_vector* position) {
  const voxelfield* const shown = volume && *volume ? get_voxelfield_by_name(volume) : curvoxelfield;
  const renderer* const instance = shown ? view_renderer_findfirst_for_voxelfield(where, shown) : nullptr;
  return instance && ef_vector_compatible(&instance->selectedpoint, position) == 0 ? 1 : 0;
}
