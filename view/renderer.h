// Renderer types, which modules register, and renderer instances, which draw the layers of a view.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/log.h"
#include "core/registry.h"
#include "platform/ggi.h"
#include "view/clut.h"
#include "volume/attachments.h"
#include "volume/extrafield.h"
#include "volume/index_vector.h"

struct renderer;
struct tcp_connection;
struct view;
struct voxelfield;

enum render_quality : int { RENDER_NORMAL = 0, RENDER_PREVIEW = 2, RENDER_BEST = 4 };

// The descriptor that a module registers; it outlives the registration.
struct renderer_type {
  const char* name = nullptr;
  void (*renderframe)(view*, renderer*, int quality) = nullptr;
  void (*postprocess)(view*, renderer*) = nullptr;
  void (*drawoverlay)(view*, renderer*) = nullptr;  // after the layers were merged
  void (*bus_send)(view*) = nullptr;
  int (*bus_receive)(view*) = nullptr;     // nonzero when the view changed
  binding_lists bindings = {};             // searched only for a view that shows this type
  const char* const* modenames = nullptr;  // ended by null; an instance's mode is an index
};
ZT_API renderer_type default_renderer;

enum renderer_flags : uint32_t {
  RENDERER_SYMPAL = 0x1,
  RENDERER_INVPAL = 0x2,
  RENDERER_CUTBORDERS = 0x4,
  RENDERER_MOVECLASS = 0x8,
  RENDERER_NOACCEL = 0x10,
  RENDERER_DITHERDEPTH = 0x20,
  RENDERER_DISABLE = 0x10000000,
};
ZT_API const bitname renderer_flags_bitnames[];
ZT_API const bitname renderer_post_bitnames[];

enum renderer_change : int32_t { RENDERER_CHANGED = 0x1, RENDERER_OWES_FULL = 0x2 };
enum combine_mode : int32_t {
  COMBINE_Z,
  COMBINE_OVER,
  COMBINE_UNDER,
  COMBINE_CHECKERS32,
  COMBINE_CHECKERS64,
  COMBINE_MAXRGB,
  COMBINE_DIFF,
  COMBINE_ABSDIFF,
  COMBINE_OFF,
};
ZT_API const char* const renderer_combine_modenames[];

struct value_range {
  double min = -1e9, max = -1e9;
};

struct renderer {
  char name[32] = "";
  renderer_type* type = nullptr;
  int32_t rendermodenum = 0;
  int32_t changed = 0;
  int32_t finestep = 0;
  uint32_t flags = 0;
  int32_t lightmode = 0;
  int32_t light = 1500;
  int32_t opacity = 1500;
  clut_color* clut = nullptr;  // 512 class rows of 512 colours
  clut_class classes[512] = {};
  double frontcut = 0;
  double maxdepth = 1000000;
  ggi_color cutcolor = {0, 0xffff, 0xffff, 0};
  char laminas[16][32] = {};  // names of the cut planes it applies
  uint32_t postflags = 0;
  value_range gwindow = {-200, 200};
  value_range gmark[7] = {};
  char field[32] = "";  // the volume it shows; empty: the current one
  extradata* attachments = nullptr;
  extrafield* fields = nullptr;  // its render buffers among them
  aliaslist* aliases = nullptr;
  binding_lists bindings = {};
  uint32_t tiles[32] = {};  // changed parts of the layer: bit c of word r, 32 x 32 pixels each, modulo 32
  int32_t combinemode = COMBINE_Z;
  ef_vector selectedpoint;
  void* vobject = nullptr;      // volume object of the last pass
  uint64_t stranger = 0;        // number of a volume that it does not draw, as hide_strangers() found
  uint64_t known_stranger = 0;  // the last one
  clip_box clip = {{}, ef_vector_all(INT32_MAX)};
};

// Types.
ZT_API resourcelist renderer_registry;
ZT_API int renderer_register(resourcelist* list, const char* name, renderer_type* type, resource_owner owner,
                             uint32_t flags, int priority);
ZT_API int renderer_unregister(resourcelist* list, const char* name);
ZT_API int renderer_select(resourcelist* list, const char* name, renderer* instance);
ZT_API const char* renderer_show(resourcelist* list, const renderer* instance);
ZT_API int renderer_list(resourcelist* list, tcp_connection* connection);
ZT_API const char* rm2string(const renderer* instance, int mode);
ZT_API int string2rm(const renderer* instance, const char* text, int otherwise, int current);

// Instances.
ZT_API renderer* renderer_create(const char* name);
ZT_API void renderer_reset_initial(renderer* instance);
ZT_API void renderer_reset(renderer* instance);
ZT_API void renderer_clone_initial(renderer* instance, const renderer* source);
ZT_API void renderer_destroy(renderer* instance);
ZT_API int renderer_get_id(const renderer* instance, char* buffer, int size);
ZT_API int renderer_create_vars(renderer* instance);
ZT_API voxelfield* renderer_get_defaultfield(const renderer* instance);
// Whether it is drawn: nobody has disabled it, and it shows no stranger.
ZT_API bool renderer_is_on(const renderer* instance);
// Whether the view's picture holds it, too.
bool renderer_is_merged(const renderer& instance);
// What it shows of a series: the selected point, within the volume's clip box. The series before may have
// been longer.
ZT_API ef_vector renderer_get_selectedpoint(const renderer* instance);
ZT_API int renderer_resize_rasterbufs_if_needed(const view* where, renderer* instance);

// The instances of a view, in drawing order.
struct renderer_node {
  renderer_node* next;
  renderer* instance;
};
ZT_API renderer_node* rendererlist_create();
ZT_API void rendererlist_destroy(renderer_node* node);
ZT_API void renderer_destroy_all(renderer_node** list);
ZT_API int rendererlist_add(renderer_node** list, renderer* instance);
ZT_API int rendererlist_del(renderer_node** list, renderer* instance);
ZT_API int rendererlist_swap(renderer_node** list, renderer* a, renderer* b);
ZT_API int rendererlist_movetopos(renderer_node** list, renderer* instance, int position);
ZT_API int view_renderer_create_unique_name(const view* where, char* buffer);
ZT_API int view_renderer_create_add(view* where, const char* name);
ZT_API int view_renderer_set_current(view* where, const char* name);
ZT_API renderer* view_renderer_get_byname(view* where, const char* name);
ZT_API renderer* view_renderer_get_byfield(view* where, const char* volume);
ZT_API renderer* view_renderer_findfirst_for_voxelfield(view* where, const voxelfield* volume);
// What a view shows of a series; the first volume of one that it doesn't show.
ZT_API ef_vector view_get_selectedpoint(view* where, const voxelfield* volume);
ZT_API int view_shows_field_coordinates(view* where, const char* volume, const ef_vector* position);
ZT_API void view_renderer_remove_voxfield(view* where, const voxelfield* volume);
ZT_API void views_renderer_remove_voxfield(const voxelfield* volume);
