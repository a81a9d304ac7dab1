// What lies under the pointer: a pixel, the voxel behind it and its place in the world.
#include <algorithm>
#include <climits>
#include <cmath>

#include "core/paths.h"
#include "gui/input_bindings.h"
#include "gui/window.h"
#include "view/projection.h"
#include "view/render.h"
#include "volume/placement.h"
#include "volume/volume_object.h"
#include "volume/voxels.h"

namespace {

void store(const vector3& from, double (&to)[3]) {
  to[0] = from.x;
  to[1] = from.y;
  to[2] = from.z;
}

// The point under a pixel in the plane just before the view's front plane, from which its rays start.
vector3 point_in_front(const view& where, int x, int y) {
  constexpr double half_degree = 0.008726646259971648;  // in radians
  const double forward = 0.09765625 - where.vwinorigin.z;
  const view_middle middle = view_own_middle(where);
  double right = x - middle.x - 0.5;
  double down = y - middle.y - 0.5;
  switch (where.camgeometry) {
    case CAMERA_PARALLEL:
      right *= where.zoom * where.aspect.x / where.height;
      down *= where.zoom * where.aspect.y / where.height;
      break;
    case CAMERA_FLAT:
      right /= where.zoom * where.aspect.x;
      down /= where.zoom * where.aspect.y;
      break;
    case CAMERA_CENTRAL:
      if (forward >= 0) {
        const double scale =
            where.height * 0.5 / (forward * std::tan(std::min(where.zoom, 179.0) * half_degree));
        right *= where.aspect.x / scale;
        down *= where.aspect.y / scale;
        break;
      }
      [[fallthrough]];
    default:
      return {};
  }
  return where.vpos + forward * where.vdir + right * where.vright + down * where.vdown;
}

template <class T>
void read_value(voxelfield* volume, const char* field, const ef_vector& place, const rvox& at,
                int32_t* value) {
  const voxels<const T> block = volume_block<const T>(volume, field, place);
  if (block) *value = block(at.x, at.y, at.z);
}

void describe_voxel(view* where, voxelfield* volume, const rvox& hit) {
  pointer_vars& shown = global_pointer;
  const rvox at = {hit.x >> 16, hit.y >> 16, hit.z >> 16};
  shown.voxel.x = at.x;
  shown.voxel.y = at.y;
  shown.voxel.z = at.z;
  const vector3 base = {double(at.x), double(at.y), double(at.z)};
  const vector3 middle = base + vector3{0.5, 0.5, 0.5};
  const vector3 exact = 1.0 / 65536 * vector3{double(hit.x), double(hit.y), double(hit.z)};
  if (!volume) {
    store(base, shown.basecoord);
    store(middle, shown.midcoord);
    store(exact, shown.coord);
    return;
  }
  const affine_map to_world = voxel_to_world(*volume);
  store(to_world(base), shown.basecoord);
  store(to_world(middle), shown.midcoord);
  store(to_world(exact), shown.coord);
  zt_strncpy(shown.voxel.name, volume->name, sizeof shown.voxel.name);
  const ef_vector& size = volume->size;
  if (at.x < 0 || at.y < 0 || at.z < 0 || at.x >= size[0] || at.y >= size[1] || at.z >= size[2]) return;
  const ef_vector place = view_get_selectedpoint(where, volume);
  read_value<uint16_t>(volume, "Norm", place, at, &shown.voxel.norm);
  read_value<uint8_t>(volume, "Class", place, at, &shown.voxel.class_value);
  read_value<uint8_t>(volume, "Depth", place, at, &shown.voxel.depth);
}

bool is_mapped(const view* where, const char* caller) {
  if (where && where->window) return true;
  debug_printf(LOG_SYS_MOUSE, LOG_SEV_DEBUG, "%s for unmapped view %s.\n", caller, where ? where->name : "");
  return false;
}

}  // namespace

uint32_t mouse_translate_button_number(uint32_t button) {
  return button >= 1 && button <= 5 ? 1u << (button - 1) : 0;
}

void mouse_mkwincoord(const view* where, const input_point* in_view, input_point* in_window) {
  *in_window = is_mapped(where, "mouse_mkwincoord")
                   ? input_point{in_view->x + where->x, in_view->y + where->y}
                   : input_point{-1, -1};
}

void mouse_mkviewcoord(const view* where, const input_point* in_window, input_point* in_view) {
  *in_view = is_mapped(where, "mouse_mkviewcoord")
                 ? input_point{in_window->x - where->x, in_window->y - where->y}
                 : input_point{-1, -1};
}

int mouse_save_to_globvars(int x, int y) {
  pointer_vars& shown = global_pointer;
  shown = {};
  shown.window = shown.absolute = {-1, -1};
  shown.pixel.x = x;
  shown.pixel.y = y;
  view* const where = curview;
  if (!where || x < 0 || y < 0 || x >= where->width || y >= where->height) return 1;
  view_check_settings(where);
  store(point_in_front(*where, x, y), shown.glob01);

  const picture<const rpix> pixels(where->fields, right_eye.pixels);
  if (!pixels || x >= pixels.width || y >= pixels.height) return 1;  // normal after a change of size
  const rpix& pixel = pixels(x, y);
  shown.pixel.r = pixel.r;
  shown.pixel.g = pixel.g;
  shown.pixel.b = pixel.b;
  if (pixel.depth >= 0 && pixel.depth != no_depth) shown.pixel.depth = pixel.depth / 256.0;
  void* object = nullptr;
  const rvox* const hit = find_rvox(where, x, y, pixel.depth, &object);
  if (!hit || *hit == rvox_novox) return 1;
  describe_voxel(where, get_vf_from_objectptr(static_cast<MirelObject*>(object)), *hit);
  return 0;
}

int mouse_save_mouse_to_globvars(const mouse_event* event) {
  const int result = mouse_save_to_globvars(event->view.x, event->view.y);
  pointer_vars& shown = global_pointer;
  shown.met = static_cast<int32_t>(event->kind);
  shown.buttonnum = static_cast<int32_t>(event->button);
  shown.buttonstate = static_cast<int32_t>(event->buttons);
  shown.modstate = static_cast<int32_t>(event->modifiers);
  shown.relative = event->relative;
  shown.absolute = event->absolute;
  shown.window = event->window;
  shown.wheel = event->wheel;
  return result;
}

int mouse_get_markerdistance(const screen_marker* marker) {
  constexpr int64_t hidden = 0x7ffffff, far_away = 1000000, near_by = 100;
  if (marker->depth == marker_hidden) return hidden;
  const auto squared = [](int64_t n) { return n * n; };
  const pointer_vars& pointer = global_pointer;
  int64_t distance =
      squared(int64_t{pointer.pixel.x} - marker->x) + squared(int64_t{pointer.pixel.y} - marker->y);
  if (distance > near_by) distance += far_away;
  if (pointer.voxel.x >= 0)
    distance += squared((static_cast<int64_t>(pointer.pixel.depth) - marker->depth / 256) / 16);
  return static_cast<int>(std::min<int64_t>(distance, INT_MAX));
}
