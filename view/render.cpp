#include "view/render.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <exception>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/dicom_uid.h"
#include "core/global_state.h"
#include "core/log.h"
#include "core/matrix.h"
#include "core/parallel.h"
#include "core/paths.h"
#include "core/timer.h"
#include "language/command.h"
#include "view/autopilot.h"
#include "view/position_file.h"
#include "view/transforms.h"
#include "view/volumes_in_view.h"
#include "volume/voxels.h"

namespace {

enum turn_modes : int { TURN_CAMERA, TURN_VOLUME, TURN_CUT };  // the others leave the turn point alone

constexpr int rendering_off = 0x1;           // of the configured output options
constexpr double shortest_frametime = 1e-3;  // what is quicker tells nothing

// Handlers may end or add any view and any renderer instance, so the lists are walked as copies, and what
// comes out of them is looked up before it is used.

std::vector<view*> all_views() {
  std::vector<view*> all;
  for (view* each = viewroot; each; each = each->next) all.push_back(each);
  return all;
}

std::vector<renderer*> all_instances(const view* where) {
  std::vector<renderer*> all;
  for (const renderer_node* node = where->renderers; node; node = node->next) all.push_back(node->instance);
  return all;
}

bool is_shown(const view* where, const renderer* instance) {
  if (!view_exists(where)) return false;
  const renderer_node* node = where->renderers;
  while (node && node->instance != instance) node = node->next;
  return node;
}

// A frame that a handler asks for runs no handlers, or it would never end.
void run_handlers(resourcelist* list, command_event event, std::string name) {
  static bool running = false;
  if (!list->first || running) return;
  struct guard {
    guard() { running = true; }
    ~guard() { running = false; }
  } const here;
  command_do_action_on_event(list, event, name.empty() ? nullptr : name.data(), nullptr);
}

void keep_frametime(double seconds, double* last, double* before) {
  if (seconds >= shortest_frametime) *before = std::exchange(*last, seconds);
}

bool draws_by_itself(const view& where) {
  return !(where.drawwhenflags & DRAW_NEVER) && (!(where.drawwhenflags & DRAW_CURRENT) || &where == curview);
}

bool shows_changed_volume(const renderer& instance) {
  const voxelfield* const volume = renderer_get_defaultfield(&instance);
  return volume && volume->changed & VOLUME_CHANGED;
}

// ---- One renderer instance ----

// How long drawing takes, as far as coarser pictures can change it. Between how long it took and how long it
// would have taken alone: while others keep the processors busy, large blocks would save little.
class drawing_time {
 public:
  double seconds() const {
    const double wall = timerSecsSinceStart() - start_, work = processor_seconds() - work_;
    return std::sqrt(wall * std::min(wall, work / std::max(worker_count(), 1)));
  }

 private:
  static double processor_seconds() {
    timespec now = {};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
  }
  const double start_ = timerSecsSinceStart(), work_ = processor_seconds();
};

// Gives the seconds that drawing took without what follows it.
double draw(view* where, renderer* instance, int quality) {
  instance->changed &= ~RENDERER_OWES_FULL;
  instance->vobject = nullptr;
  const drawing_time time;
  double seconds = 0;
  // What goes wrong counts as drawn: the next frame would fail in the same way.
  try {
    const renderer_type* const type = instance->type;
    if (type && type->renderframe) type->renderframe(where, instance, quality);
    seconds = time.seconds();
    if (quality == RENDER_PREVIEW) instance->changed |= RENDERER_OWES_FULL;
    if (type && type->postprocess) type->postprocess(where, instance);
  } catch (const std::exception& problem) {
    debug_printf(LOG_SYS_RENDERER, LOG_SEV_ERROR, "%s/%s: %s\n", where->name, instance->name, problem.what());
  }
  where->changed |= VIEW_MERGE;
  instance->changed &= ~RENDERER_CHANGED;
  if (quality == RENDER_PREVIEW) instance->changed |= RENDERER_OWES_FULL;
  if (instance->changed & RENDERER_OWES_FULL) global_state.pending_work |= PENDING_FULL_RENDER;
  return seconds;
}

// With the handlers of its type and its own. False when one of them ended the instance.
bool draw_with_handlers(view* where, renderer* instance, int quality, double* seconds) {
  const std::string name = instance->name;
  renderer_type* const type = instance->type;
  const auto handle_type = [&](command_event event) {
    if (type) run_handlers(&type->bindings.event, event, name);
    return is_shown(where, instance);
  };
  const auto handle_own = [&](command_event event) {
    run_handlers(&instance->bindings.event, event, name);
    return is_shown(where, instance);
  };
  if (!handle_type(EVENT_PRERENDER) || !handle_own(EVENT_PRERENDER)) return false;
  *seconds += draw(where, instance, quality);
  return handle_own(EVENT_POSTRENDER) && handle_type(EVENT_POSTRENDER);
}

int choose_quality(const view& where) {
  if (where.changed & VIEW_BEST_RENDER) return RENDER_BEST;
  const bool has_previews = where.fastrender_x != 0 || where.fastrender_y != 0;
  return has_previews && !(where.changed & VIEW_FULL_RENDER) ? RENDER_PREVIEW : RENDER_NORMAL;
}

// ---- One view ----

// Makes previews coarser or finer, so that drawing the next one should take as long as it may. The time goes
// with the pixels, hence with the product of both factors; handlers and merging take theirs in any case.
// Small steps, since one slow frame may be an accident.
void adapt_previews(view* where, double seconds) {
  constexpr int coarsest = 16, most_steps = 2;
  constexpr double slow = 1.1, quick = 0.4;  // times the wanted duration
  int &x = where->fastrender_x, &y = where->fastrender_y;
  x = std::clamp(x, 1, coarsest);
  y = std::clamp(y, 1, coarsest);
  const double finest = seconds * global_config.fastrender_rate * x * y;
  for (int step = 0; step < most_steps; ++step) {
    if (finest > slow * x * y && std::min(x, y) < coarsest) {
      ++(x <= y ? x : y);
    } else if (finest < quick * x * y && std::max(x, y) > 1) {
      --(x > y ? x : y);
    }
  }
}

// Marks the voxel in which the camera stands.
void paint_trail(view* where) {
  if (!curvoxelfield) return;
  const auto classes =
      volume_block<uint8_t>(curvoxelfield, "Class", view_get_selectedpoint(where, curvoxelfield));
  if (!classes) return;
  const affine_map to_world = voxel_to_world(*curvoxelfield, where->FrameOfReference);
  const vector3 position = inverse(to_world).turn(where->camera.pos - to_world.offset);
  const auto voxel = [](double coordinate, int size) {
    return coordinate > 0 ? static_cast<int>(std::min<double>(coordinate, size - 1)) : 0;
  };
  uint8_t& here = classes(voxel(position.x, classes.width), voxel(position.y, classes.height),
                          voxel(position.z, classes.depth));
  here = static_cast<uint8_t>(where->colorize);
  extrafield_changed(volume_getfield_checksize_volume("Class", curvoxelfield, EF_U8));
}

}  // namespace

void view_render_view(view* where) {
  view_check_settings(where);
  const int quality = choose_quality(*where);
  where->changed &= ~(VIEW_FULL_RENDER | VIEW_WAITS_FOR_FULL | VIEW_BEST_RENDER);
  const double start = timerSecsSinceStart();
  const std::string name = where->name;
  bool rendered = false;
  double drawing_seconds = 0;
  const std::optional<vector3> way = way_of_lowest_layer(*where);
  if (std::exchange(where->way_of_layers, way) != way) {
    for (renderer* const instance : all_instances(where)) instance->changed |= RENDERER_CHANGED;
  }
  for (renderer* const instance : all_instances(where)) {
    if (!is_shown(where, instance) || !renderer_is_on(instance)) continue;
    if (shows_changed_volume(*instance)) instance->changed |= RENDERER_CHANGED;
    if (quality != RENDER_PREVIEW && instance->changed & RENDERER_OWES_FULL) {
      instance->changed |= RENDERER_CHANGED;
    }
    if (instance->changed & RENDERER_CHANGED) {
      if (!std::exchange(rendered, true)) run_handlers(&where->bindings.event, EVENT_PRERENDER, name);
      if (!is_shown(where, instance) || !draw_with_handlers(where, instance, quality, &drawing_seconds)) {
        continue;
      }
    }
    if (instance->changed & RENDERER_OWES_FULL) where->changed |= VIEW_WAITS_FOR_FULL;
  }
  if (rendered && view_exists(where)) run_handlers(&where->bindings.event, EVENT_POSTRENDER, name);
  if (!view_exists(where)) return;
  zt_strncpy(where->InstanceOID, oid_get_new_instance_id(), sizeof where->InstanceOID);
  keep_frametime(timerSecsSinceStart() - start, &where->frametime, &where->lastframetime);
  if (rendered && quality == RENDER_PREVIEW && where->viewflags & VIEW_DYNFASTRENDER) {
    adapt_previews(where, drawing_seconds);
  }
}

// ---- All views ----

void (*view_prepare_widgets)(view* where) = nullptr;
void (*view_draw_widgets)(view* where) = nullptr;
void (*view_bind_render_context)(const view* where) = nullptr;
uint32_t (*view_expand_text)(const char* text, char* buffer, int size) = nullptr;

static void prepare_widgets(view* where) {
  if (!where->widget || !view_prepare_widgets || !view_bind_render_context) return;
  view_bind_render_context(where);
  view_prepare_widgets(where);
  view_bind_render_context(nullptr);
}

// The last change of scene objects, which are drawn while layers are merged, that views show.
static uint32_t scene_shown;

int view_render_all() {
  if (global_config.output_options & rendering_off) return 0;
  follow_strangers();
  for (view* where = viewroot; where; where = where->next) {
    if (!(where->changed & VIEW_RERENDER)) continue;
    where->changed &= ~VIEW_RERENDER;
    for (renderer* const instance : all_instances(where)) instance->changed |= RENDERER_CHANGED;
  }
  if (std::exchange(scene_shown, global_state.scene_changes) != scene_shown) {
    view_mark_all_for_disp_with(VIEW_MERGE);
  }
  const double start = timerSecsSinceStart();
  for (view* const where : all_views()) {
    if (!view_exists(where) || !(where->changed & VIEW_RENDER_ONCE || draws_by_itself(*where))) continue;
    where->changed &= ~VIEW_RENDER_ONCE;
    view_render_view(where);
    if (view_exists(where) && where->viewflags & VIEW_PAINTTRAIL) paint_trail(where);
  }
  for (view* const where : all_views()) {
    if (!view_exists(where) || !(where->changed & VIEW_MERGE)) continue;
    prepare_widgets(where);
    if (!view_exists(where)) continue;
    view_merge_renderers(where);
    if (where->widget && view_draw_widgets) view_draw_widgets(where);
    where->changed &= ~VIEW_MERGE;
  }
  keep_frametime(timerSecsSinceStart() - start, &global_state.frametime, &global_state.lastframetime);
  return 0;
}

int view_render_wanted() {
  if (viewroot && scene_shown != global_state.scene_changes) return 1;
  constexpr uint32_t shown = VIEW_REDISPLAY | VIEW_WINDOW_RESIZED;
  constexpr uint32_t drawn = VIEW_RERENDER | VIEW_MERGE | VIEW_RENDER_ONCE;
  const bool draws = !(global_config.output_options & rendering_off);
  for (const view* where = viewroot; where; where = where->next) {
    if (where->changed & (draws ? shown | drawn : shown)) return 1;
    if (!draws || !draws_by_itself(*where)) continue;
    for (const renderer_node* node = where->renderers; node; node = node->next) {
      const renderer& instance = *node->instance;
      const bool waits = instance.changed & RENDERER_CHANGED || shows_changed_volume(instance);
      if (waits && renderer_is_on(&instance)) return 1;
    }
  }
  return 0;
}

int view_mark_delayed_for_full_render(int best) {
  global_state.pending_work &= ~PENDING_FULL_RENDER;
  int count = 0;
  for (view* where = viewroot; where; where = where->next) {
    if (!(where->changed & VIEW_WAITS_FOR_FULL)) continue;
    where->changed |= VIEW_FULL_RENDER | VIEW_RENDER_ONCE;
    if (best) where->changed |= VIEW_BEST_RENDER;
    ++count;
  }
  return count;
}

int view_copy_redraw_to_widgets() {
  int count = 0;
  for (view* where = viewroot; where; where = where->next) {
    if (!(where->changed & VIEW_REDISPLAY)) continue;
    where->changed &= ~VIEW_REDISPLAY;
    if (!where->widget) continue;
    std::ranges::fill(where->tiles, ~0u);
    ++count;
  }
  return count;
}

// ---- The frame ----

void update_turnpoint(view* where) {
  switch (where->turn_mode) {
    case TURN_CAMERA:
      where->turn_point = where->vpos;
      return;
    case TURN_VOLUME: {
      if (!curvoxelfield) return;
      const ef_vector &min = curvoxelfield->clip.min, &max = curvoxelfield->clip.max;
      const vector3 both = {0.0 + min[0] + max[0], 0.0 + min[1] + max[1], 0.0 + min[2] + max[2]};
      where->turn_point = voxel_to_world(*curvoxelfield, where->FrameOfReference)(0.5 * both);
      return;
    }
    case TURN_CUT:
      where->turn_point = where->vpos;
      if (where->current_renderer) {
        where->turn_point = where->vpos + where->current_renderer->frontcut * where->vdir;
      }
      return;
    default:
      return;
  }
}

static bool flies(const view* where) { return where && where->autonavigate & AUTOPILOT_ON; }

void view_render() {
  posfile_doplay(curview);
  if (curview) bus_send_view(curview);
  view_bus_receive_all();
  if (flies(curview)) curview->changed |= VIEW_REDISPLAY;
  view_resize_all();
  run_handlers(&global_state.event, EVENT_PRERENDER, {});
  view_render_all();
  if (curview) update_turnpoint(curview);
  view_copy_redraw_to_widgets();
  ++global_state.framenum;
  if (flies(curview)) {
    autopilot(curview, curview->autonavigate);
    view_tocamera(curview);
  }
  run_handlers(&global_state.event, EVENT_POSTRENDER, {});
  voxelfields_remove_changetag(VOLUME_CHANGED);
}
