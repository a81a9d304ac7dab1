// Renderer types: what modules register, and the names of their modes.
#include <strings.h>

#include <cctype>
#include <cstring>

#include "language/reply.h"
#include "view/render_buffer.h"
#include "view/renderer.h"

resourcelist renderer_registry;

static const char* const default_modes[] = {"Dummy Renderer", nullptr};
renderer_type default_renderer = {.name = "DUMMY!!", .modenames = default_modes};

const char* const renderer_combine_modenames[] = {"Z",      "Over", "Under",   "Checkers32", "Checkers64",
                                                  "MaxRGB", "Diff", "AbsDiff", "Off",        nullptr};

const bitname renderer_flags_bitnames[] = {
    {"SymPal", RENDERER_SYMPAL},
    {"InvPal", RENDERER_INVPAL},
    {"CutBorders", RENDERER_CUTBORDERS},
    {"MoveClass", RENDERER_MOVECLASS},
    {"NoAccel", RENDERER_NOACCEL},
    {"DitherDepth", RENDERER_DITHERDEPTH},
    {"Priv0", 0x10000},
    {"Priv1", 0x20000},
    {"Priv2", 0x40000},
    {"Priv3", 0x80000},
    {"Priv4", 0x100000},
    {"Priv5", 0x200000},
    {"Priv6", 0x400000},
    {"Priv7", 0x800000},
    {"Priv8", 0x1000000},
    {"Priv9", 0x2000000},
    {"disable", RENDERER_DISABLE},
    {nullptr, 0},
};

const bitname renderer_post_bitnames[] = {{"Median", 0x1}, {"Alias", 0x2}, {"3D", 0x4}, {nullptr, 0}};

// ---- The registry ----

static resourcelist* given_or_global(resourcelist* list) { return list ? list : &renderer_registry; }

int renderer_register(resourcelist* list, const char* name, renderer_type* type, resource_owner owner,
                      uint32_t flags, int priority) {
  return resource_register(given_or_global(list), name, type, owner, flags, priority);
}

int renderer_unregister(resourcelist* list, const char* name) {
  return resource_unregister(given_or_global(list), name);
}

int renderer_select(resourcelist* list, const char* name, renderer* instance) {
  const resource* node = given_or_global(list)->first;
  while (node && name && strcasecmp(node->name, name) != 0) node = node->next;
  if (!node) return 1;
  auto* const type = static_cast<renderer_type*>(node->table);
  if (instance->type != type) {
    // What another type has drawn is no picture of this one, which may have nothing to draw yet.
    eye_buffers_clear(instance->fields);
  }
  instance->type = type;
  registry_offers_changed();
  return 0;
}

const char* renderer_show(resourcelist* list, const renderer* instance) {
  const resource* node = given_or_global(list)->first;
  while (node && node->table != instance->type) node = node->next;
  return node ? node->name : "unknown";
}

int renderer_list(resourcelist* list, tcp_connection* connection) {
  for (const resource* node = given_or_global(list)->first; node; node = node->next) {
    tcp_printf(connection, "300-%s\n", node->name);
  }
  return 0;
}

// ---- Modes ----

static const char* const* modes_of(const renderer* instance) {
  return instance && instance->type ? instance->type->modenames : nullptr;
}

static int count_modes(const char* const* names) {
  int count = 0;
  while (names && names[count]) ++count;
  return count;
}

const char* rm2string(const renderer* instance, int mode) {
  const char* const* const names = modes_of(instance);
  return mode >= 0 && mode < count_modes(names) ? names[mode] : "-";
}

int string2rm(const renderer* instance, const char* text, int otherwise, int current) {
  const char* const* const names = modes_of(instance);
  if (!names) return otherwise;
  while (isspace(static_cast<unsigned char>(*text))) ++text;
  const int count = count_modes(names);
  if (strcasecmp(text, "*NEXT*") == 0) return current >= 0 && current < count - 1 ? current + 1 : 0;
  for (int i = 0; i < count; ++i) {
    if (strcasecmp(text, names[i]) == 0) return i;
  }
  return otherwise;
}
