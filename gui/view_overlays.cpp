#include "gui/view_overlays.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "core/global_state.h"
#include "core/registry.h"
#include "gui/font.h"
#include "gui/window.h"
#include "images/base_colors.h"
#include "language/command_line.h"
#include "view/projection.h"

namespace {

constexpr int in_front_of_all = -2559744;

struct text_style {
  ggi_color text, outline;
};
constexpr text_style recording = {{0xffff, 0, 0, 0x8000}, {0xffff, 0xffff, 0xffff, 0x4000}},
                     blinking = {{0xffff, 0, 0, 0x8000}, {0xffff, 0, 0, 0x8000}},
                     dataline = {{0x8888, 0x8888, 0x8888, 0xf000}, {0, 0, 0, 0xc000}},
                     mode = {{0x8888, 0xffff, 0x8888, 0xf000}, {0, 0, 0, 0xc000}},
                     painting = {{0xffff, 0x3333, 0x3333, 0xf000}, {0, 0, 0, 0xc000}};

// Where a text begins: half characters and half lines from a pixel.
struct text_place {
  int x, y, half_columns, half_lines;
};

void write(view* where, const text_place& at, const std::string& text, const text_style& style) {
  for_each_eye(where, [&](const canvas& over, int) {
    render_text_color_o(over, where->font, at.x, at.y, at.half_columns, at.half_lines, in_front_of_all,
                        text.c_str(), &style.text, &style.outline, &style.text, &style.outline);
  });
}

// So that it ends at the right border.
void write_at_the_right(view* where, int half_lines, const std::string& text) {
  write(where, {where->width - 5, 5, -2 * static_cast<int>(text.size()), half_lines}, text, mode);
}

ggi_pixel frame_color(const view& where) {
  const bool current = &where == curview;
  if (where.drawwhenflags == DRAW_NEVER) return GP_blue;
  if (current) return GP_green;
  return where.drawwhenflags == DRAW_CURRENT ? GP_blue : GP_grey;
}

void draw_position_in_file(view* where) {
  if (!where->position_file) return;
  write_at_the_right(where, 2, where->playdir < 0 ? "<" : where->playdir > 0 ? ">" : "||");
  char record[16];
  snprintf(record, sizeof record, "%05d", where->playpos);
  write_at_the_right(where, 4, record);
}

// ---- The cube ----

struct pixel_place {
  int x, y;
};
// A point on a face: its corners with these shares.
struct face_point {
  int shares[4];
};
constexpr face_point c0 = {{1, 0, 0, 0}}, c1 = {{0, 1, 0, 0}}, c2 = {{0, 0, 1, 0}}, c3 = {{0, 0, 0, 1}};
constexpr face_point m01 = {{1, 1, 0, 0}}, m12 = {{0, 1, 1, 0}}, m23 = {{0, 0, 1, 1}}, m13 = {{0, 1, 0, 1}};
constexpr face_point q21 = {{0, 1, 3, 0}}, q30 = {{1, 0, 0, 3}}, q02 = {{3, 0, 1, 0}}, q13 = {{0, 3, 0, 1}};
constexpr face_point e31 = {{0, 3, 0, 5}}, e20 = {{3, 0, 5, 0}};

pixel_place place_on_face(const face_point& point, const pixel_place (&corners)[4]) {
  int x = 0, y = 0, all = 0;
  for (int i = 0; i < 4; ++i) {
    x += point.shares[i] * corners[i].x;
    y += point.shares[i] * corners[i].y;
    all += point.shares[i];
  }
  return {x / all, y / all};
}

struct face_stroke {
  face_point from, to;
};
struct cube_face {
  int corners[4];  // bit 2: far along x, bit 1: y, bit 0: z
  vector3 outwards;
  ggi_color color;
  face_stroke mark[4];
};
constexpr int strokes_of_mark[] = {2, 3, 4, 2, 3, 2};
constexpr face_stroke outline[] = {{c0, c1}, {c1, c2}, {c2, c3}, {c3, c0}};
constexpr cube_face cube[] = {
    {{6, 4, 5, 7}, {1, 0, 0}, {0, 0xffff, 0, 0xc000}, {{m23, m12}, {m01, m23}}},
    {{4, 0, 1, 5}, {0, -1, 0}, {0xffff, 0xffff, 0, 0xc000}, {{c0, c2}, {c1, c3}, {m13, m23}}},
    {{1, 5, 7, 3}, {0, 0, 1}, {0xffff, 0, 0, 0xc000}, {{m01, q21}, {q21, m23}, {m23, q30}, {q30, m01}}},
    {{2, 0, 1, 3}, {-1, 0, 0}, {0x2000, 0xffff, 0x2000, 0xc000}, {{m23, m12}, {m01, m23}}},
    {{6, 2, 3, 7}, {0, 1, 0}, {0xffff, 0xffff, 0x2000, 0xc000}, {{c0, m13}, {c1, m13}, {m13, m23}}},
    {{0, 4, 6, 2}, {0, 0, -1}, {0xffff, 0x2000, 0x2000, 0xc000}, {{q02, e31}, {q13, e20}}},
};

void draw_face(const canvas& over, const view& where, int number) {
  constexpr double size = 15;
  constexpr int from_left = 20, from_bottom = 25;
  const cube_face& face = cube[number];
  pixel_place corners[4];
  for (int i = 0; i < 4; ++i) {
    const auto half = [&](int bit) { return face.corners[i] >> bit & 1 ? 0.5 : -0.5; };
    const vector3 corner = {half(2), half(1), half(0)};
    const auto along = [&](const vector3& axis) {  // scripts may make it very long
      return static_cast<int>(std::clamp(size * dot(axis, corner), -1e6, 1e6));
    };
    corners[i] = {along(where.vright), along(where.vdown)};
  }
  const auto draw = [&](const face_stroke& stroke) {
    const auto point = [&](const face_point& on_face) {
      const pixel_place at = place_on_face(on_face, corners);
      return screen_point{from_left + at.x, where.height - from_bottom + at.y, -1};
    };
    render_3dline(over, point(stroke.from), point(stroke.to), {.front = face.color, .hidden = {}});
  };
  std::ranges::for_each(outline, draw);
  std::for_each_n(face.mark, strokes_of_mark[number], draw);
}

}  // namespace

void view_draw_infodata_basics(view* where) {
  if (where->window && where->window->visual) ggiSetGCForeground(where->window->visual, frame_color(*where));
}

void view_draw_record(view* where) {
  if (!where->save_handle) return;
  constexpr int blinks = 8;  // frames
  if (global_state.framenum & blinks) write(where, {where->width - 5, 5, -9, 0}, "o", blinking);
  write(where, {where->width - 5, 5, -6, 0}, "REC", recording);
}

void view_draw_configured(view* where) {
  const auto is_set = [](const char* line) { return line != nullptr; };
  if (std::ranges::none_of(where->datalines, is_set)) return;
  // Expressions see this view as the current one.
  view_set_current_byname(where->name);
  constexpr int count = std::size(decltype(view::datalines){});
  std::string lines[count];
  for (int i = 0; i < count; ++i) {
    if (!where->datalines[i]) continue;
    char text[1024];
    const int length = snprintf(text, sizeof text, "%s", where->datalines[i]);
    scoped_context context;
    parse_subst_all(text, sizeof text, std::min<int>(length, sizeof text - 1), &context);
    lines[i] = text;
  }
  view_set_current(curview);
  for (int i = 0; i < count; ++i) write(where, {2, 2, 0, 2 * i}, lines[i], dataline);
}

void view_draw_infodata_mousemodes(view* where, int x, int y) {
  int half_lines = 0;
  for (const resource* node = where->bindings.mouse.first; node; node = node->next) {
    if (!(node->flags & RESOURCE_VISGUI)) continue;
    write(where, {x, y, 0, half_lines}, "MM:", mode);
    write(where, {x, y, 7, half_lines}, node->name, mode);
    half_lines += 2;
  }
}

void view_draw_infodata(view* where) {
  if (where->viewflags & VIEW_REALLYNOHUD) return;
  view_draw_infodata_basics(where);
  if (where->viewflags & VIEW_NOHUD) return;
  view_draw_record(where);
  view_draw_configured(where);
  enum { FAST_STEPS = 1, LOCKED_STEPS = 2 };
  if (where->step_flags & FAST_STEPS) write(where, {5, 5, 0, 2}, "F", mode);
  if (where->step_flags & LOCKED_STEPS) write(where, {5, 5, 2, 2}, "L", mode);
  if (where->viewflags & VIEW_PAINT) write(where, {5, 5, 0, 2}, "Painting", painting);
  view_draw_infodata_mousemodes(where, 5, 23);
  draw_position_in_file(where);
}

void view_draw_box(view* where) {
  if (where->viewflags & VIEW_REALLYNOHUD) return;
  constexpr double edge_on = -0.01;
  for_each_eye(where, [&](const canvas& over, int) {
    for (int i = 0; i < 6; ++i) {
      if (dot(where->vdir, cube[i].outwards) <= edge_on) draw_face(over, *where, i);
    }
  });
}
