// The kinds of objects in the scene, and the commands that all of them have: a table row of functions each.
//
// DEL, MOVE, TURN and SCALE are written once. An affine map does all changes of place and form, about the
// object's centre unless another one is given.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <string>

#include "commands/command_call.h"
#include "commands/object_references.h"
#include "core/global_state.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "modules/command_common/new_names.h"
#include "view/registration.h"
#include "view/settings.h"
#include "view/transforms.h"
#include "view/view.h"
#include "volume/placement.h"

template <class Object>
struct scene_kind {
  const char* name;
  Object* (*find)(const char* name);  // "." is the current one, where there is one
  Object* (*number)(int n);
  const char* (*name_of)(const Object&);
  void (*end)(Object*);
  void (*transform)(Object*, const affine_map& map);
  vector3 (*centre)(const Object&);
  const char* (*frame)(const Object&);  // of reference
  // For those that can be drawn in several ways.
  const bitname* parts = nullptr;  // which there are
  int32_t& (*shown)(Object&) = nullptr;
  void (*paint)(Object&, const ggi_color& color) = nullptr;
  bool (*can_be_drawn)(const Object&) = nullptr;
  // For those that are drawn and marked as a grid: how many samples they have each way.
  std::span<int32_t> (*grid)(Object&) = nullptr;
  // For those with control points. 1 when there is no such one.
  int (*move_point)(Object*, int point, const vector3& way) = nullptr;
};

template <const auto& Kind>
auto* read_object(command_call& call) {
  const std::string name = call.word(64, Kind.name);
  auto* const object = call.answered() ? nullptr : Kind.find(name.c_str());
  if (!call.answered() && !object) call.invalid(Kind.name);
  return object;
}

template <const auto& Kind>
int list_objects(const command_call& call) {
  tcp_connection* const reply = call.context()->reply;
  for (int n = 0; const auto* const each = Kind.number(n); ++n)
    tcp_printf(reply, "300-%s\n", Kind.name_of(*each));
  tcp_printf(reply, "300 End of List.\n");
  return 0;
}

inline int scene_changed(command_call& call) {
  ++global_state.scene_changes;
  return call.ok();
}

template <const auto& Kind, auto Change>
int change_object(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name)");
  auto* const object = read_object<Kind>(call);
  if (call.answered()) return 0;
  Change(object);
  return scene_changed(call);
}

template <const auto& Kind>
constexpr cmd_handler delete_object = change_object<Kind, Kind.end>;

template <const auto& Kind>
int show_object(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name parts [color])");
  auto* const object = read_object<Kind>(call);
  if (call.answered()) return 0;
  int32_t shown = Kind.shown(*object);
  call.read("parts", parse_getnamedbits, &shown, Kind.parts);
  const bool painted = !call.answered() && call.rest();
  ggi_color color;
  if (painted) call.read("color", parse_getcolor_a, &color);
  if (call.answered()) return 0;
  if (Kind.can_be_drawn && !Kind.can_be_drawn(*object)) return call.fail("Too many points to be drawn.");
  Kind.shown(*object) = shown;
  if (painted) Kind.paint(*object, color);
  return scene_changed(call);
}

template <const auto& Kind>
int refine_object(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name samples...)");
  auto* const object = read_object<Kind>(call);
  if (call.answered()) return 0;
  const std::span<int32_t> grid = Kind.grid(*object);
  int counts[3] = {};
  for (size_t i = 0; i < grid.size(); ++i) {
    const std::optional<int> before = i > 0 ? std::optional(counts[i - 1]) : std::nullopt;
    counts[i] = call.int_in(2, 1000, "samples=2..1000", before);
  }
  if (call.answered()) return 0;
  std::copy_n(counts, grid.size(), grid.begin());
  return scene_changed(call);
}

// "-v": as the current view sees it. "-p": one control point only, else -1.
inline const view* relative_view(command_call& call, int* point = nullptr) {
  bool relative = false;
  while (const char option = call.option(point ? "vp" : "v", command_call::end_options)) {
    if (option == 'v') relative = true;
    if (option == 'p') *point = call.int_in(0, INT32_MAX, "-p point");
    call.number_from(1);
  }
  return relative ? call.current_view() : nullptr;
}

inline vector3 read_vector(command_call& call, const char* what) {
  double v[3] = {};
  call.read(what, parse_getvector, v);
  for (const double value : v) {
    if (!call.answered() && !(std::abs(value) <= largest_real)) call.invalid(what);  // nothing brings it back
  }
  return {v[0], v[1], v[2]};
}

template <const auto& Kind>
int move_object(cmdentry* row, cmd_context* context, char* args) {
  constexpr bool has_points = Kind.move_point != nullptr;
  command_call call(row, context, args, has_points ? "([-v] [-p point] name vector)" : "([-v] name vector)");
  int point = -1;
  const view* const where = relative_view(call, has_points ? &point : nullptr);
  auto* const object = read_object<Kind>(call);
  vector3 way = read_vector(call, "vector");
  if (call.answered()) return 0;
  if (where) {
    const vector3 in_view = way;
    view_make_movevec_reltoview(where, &in_view, &way);
    // The object may lie in another frame than the view.
    if (const auto* const map = MRRegistrationFindByTargets(view_get_FoR(where), Kind.frame(*object))) {
      way = matrix_times(map->matrix, way);
    }
  }
  if constexpr (has_points) {
    if (point >= 0) {
      return Kind.move_point(object, point, way) == 0 ? scene_changed(call) : call.fail("No such point.");
    }
  }
  Kind.transform(object, moved_by(way));
  return scene_changed(call);
}

// Reads ([-v] name numbers [centre]) and maps the object by the matrix that make(view, numbers, matrix)
// makes.
template <const auto& Kind, class Make>
int transform_object(command_call& call, const char* numbers, Make&& make) {
  const view* const where = relative_view(call);
  auto* const object = read_object<Kind>(call);
  const vector3 values = read_vector(call, numbers);
  if (!object || call.answered()) return 0;
  double matrix[9] = {};
  make(where, values, matrix);
  const bool vanishes = std::all_of(matrix, matrix + 9, [](double factor) { return factor == 0; });
  if (vanishes) return call.invalid(numbers);  // nothing brings it back
  const vector3 centre = call.rest() ? read_vector(call, "centre") : Kind.centre(*object);
  if (call.answered()) return 0;
  Kind.transform(object, about(centre, matrix));
  return scene_changed(call);
}

template <const auto& Kind>
int turn_object(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-v] name a b c [centre])");
  return transform_object<Kind>(call, "a b c", [](const view* where, vector3 angles, double* matrix) {
    angles = 0.017453292519943295 * angles;
    if (where) {
      view_make_turnmatrix_reltoview(where, angles.x, angles.y, angles.z, matrix);
    } else {
      matrix_make_turnmatrix(angles.x, angles.y, angles.z, matrix);
    }
  });
}

template <const auto& Kind>
int scale_object(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-v] name factors [centre])");
  return transform_object<Kind>(call, "factors",
                                [](const view* where, const vector3& factors, double* matrix) {
                                  if (where) {
                                    view_make_scalematrix_reltoview(where, &factors, matrix);
                                  } else {
                                    matrix[0] = factors.x;
                                    matrix[4] = factors.y;
                                    matrix[8] = factors.z;
                                  }
                                });
}
