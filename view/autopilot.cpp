#include "view/autopilot.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "core/paths.h"
#include "language/var_fields.h"
#include "objects/mesh.h"
#include "view/view.h"

namespace {

struct {
  double rolldown[3] = {0, 1, 0};
  double rollspeed = 1;
  double slidespeed = 1;
} settings;

struct {
  double across = 0, down = 0;
} steering;  // smoothed over the steps

// Turns a towards b, and b away from a.
void turn(vector3* a, vector3* b, double degrees) {
  const double angle = degrees * 0.017453292519943295, c = std::cos(angle), s = std::sin(angle);
  const vector3 before = *a;
  *a = c * before + s * *b;
  *b = c * *b - s * before;
}

// What the picture tells about the space ahead.
struct outlook {
  int far_x, far_y;
  int64_t depth = -1;                     // of the farthest point
  int64_t wall_above = 0, wall_left = 0;  // how much nearer than on the other side
  int64_t walls = 0;                      // how near on average

  outlook(const picture<const rpix>& pixels, int width, int height) : far_x(width / 2), far_y(height / 2) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        const int32_t here = pixels(x, y).depth;
        if (here == no_depth || here <= depth) continue;
        depth = here;
        far_x = x;
        far_y = y;
      }
    }
    const auto compare = [&](const rpix& a, const rpix& b, int64_t* difference) {
      *difference += nearness(a) - nearness(b);
      walls += nearness(a) + nearness(b);
    };
    for (int x = 0; x < width; ++x) compare(pixels(x, 0), pixels(x, height - 1), &wall_above);
    for (int y = 0; y < height; ++y) compare(pixels(0, y), pixels(width - 1, y), &wall_left);
    wall_above /= width;
    wall_left /= height;
    walls /= width + height;
  }

  static int64_t nearness(const rpix& pixel) {
    return pixel.depth < 0 || pixel.depth == no_depth ? 0 : 2560000 / (int64_t{pixel.depth} + 1);
  }
  // Near walls slow the flight down.
  double speed() const { return walls <= 4000 ? 1 : std::max(4000.0 / static_cast<double>(walls), 0.01); }
};

// In percent of full speed; small differences don't count.
double slide(int64_t difference) {
  const int64_t percent = std::clamp<int64_t>((std::abs(difference) - 20) / 4, 0, 100);
  return static_cast<double>(difference < 0 ? -percent : percent);
}

// How far a point lies from the middle of its row or column, -1 to 1; within a pixel it is there.
double deviation(int position, int size) {
  const int middle = size / 2;
  if (position < middle - 1) return (position - 0.5 * size) / middle;
  if (position > middle + 1) return static_cast<double>(position - middle) / middle;
  return 0;
}

void roll(view* where, double speed) {
  const vector3 wanted = vector_of(settings.rolldown);
  vector3 down = wanted - dot(wanted, where->vdir) * where->vdir;
  const double size = length(down);
  down = size > 0 ? 1 / size * down : vector3{1, 0, 0};
  double tilt = dot(down, where->vright);
  // Upside down there is no tilt, but no rest either.
  if (std::abs(tilt) < 0.1 && dot(down, where->vdown) < -0.8) tilt += tilt > 0 ? 0.1 : -0.1;
  turn(&where->vright, &where->vdown, -tilt * settings.rollspeed * where->step_angular * 16 * speed);
}

// A line along the way, with a label at each metre or so.
void record_path(view* where, double step) {
  MirelMesh* path = mesh_get_byidtype("AutoPilot", "System");
  if (!path) {
    path = new MirelMesh;
    zt_strncpy(path->id, "AutoPilot", sizeof path->id);
    zt_strncpy(path->type, "System", sizeof path->type);
    path->color = {0xc000, 0xc000, 0xffff, 0x8000};
  }
  const auto add = [&](int centimetres) {
    path->addVertexLine(where->vpos);
    if (centimetres < 0) return;
    path->addLabel(static_cast<int>(path->vertices.size()) - 1, std::to_string(centimetres) + "cm");
  };
  double& length = where->autopilot_pathlength;
  if (path->vertices.empty()) {
    length = 0;
    add(0);
  }
  const double before = length, now = length + step;
  const auto passes = [&](double per_unit) {
    return std::trunc(per_unit * before) != std::trunc(per_unit * now);
  };
  if (passes(0.2)) add(passes(0.01) ? static_cast<int>(now) / 10 : -1);
  mesh_add(path);
}

}  // namespace

int autopilot_init() {
  var_scope* const internal = var_find_scope_inscope(rootscope, "$root.module.internal", nullptr);
  if (!internal) {
    fputs("autopilot_init: Can't find root.global.modules.internal.", stderr);
    return 1;
  }
  const var_field fields[] = {{"autopilot.rolldown", settings.rolldown},
                              {"autopilot.rollspeed", settings.rollspeed},
                              {"autopilot.slidespeed", settings.slidespeed}};
  publish_fields(internal, fields);
  return 0;
}

int autopilot(view* where, uint32_t flags) {
  const picture<const rpix> pixels(where->fields, right_eye.pixels);
  if (where->width < 1 || where->height < 1 || pixels.width < where->width || pixels.height < where->height) {
    return -1;
  }
  const outlook ahead(pixels, where->width, where->height);
  const double turning = 8 * where->step_angular;
  if (ahead.depth == -1 ||
      (ahead.depth > 0 && static_cast<double>(ahead.depth) < 2048 * where->step_linear)) {
    if (!(flags & AUTOPILOT_TURN_AWAY)) return 0;
    steering.across = 0.75 * steering.across + 1;
    turn(&where->vdir, &where->vright, turning * steering.across);
    return 0;
  }
  const vector3 start = where->vpos;
  const double speed = ahead.speed();
  if (flags & AUTOPILOT_STEER) {
    steering.across = (3 * steering.across + deviation(ahead.far_x, where->width)) / 4;
    turn(&where->vdir, &where->vright, turning * speed * steering.across);
    steering.down = (3 * steering.down - deviation(ahead.far_y, where->height)) / 4;
    turn(&where->vdir, &where->vdown, -turning * speed * steering.down);
  }
  if (flags & AUTOPILOT_SLIDE) {
    const double step = settings.slidespeed * where->step_linear * 0.01 * speed;
    where->vpos = where->vpos + slide(ahead.wall_left) * step * where->vright +
                  slide(ahead.wall_above) * step * where->vdown;
  }
  if (flags & AUTOPILOT_FORWARD) where->vpos = where->vpos + where->step_linear * speed * where->vdir;
  if (flags & AUTOPILOT_ROLL) roll(where, speed);
  const double step = length(where->vpos - start);
  if (flags & AUTOPILOT_RECORD) record_path(where, step);
  where->autopilot_pathlength += step;
  return 0;
}
