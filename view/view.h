// Views: render targets with a camera, a list of renderer instances and settings of their own.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>

#include "core/export.h"
#include "core/log.h"
#include "core/vectors.h"
#include "language/command.h"
#include "platform/ggi.h"
#include "view/render_buffer.h"
#include "view/renderer.h"
#include "volume/attachments.h"
#include "volume/index_vector.h"

class ggi_widget;
struct font;
struct var_scope;
struct window;

// World coordinates of the view's frame of reference; down = dir x right.
struct view_camera {
  vector3 pos, dir, right, down;
};

enum view_change : uint32_t {
  VIEW_REDISPLAY = 0x1,
  VIEW_RERENDER = 0x2,
  VIEW_MERGE = 0x4,
  VIEW_RENDER_ONCE = 0x8,
  VIEW_RESIZED = 0x10,         // the render buffers: redraw every tile
  VIEW_WINDOW_RESIZED = 0x40,  // resize the render buffers
  VIEW_SAVE_DUE = 0x100,
  VIEW_FULL_RENDER = 0x400,
  VIEW_WAITS_FOR_FULL = 0x800,
  VIEW_BEST_RENDER = 0x1000,
};
enum view_flags : uint32_t {
  VIEW_NOHUD = 0x1,
  VIEW_REALLYNOHUD = 0x2,
  VIEW_CENTERED = 0x4,
  VIEW_PAINT = 0x10,
  VIEW_PAINTTRAIL = 0x20,
  VIEW_DYNFASTRENDER = 0x40,
  VIEW_FORCEPACKCOL = 0x80,
};
// How rays leave the eye, in the order of `camgeometries`.
enum camera_geometry : int32_t {
  CAMERA_CENTRAL,
  CAMERA_SPHERIC,
  CAMERA_PARALLEL,
  CAMERA_CYLINDRIC,
  CAMERA_FLAT,  // slices
};
enum draw_when : uint32_t { DRAW_EACH_EVENT = 0x1, DRAW_NEVER = 0x2, DRAW_CURRENT = 0x4 };
ZT_API const bitname view_flags_bitnames[];
ZT_API const char* const stereomodes[];
ZT_API const char* const camgeometries[];
ZT_API const char* const lightmodes[];
ZT_API const char* const turnmodes[];

struct view {
  view* next = nullptr;
  char name[32] = "";
  uint32_t tag = 0x77cfe0c9;
  var_scope* vars = nullptr;  // $view[name]
  struct window* window = nullptr;
  renderer_node* renderers = nullptr;  // in drawing order; new ones in front
  renderer* current_renderer = nullptr;
  view_camera camera = {};
  uint32_t bus_send = 0, bus_receive = 0;
  vector3 viewmove = {}, viewturn = {};
  vector3 forcevec[4] = {};
  int32_t fvmode = 0;
  vector3 gvvecs[3] = {};
  double zoom = 45;  // field of view in degrees
  vector3 aspect = {1, 1, 1};
  int32_t camgeometry = CAMERA_CENTRAL;
  vector3 vpos = {}, vdir = {}, vright = {}, vdown = {};  // the camera relative to the view
  vector3 vwinorigin = {0.5, 0.5, 0};
  int32_t width = 256, height = 256;
  int32_t x = -999999, y = -999999;  // of its window; -999999 not placed
  int32_t scalemeup = 1;
  char* datalines[10] = {};
  int32_t fastrender_x = 0, fastrender_y = 0;
  ggi_color background = {0, 0, 0, 0xffff};
  int32_t bgdepth = no_depth;
  int32_t markervf = 1;
  char caption[256] = "";
  void* save_handle = nullptr;
  int32_t stereo_mode = 0;
  double stereo_base = 20, stereo_deg = 0, stereo_comp = 0;
  uint32_t viewflags = 0, postflags = 0, drawwhenflags = 0;
  int32_t colorize = 32;
  double frametime = 0, lastframetime = 0;
  uint32_t changed = 0;
  double step_linear = 1, step_angular = 1;
  int32_t step_flags = 0;
  int32_t turn_mode = 0;
  vector3 turn_point = {};
  FILE* position_file = nullptr;
  int32_t playdir = 0, playpos = 0;
  uint32_t autonavigate = 62;
  double autopilot_pathlength = 0;
  binding_lists bindings = {};
  extradata* attachments = nullptr;
  extrafield* fields = nullptr;  // what is drawn for each eye, and more
  aliaslist* aliases = nullptr;
  struct font* font = nullptr;
  char InstanceOID[65] = "";
  char FrameOfReference[65] = "";  // empty: that of the volume shown
  uint32_t tiles[32] = {};
  ggi_widget* widget = nullptr;  // that shows the view
  int32_t CH_RENDERLIST = 1;     // counts changes of the renderer list
  int32_t mosaic_x = 1, mosaic_y = 1, mosaic_dx = 0, mosaic_dy = 0;
  ef_vector mosaic_delta;
  std::optional<vector3> way_of_layers;  // way_of_lowest_layer when they were drawn
};

ZT_API view* viewroot;
ZT_API renderer* currenderer;

// Life and settings.
ZT_API int view_create_view(const char* name, int with_window);
ZT_API int view_clone_initial(view* target, const view* source);
ZT_API void view_reset_initial(view* where);
ZT_API void view_reset(view* where);
// Brings settings of the view and its instances back into their ranges: scripts cannot leave them, but
// synchronised fields and files can.
void view_check_settings(view* where);
ZT_API int view_destroy_view(view* where, int with_window);
ZT_API void view_destroy_all_views();
ZT_API int view_create_visual(view* where);
ZT_API int view_destroy_visual(view* where);
// What that takes of the windows, which set it.
struct windows_of_views {
  window* (*allocate)(const char* name) = nullptr;
  int (*create_visual)(window* which) = nullptr;
  void (*free)(window* which) = nullptr;
  int (*destroy)(window* which) = nullptr;
  void (*stop_recording)(view* where) = nullptr;
};
extern windows_of_views view_windows;

// Cameras.
ZT_API int view_camera_reset(view* where);
ZT_API int view_camera_normalize(view* where);
ZT_API int view_camera_normalize_all();
ZT_API int view_camera_sync_send(view* where);
ZT_API int view_camera_join(view* where, view* source);
ZT_API int view_camera_split(view* where);
// Of a volume, in the given frame of reference (null: its own): a camera that sees all of it, not normalised
// yet, and its centre.
view_camera view_camera_before(const voxelfield* volume, const char* frame_of_reference);
vector3 view_centre_of(const voxelfield* volume, const char* frame_of_reference);

// Queries and marks.
ZT_API view* view_find_view_by_name(const char* name);
ZT_API int view_exists(const view* where);
ZT_API view* view_vol_is_rendered(const char* volume);
ZT_API const char* view_get_FoR(const view* where);
ZT_API int view_mark_all_for_disp_with(uint32_t bits);
ZT_API int view_mark_all_for_rerender();
ZT_API int viewMarkDispByFoR(const char* frame_of_reference, uint32_t bits);
ZT_API int view_copy_redraw_to_widgets();
// Couples the camera with other programs, in the way of the renderer types (net/position_bus.h).
ZT_API void bus_send_view(view* where);
ZT_API int view_bus_receive_all();
ZT_API int view_set_current(view* where);
ZT_API int view_set_current_byname(const char* name);
ZT_API int string2sm(const char* text, int otherwise);
ZT_API int string2cg(const char* text, int otherwise);
ZT_API int string2lm(const char* text, int otherwise);
ZT_API int string2to(const char* text, int otherwise, int current);
ZT_API int view_resize_all();
ZT_API int view_resize_rasterbufs_if_needed(view* where);
ZT_API int view_setdepth(view* where, int x, int y, int depth);
ZT_API int view_getdepth(view* where, int x, int y);
ZT_API int clipvector2volume(vector3* point, const voxelfield* volume);
ZT_API int clipvector2volumecyclic(vector3* point, const voxelfield* volume);
ZT_API int clipints2volume(int* x, int* y, int* z);

// Between the camera and the metadata of the current volume.
ZT_API int view_settovars(view* where);
ZT_API int global_settovars();
ZT_API int view_settovars_framenumber();
ZT_API int view_getfromvars(view* where);
ZT_API int global_getfromvars();
