// Questions about views and marks on them, modes by name, and positions in the current volume.
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "language/vars.h"
#include "view/view.h"
#include "volume/voxelfield.h"

const char* const stereomodes[] = {"OFF",    "REDGREEN",  "REDCYAN",   "REDBLUE", "LEFTRIGHT",
                                   "UPDOWN", "LINEBLANK", "3DDISPLAY", "DEPTH",   nullptr};
const char* const camgeometries[] = {"CENTRAL", "SPHERIC", "PAR", "CYL", "2D", nullptr};
const char* const lightmodes[] = {"CENTER", "TLC",   "TRC",      "BRC",    "BLC",  "PARC",
                                  "TOPC",   "FTOPC", "PARALLEL", "TUNNEL", nullptr};
const char* const turnmodes[] = {"Camera", "VolCenter", "Lamina", "PicCenter", "Keep", nullptr};

const bitname view_flags_bitnames[] = {
    {"NoHUD", VIEW_NOHUD},
    {"ReallyNoHUD", VIEW_REALLYNOHUD},
    {"Centered", VIEW_CENTERED},
    {"Colorize", VIEW_PAINT},
    {"Paint", VIEW_PAINT},
    {"PaintTrail", VIEW_PAINTTRAIL},
    {"DynFastRender", VIEW_DYNFASTRENDER},
    {"ForcePackCol", VIEW_FORCEPACKCOL},
    {nullptr, 0},
};

// Calls act(view) for every view and counts those for which it returns true.
template <class Act>
static int count_views(Act&& act) {
  int count = 0;
  for (view* each = viewroot; each; each = each->next) count += act(*each) ? 1 : 0;
  return count;
}

// ---- Finding ----

view* view_find_view_by_name(const char* name) {
  view* found = viewroot;
  while (found && strcmp(found->name, name) != 0) found = found->next;
  return found;
}

int view_exists(const view* where) {
  const view* found = viewroot;
  while (found && found != where) found = found->next;
  return found ? 1 : 0;
}

view* view_vol_is_rendered(const char* volume) {
  view* found = viewroot;
  while (found && !view_renderer_get_byfield(found, volume)) found = found->next;
  return found;
}

const char* view_get_FoR(const view* where) {
  if (*where->FrameOfReference) return where->FrameOfReference;
  const voxelfield* const shown =
      where->renderers ? renderer_get_defaultfield(where->renderers->instance) : nullptr;
  return shown ? shown->FrameOfReference : nullptr;
}

// ---- Marks ----

int view_mark_all_for_disp_with(uint32_t bits) {
  return count_views([bits](view& each) {
    each.changed |= bits;
    return true;
  });
}

int view_mark_all_for_rerender() { return view_mark_all_for_disp_with(VIEW_RERENDER); }

int viewMarkDispByFoR(const char* frame_of_reference, uint32_t bits) {
  return count_views([=](view& each) {
    if (strcmp(each.FrameOfReference, frame_of_reference) != 0) return false;
    each.changed |= bits;
    return true;
  });
}

void bus_send_view(view* where) {
  const renderer_type* const type = where->current_renderer ? where->current_renderer->type : nullptr;
  if (where->bus_send && type && type->bus_send) type->bus_send(where);
}

int view_bus_receive_all() {
  return count_views([](view& each) {
    const renderer_type* const type = each.current_renderer ? each.current_renderer->type : nullptr;
    if (!each.bus_receive || !type || !type->bus_receive || type->bus_receive(&each) == 0) return false;
    each.changed |= VIEW_RERENDER;
    return true;
  });
}

// ---- The current view ----

static int complain(const char* text) {
  fputs(text, stderr);
  return -1;
}

int view_set_current_byname(const char* name) {
  const varentry* const holder = rootscope ? var_var_find_inscope(rootscope, "view") : nullptr;
  if (!holder || holder->type != VAR_ARRAY) return complain("setcurrent: no 'view'-Array in rootscope.\n");
  const var_scope* const array = holder->as_scope();
  varentry* const current = var_var_find_link_inscope(array, "current");
  if (!current || current->type != VAR_LINK)
    return complain("setcurrent: no 'current'-Link in view-Array.\n");
  varentry* const dot = var_var_find_link_inscope(array, ".");
  if (!dot || dot->type != VAR_LINK) return complain("setcurrent: no '.'-Link in view-Array.\n");
  varentry* const target = var_var_find_inscope(array, name);
  if (!target) return complain("setcurrent: current voxfield not in view-Array.\n");
  var_set_pointer(current, target);
  var_set_pointer(dot, target);
  return 0;
}

int view_set_current(view* where) {
  if (!where) return 1;
  if (where != curview) {
    if (curview) curview->changed |= VIEW_REDISPLAY;
    where->changed |= VIEW_REDISPLAY;
  }
  curview = where;
  return view_set_current_byname(where->name);
}

// ---- Modes by name ----

// The first name that the text begins with.
static int find_mode(const char* const* names, const char* text, int otherwise) {
  while (isspace(static_cast<unsigned char>(*text))) ++text;
  for (int i = 0; names[i]; ++i) {
    if (strncasecmp(text, names[i], strlen(names[i])) == 0) return i;
  }
  return otherwise;
}

int string2sm(const char* text, int otherwise) { return find_mode(stereomodes, text, otherwise); }
int string2cg(const char* text, int otherwise) { return find_mode(camgeometries, text, otherwise); }
int string2lm(const char* text, int otherwise) { return find_mode(lightmodes, text, otherwise); }

int string2to(const char* text, int otherwise, int current) {
  constexpr int last = static_cast<int>(std::size(turnmodes)) - 2;
  while (isspace(static_cast<unsigned char>(*text))) ++text;
  if (strcmp(text, "*NEXT*") == 0) return current >= last ? 0 : current + 1;
  if (strcmp(text, "*PREV*") == 0) return current <= 0 ? last : current - 1;
  return find_mode(turnmodes, text, otherwise);
}

// ---- Buffers ----

int view_resize_all() {
  for (view* each = viewroot; each; each = each->next) {
    if (!(each->changed & VIEW_WINDOW_RESIZED)) continue;
    view_check_settings(each);
    eye_buffers_fit(&each->fields, each->width, each->height);
    each->changed = (each->changed & ~VIEW_WINDOW_RESIZED) | VIEW_RESIZED;
  }
  return 0;
}

int view_resize_rasterbufs_if_needed(view* where) {
  return eye_buffers_fit(&where->fields, where->width, where->height) ? 0 : 1;
}

int renderer_resize_rasterbufs_if_needed(const view* where, renderer* instance) {
  return eye_buffers_fit(&instance->fields, where->width, where->height) ? 0 : 1;
}

static rpix* pixel_at(view* where, int x, int y) {
  const extrafield* const picture = extrafield_get_byname(&where->fields, right_eye.pixels);
  const bool inside = picture && x >= 0 && y >= 0 && x < std::min(where->width, picture->size[0]) &&
                      y < std::min(where->height, picture->size[1]);
  return inside ? picture->plane<rpix>() + static_cast<size_t>(y) * picture->size[0] + x : nullptr;
}

int view_setdepth(view* where, int x, int y, int depth) {
  rpix* const pixel = pixel_at(where, x, y);
  if (!pixel) return -1;
  pixel->depth = depth;
  return 0;
}

int view_getdepth(view* where, int x, int y) {
  const rpix* const pixel = pixel_at(where, x, y);
  return pixel ? pixel->depth : no_depth;
}

// ---- Positions in a volume ----

static constexpr double margin = 0.001;

// Calls place(coordinate, size) for the three coordinates; 1 when one changed.
template <class Place>
static int place_in_volume(vector3* point, const voxelfield* volume, Place&& place) {
  if (!volume) return 0;
  const vector3 before = *point;
  double* const coordinates[] = {&point->x, &point->y, &point->z};
  for (int i = 0; i < 3; ++i) place(*coordinates[i], volume->size[i]);
  return *point == before ? 0 : 1;
}

int clipvector2volume(vector3* point, const voxelfield* volume) {
  return place_in_volume(point, volume, [](double& coordinate, int32_t size) {
    coordinate = std::min(std::max(coordinate, margin), size - margin);
  });
}

int clipvector2volumecyclic(vector3* point, const voxelfield* volume) {
  return place_in_volume(point, volume, [](double& coordinate, int32_t size) {
    const double period = size - 3 * margin;
    const double beyond = coordinate < margin          ? margin - coordinate
                          : coordinate > size - margin ? size - margin - coordinate
                                                       : 0;
    if (beyond > 0) coordinate += std::ceil(beyond / period) * period;
    if (beyond < 0) coordinate += std::floor(beyond / period) * period;
  });
}

int clipints2volume(int* x, int* y, int* z) {
  if (!curvoxelfield) return 0;
  int* const coordinates[] = {x, y, z};
  for (int i = 0; i < 3; ++i)
    *coordinates[i] = std::clamp(*coordinates[i], 0, std::max(curvoxelfield->size[i] - 1, 0));
  return 0;
}
