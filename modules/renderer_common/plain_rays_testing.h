// What the tests of the renderers share: rays one by one, step by step, with nothing left out or made faster.
#pragma once

#include <doctest/doctest.h>

#include <cmath>
#include <functional>
#include <random>
#include <string>

#include "core/global_state.h"
#include "core/matrix.h"
#include "language/command.h"
#include "processing/distance.h"
#include "tests/support/captured.h"
#include "tests/support/staged_module.h"
#include "view/lamina.h"
#include "view/render.h"
#include "view/view_testing.h"
#include "view/volumes_in_view.h"
#include "volume/field_testing.h"
#include "volume/voxels.h"

inline int32_t fixed16(double value) { return static_cast<int32_t>(std::nearbyint(value * 65536)); }

inline vector3 unit_or_x(const vector3& v) {
  const double size = length(v);
  if (size == 0) return {1, 0, 0};
  return {v.x / size, v.y / size, v.z / size};
}

// A picture of a volume, and where its rays go.
struct plain_scene {
  view* where;
  renderer* instance;
  voxelfield* volume;
  double to_view[9], to_voxel[9];
  vector3 offset;  // of to_voxel
  int min[3], max[3];
  lamina_loccut cuts[16];
  vector3 eye, forward, turned_forward, right, turned_right, down;
  double depth_step[3];  // 16.16
  double eye_shift = 0;
  voxels<uint16_t> norm;
  voxels<uint8_t> classes, depth;

  // side: 1 the right eye, -1 the left one, 0 neither.
  plain_scene(view* the_view, int side) : where(the_view), instance(the_view->current_renderer) {
    volume = renderer_get_defaultfield(instance);
    double transform[12];
    voxelfield_gettrans(volume, view_get_FoR(where), transform);
    std::copy_n(transform, 9, to_view);
    matrix_invert(to_view, to_voxel);
    offset = -matrix_times(to_voxel, vector_of(transform + 9));
    for (int i = 0; i < 3; ++i) {
      min[i] = std::max({volume->clip.min[i], instance->clip.min[i], 0});
      max[i] = std::min({volume->clip.max[i], instance->clip.max[i], volume->size[i]});
    }
    lamina_renderer_mkloccuts(instance, volume, cuts);
    const double a = side * where->stereo_deg * 0.017453292519943295;
    eye = matrix_times(to_voxel, where->vpos + side * where->stereo_base * where->vright) + offset;
    forward = matrix_times(to_voxel, where->vdir);
    turned_forward = matrix_times(to_voxel, std::cos(a) * where->vdir + std::sin(a) * where->vright);
    right = matrix_times(to_voxel, where->vright);
    turned_right = matrix_times(to_voxel, std::cos(a) * where->vright - std::sin(a) * where->vdir);
    down = matrix_times(to_voxel, where->vdown);
    for (size_t i = 0; i < 3; ++i) {
      const vector3 row = vector_of(&to_voxel[3 * i]);
      depth_step[i] = fixed16(dot(row, where->vdir) / dot(row, row));
    }
    eye_shift = side * where->stereo_comp * where->width;
    ef_vector point = instance->selectedpoint;
    ef_vector_clip(&point, &volume->clip.min, &volume->clip.max);
    norm = volume_block<uint16_t>(volume, "Norm", point);
    classes = volume_block<uint8_t>(volume, "Class", point);
    depth = volume_block<uint8_t>(volume, "Depth", point);
  }

  bool cut(uint32_t options, int x, int y, int z) const {
    for (int k = 0; k < 16; ++k) {
      const lamina_loccut& plane = cuts[k];
      if (options >> (16 + k) & 1 && plane.a * x + plane.b * y + plane.c * z < plane.d) return true;
    }
    return false;
  }
  bool inside(const rvox& p) const {
    const int32_t places[] = {p.x, p.y, p.z};
    for (int i = 0; i < 3; ++i) {
      if (places[i] < 0 || places[i] >> 16 < min[i] || places[i] >> 16 >= max[i]) return false;
    }
    return true;
  }
  const clut_color& color(int row, int column) const { return instance->clut[512 * row + column]; }
};

struct plain_ray {
  vector3 origin, direction;  // in voxels
  rvox position, step;
};

// The ray through a pixel; false when it passes far from the volume.
inline bool make_plain_ray(const plain_scene& s, int column, int row, plain_ray* ray) {
  const view& v = *s.where;
  const double k = 0.00872663888888889, widest = 229.14265331429763, degree = 0.017453292519943295;
  const auto field = [=](double angle) {
    return angle > 179 || angle < 0 ? widest : 2 * std::tan(angle * k);
  };
  const int left = v.width / 2, top = v.height / 2;
  double px = v.zoom / v.height * v.aspect.x, py = v.zoom / v.height * v.aspect.y;
  if (v.camgeometry == CAMERA_CENTRAL) {
    px = field(v.zoom) / v.height * v.aspect.x;
    py = field(v.zoom) / v.height * v.aspect.y;
  } else if (v.camgeometry == CAMERA_CYLINDRIC) {
    px = field(v.aspect.x * v.zoom) / v.width;
  }
  const vector3 column_step = px * s.turned_right;
  const double angle = (row - top) * py;
  vector3 p = s.eye, d;
  if (v.camgeometry == CAMERA_SPHERIC) {
    const vector3 base = std::cos(angle * degree) * s.turned_forward + std::sin(angle * degree) * s.down;
    const double b = (column - left) * px * degree;
    d = std::cos(b) * base + std::sin(b) * s.turned_right;
  } else if (v.camgeometry == CAMERA_PARALLEL) {
    p = s.eye + (s.turned_forward + angle * s.down) + (column + 1 - (left + s.eye_shift)) * column_step;
    d = s.turned_forward;
  } else if (v.camgeometry == CAMERA_CYLINDRIC) {
    const vector3 base = std::cos(angle * degree) * s.turned_forward + std::sin(angle * degree) * s.down;
    d = base + (column - (left + s.eye_shift)) * column_step;
  } else {
    d = s.turned_forward + angle * s.down + (column - (left + s.eye_shift)) * column_step;
  }
  ray->origin = p;
  if (s.instance->frontcut > 0.1) p = p + s.instance->frontcut * d;
  if (p.x < s.min[0] && d.x > 0) p = p + ((s.min[0] - p.x) / d.x + 0.01) * d;
  if (p.x >= s.max[0] && d.x < 0) p = p + ((s.max[0] - p.x) / d.x + 0.01) * d;
  if (p.y < s.min[1] && d.y > 0) p = p + ((s.min[1] - p.y) / d.y + 0.01) * d;
  if (p.y >= s.max[1] && d.y < 0) p = p + ((s.max[1] - p.y) / d.y + 0.01) * d;
  if (p.z < s.min[2] && d.z > 0) p = p + ((s.min[2] - p.z) / d.z + 0.01) * d;
  if (p.z >= s.max[2] && d.z < 0) p = p + ((s.max[2] - p.z) / d.z + 0.01) * d;
  if (!(std::abs(p.x) < 32767 && std::abs(p.y) < 32767 && std::abs(p.z) < 32767)) return false;
  ray->direction = unit_or_x(d);
  ray->position = {fixed16(p.x), fixed16(p.y), fixed16(p.z)};
  ray->step = {fixed16(ray->direction.x), fixed16(ray->direction.y), fixed16(ray->direction.z)};
  return true;
}

inline vector3 plain_light(int mode, const vector3& d, const vector3& right, const vector3& down,
                           const vector3& forward) {
  switch (mode) {
    case 1:
      return d + 0.1 * right + 0.2 * down;
    case 2:
      return d - 0.1 * right + 0.2 * down;
    case 3:
      return d - 0.1 * right - 0.2 * down;
    case 4:
      return d + 0.1 * right - 0.2 * down;
    case 5:
      return d + 0.2 * forward;
    case 6:
      return d + 0.3 * down;
    case 7:
      return 0.85 * (d + 0.3 * down);
    case 9:
      return d - 0.6 * forward;
    default:
      return d;
  }
}

// Runs a command of a renderer type and returns what it answers.
inline std::string run_command(renderer_type* type, const char* name, std::string args) {
  captured connection;
  scoped_context context;
  context.reply = &connection;
  REQUIRE(command_do_action(&type->bindings.command, name, args.empty() ? nullptr : args.data(), &context) ==
          1);
  return connection.take();
}

// Draws one pixel, which shows nothing yet.
using plain_kernel =
    std::function<void(const plain_scene&, const plain_ray&, int column, int row, rpix*, rvox*)>;

// Renders the view and compares every pixel with those of the plain kernel. Returns how many show something.
inline int compare_with_plain(view* where, const plain_kernel& trace) {
  renderer* const instance = where->current_renderer;
  int shown = 0;
  const int workers_before = global_config.threads;
  // Tests write voxels as they like.
  for (extrafield* field = renderer_get_defaultfield(instance)->fields; field; field = field->next) {
    extrafield_changed(field);
  }
  for (const int workers : {1, 0, 8}) {
    CAPTURE(workers);
    global_config.threads = workers;
    instance->type->renderframe(where, instance, RENDER_NORMAL);
    for (int side = where->stereo_mode ? 1 : 0; side >= (where->stereo_mode ? -1 : 0); side -= 2) {
      const eye_buffers& names = side < 0 ? left_eye : right_eye;
      const picture<rpix> pixels(instance->fields, names.pixels);
      const picture<rvox> hits(instance->fields, names.hits);
      const plain_scene scene(where, side);
      int wrong = 0;
      for (int y = 0; y < where->height; ++y) {
        for (int x = 0; x < where->width; ++x) {
          rpix pixel = rpix_nopix;
          rvox hit = rvox_novox;
          plain_ray ray;
          if (make_plain_ray(scene, x, y, &ray)) trace(scene, ray, x, y, &pixel, &hit);
          shown += pixel.a != 0;
          if ((pixel == pixels(x, y) && hit == hits(x, y)) || wrong++ > 2) continue;
          const auto text = [](const rpix& p, const rvox& v) {
            std::string result;
            for (const int value : {int{p.r}, int{p.g}, int{p.b}, int{p.a}, p.depth, v.x, v.y, v.z}) {
              result += std::to_string(value) + " ";
            }
            return result;
          };
          CAPTURE(x);
          CAPTURE(y);
          CAPTURE(side);
          CHECK(text(pixels(x, y), hits(x, y)) == text(pixel, hit));
        }
      }
      CHECK(wrong == 0);
    }
  }
  global_config.threads = workers_before;
  return shown;
}
