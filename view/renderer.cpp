// Renderer instances: their life, and which volume each of them shows.
#include "view/renderer.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <new>

#include "core/big_memory.h"
#include "core/paths.h"
#include "language/bindings.h"
#include "language/sync.h"
#include "view/view.h"
#include "view/view_settings.h"
#include "volume/voxelfield.h"

static constexpr size_t table_size = size_t{512} * 512 * sizeof(clut_color);

static void mark_all_tiles(renderer* instance) {
  std::fill(std::begin(instance->tiles), std::end(instance->tiles), ~0u);
}

// ---- Life ----

renderer* renderer_create(const char* name) {
  auto* const made = new (std::nothrow) renderer;
  if (!made) return nullptr;
  zt_strncpy(made->name, name, sizeof made->name);
  made->clut = static_cast<clut_color*>(big_alloc(table_size));
  if (!made->clut || !eye_buffers_fit(&made->fields, 1, 1)) {
    renderer_destroy(made);
    return nullptr;
  }
  renderer_create_vars(made);
  return made;
}

void renderer_destroy(renderer* instance) {
  if (currenderer == instance) currenderer = nullptr;
  sync_remove_base(instance, sizeof *instance);
  renderer_remove_vars(instance);
  if (instance->clut) big_free(instance->clut, table_size);
  bindings_unregister_all(&instance->bindings);
  extradata_destroy_all(&instance->attachments);
  aliaslist_del_all(&instance->aliases);
  extrafield_del_all(&instance->fields);
  delete instance;
}

// ---- Settings ----

void renderer_reset_initial(renderer* instance) {
  instance->type = &default_renderer;
  renderer_select(nullptr, nullptr, instance);
  renderer_settings.reset(instance, SETTING_INITIAL);
  clut_reset(instance);
}

void renderer_reset(renderer* instance) {
  renderer_settings.reset(instance, SETTING_RESET);
  ovlclut_recalc(instance);
  mark_all_tiles(instance);
  instance->changed = RENDERER_CHANGED;
}

void renderer_clone_initial(renderer* instance, const renderer* source) {
  renderer_settings.copy(instance, source, SETTING_COPIED);
  memcpy(instance->clut, source->clut, table_size);
  ovlclut_recalc(instance);
  mark_all_tiles(instance);
}

int renderer_get_id(const renderer* instance, char* buffer, int size) {
  snprintf(buffer, static_cast<size_t>(size), "ID_%p", static_cast<const void*>(instance));
  return 0;
}

// ---- Volumes ----

voxelfield* renderer_get_defaultfield(const renderer* instance) {
  return *instance->field ? get_voxelfield_by_name(instance->field) : curvoxelfield;
}

bool renderer_is_on(const renderer* instance) {
  if (instance->flags & RENDERER_DISABLE) return false;
  const voxelfield* const volume = instance->stranger ? renderer_get_defaultfield(instance) : nullptr;
  return !volume || volume->number != instance->stranger;
}

bool renderer_is_merged(const renderer& instance) {
  return renderer_is_on(&instance) && instance.combinemode != COMBINE_OFF;
}

ef_vector renderer_get_selectedpoint(const renderer* instance) {
  ef_vector point = instance->selectedpoint;
  const voxelfield* const volume = renderer_get_defaultfield(instance);
  if (!volume) return point;
  clip_box shown = {ef_vector_null, volume->size};
  ef_clip_intersect(&shown, &volume->clip);
  ef_vector_clip(&point, &shown.min, &shown.max);
  return point;
}

void view_renderer_remove_voxfield(view* where, const voxelfield* volume) {
  for (const renderer_node* node = where->renderers; node; node = node->next) {
    if (strcmp(node->instance->field, volume->name) == 0) node->instance->field[0] = 0;
  }
}

[[gnu::constructor]] static void watch_volumes() { volume_emptied = views_renderer_remove_voxfield; }

void views_renderer_remove_voxfield(const voxelfield* volume) {
  for (view* where = viewroot; where; where = where->next) view_renderer_remove_voxfield(where, volume);
}
