// Commands for what stands in the scene beside the voxels: meshes, patches, NURBS objects, triangle strips,
// cut planes, and maps between frames of reference. The volumes' own places are changed here, too.
#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "commands/voxel_call.h"
#include "files/scene_files.h"
#include "gui/view_overlays.h"
#include "language/module.h"
#include "language/results.h"
#include "language/vars.h"
#include "modules/command/scene/kinds.h"
#include "objects/iso_surface.h"
#include "objects/mesh.h"
#include "objects/nurb.h"
#include "objects/nurb_marking.h"
#include "objects/spline.h"
#include "view/lamina.h"
#include "view/volumes_in_view.h"

ZT_MODULE(command, scene);

namespace {

bool is_current(const char* name) { return strcmp(name, ".") == 0; }

// ---- What is drawn of them ----

constexpr bitname patch_parts[] = {
    {"Border", SPLINE_BORDER},   {"Grid", SPLINE_GRID},       {"Front", SPLINE_FRONT_LINES},
    {"Back", SPLINE_BACK_LINES}, {"Label", SPLINE_LABEL},     {"Cut", SPLINE_CUT},
    {"Handles", SPLINE_HANDLES}, {"Fill", SPLINE_FILL},       {"BackFill", SPLINE_BACK_FILL},
    {"Shade", SPLINE_SHADE},     {"Normals", SPLINE_NORMALS}, {nullptr, 0},
};
constexpr bitname nurb_parts[] = {
    {"Edges", NURB_EDGE_LINES},
    {"Faces", NURB_FACE_LINES},
    {"Inner", NURB_INNER_LINES},
    {"Front", NURB_FRONT_LINES},
    {"Back", NURB_BACK_LINES},
    {"Label", NURB_LABEL},
    {"Handles", NURB_HANDLES},
    {"Fill", NURB_FRONT_SHEETS | NURB_OUTER_SHEETS},
    {"BackFill", NURB_BACK_SHEETS},
    {"InnerFill", NURB_INNER_SHEETS},
    {"Shade", NURB_SHADE},
    {"Arrows", NURB_ARROWS},
    {nullptr, 0},
};
constexpr bitname strip_parts[] = {
    {"Front", STRIP_FRONT_EDGES}, {"Back", STRIP_BACK_EDGES},
    {"Label", STRIP_LABEL},       {"Fill", STRIP_FILL},
    {"BackFill", STRIP_OUTLINE},  {"Shade", STRIP_SHADE},
    {"NoFront", STRIP_NO_FRONT},  {"NoBack", STRIP_NO_BACK},
    {"Gouraud", STRIP_GOURAUD},   {nullptr, 0},
};

// ---- Kinds ----

constexpr scene_kind<MirelMesh> meshes = {
    .name = "mesh",
    .find = [](const char* name) { return is_current(name) ? currmesh : mesh_get_byid(name); },
    .number = [](int n) { return mesh_get_bynumber(n); },
    .name_of = [](const MirelMesh& mesh) -> const char* { return mesh.id; },
    .end = [](MirelMesh* mesh) { mesh_del(mesh); },
    .transform = [](MirelMesh* mesh, const affine_map& map) { mesh->transform(map); },
    .centre = [](const MirelMesh& mesh) { return mesh.getcenter(); },
    .frame = [](const MirelMesh& mesh) -> const char* { return mesh.FoR; },
    .parts = mesh_visflags_bitnames,
    .shown = [](MirelMesh& mesh) -> int32_t& { return mesh.visflags; },
    .paint = [](MirelMesh& mesh, const ggi_color& color) { mesh.set_color(color); },
};

constexpr scene_kind<spline> patches = {
    .name = "patch",
    .find = [](const char* name) { return spline_get_byname(name); },
    .number = [](int n) { return spline_get_bynumber(n); },
    .name_of = [](const spline& patch) -> const char* { return patch.name; },
    .end = [](spline* patch) { spline_del(patch), delete patch; },
    .transform = [](spline* patch, const affine_map& map) { spline_transform(patch, map); },
    .centre = [](const spline& patch) { return spline_estimate_center(patch); },
    .frame = [](const spline&) { return ""; },
    .parts = patch_parts,
    .shown = [](spline& patch) -> int32_t& { return patch.visflags; },
    .paint = [](spline& patch, const ggi_color& color) { patch.color = color; },
    .grid = [](spline& patch) { return std::span(&patch.grid, 1); },
    .move_point =
        [](spline* patch, int point, const vector3& way) {
          if (point < 16) spline_move(patch, point / 4, point % 4, way);
          return point < 16 ? 0 : 1;
        },
};

constexpr scene_kind<nurb> nurbs = {
    .name = "object",
    .find = [](const char* name) { return nurb_get_byid(name); },
    .number = [](int n) { return nurb_get_bynumber(n); },
    .name_of = [](const nurb& object) -> const char* { return object.id; },
    .end = [](nurb* object) { nurb_del(object), delete object; },
    .transform = [](nurb* object, const affine_map& map) { nurb_transform(object, map); },
    .centre = [](const nurb& object) { return nurb_estimate_center(object); },
    .frame = [](const nurb&) { return ""; },
    .parts = nurb_parts,
    .shown = [](nurb& object) -> int32_t& { return object.visflags; },
    .paint = [](nurb& object, const ggi_color& color) { object.color = color; },
    .can_be_drawn = nurb_can_be_drawn,
    .grid = [](nurb& object) { return std::span(object.grid, object.dims); },
    .move_point =
        [](nurb* object, int point, const vector3& way) {
          if (point >= std::ssize(object->cpref)) return 1;
          nurb_move(object, point, way);
          return 0;
        },
};

constexpr scene_kind<tristrip> strips = {
    .name = "strip",
    .find = [](const char* name) { return tristrip_get_byname(name); },
    .number = [](int n) { return tristrip_get_bynumber(n); },
    .name_of = [](const tristrip& strip) -> const char* { return strip.name; },
    .end = [](tristrip* strip) { tristrip_del(strip), delete strip; },
    .transform = [](tristrip* strip, const affine_map& map) { tristrip_transform(strip, map); },
    .centre = [](const tristrip& strip) { return tristrip_estimate_center(&strip); },
    .frame = [](const tristrip& strip) -> const char* { return strip.FoR; },
    .parts = strip_parts,
    .shown = [](tristrip& strip) -> int32_t& { return strip.flags; },
    .paint = [](tristrip& strip, const ggi_color& color) { strip.front = strip.back = color; },
};

constexpr scene_kind<lamina> planes = {
    .name = "plane",
    .find = [](const char* name) { return lamina_get_byname(name); },
    .number = [](int n) { return lamina_get_bynumber(n); },
    .name_of = [](const lamina& plane) -> const char* { return plane.name; },
    .end = [](lamina* plane) { lamina_del(plane), lamina_destroy(plane), view_mark_all_for_rerender(); },
    .transform =
        [](lamina* plane, const affine_map& map) {
          lamina_transform(plane, map);
          view_mark_all_for_rerender();
        },
    .centre = [](const lamina& plane) { return plane.distance * plane.normal; },
    .frame = [](const lamina& plane) -> const char* { return plane.FrameOfReference; },
};

void turn_round(lamina* plane) {
  lamina_flip(plane);
  view_mark_all_for_rerender();
}

// Registrations lie in the list with the way back in front of the way there.
MRRegistration* way_there(MRRegistration* half) {
  MRRegistration* const next = half ? half->next : nullptr;
  const bool returns = next && strcmp(half->from, next->to) == 0 && strcmp(half->to, next->from) == 0;
  return returns ? next : half;
}

constexpr scene_kind<MRRegistration> registrations = {
    .name = "registration",
    .find = [](const char* name) { return way_there(MRRegistrationFindByName(name)); },
    .number =
        [](int n) {
          MRRegistration* found = way_there(MRRegistrationGetByNumber(0));
          while (found && n-- > 0) found = way_there(found->next);
          return found;
        },
    .name_of = [](const MRRegistration& map) -> const char* { return map.name; },
    .end =
        [](MRRegistration* map) {
          MRRegistrationInvalidate(map);
          MRRegistration* const way_back = MRRegistrationFindByTargets(map->to, map->from);
          MRRegistrationDel(map);
          if (way_back) MRRegistrationDel(way_back);
        },
    .transform = [](MRRegistration* map, const affine_map& way) { MRRegistrationTransform(map, way); },
    .centre = [](const MRRegistration& map) { return vector_of(map.translation); },
    .frame = [](const MRRegistration& map) -> const char* { return map.to; },
};

voxelfield* find_volume(const char* name) {
  return is_current(name) ? curvoxelfield : get_voxelfield_by_name(name);
}

constexpr scene_kind<voxelfield> volumes = {
    .name = "volume",
    .find = find_volume,
    .number = nullptr,
    .name_of = nullptr,
    .end = nullptr,
    .transform = [](voxelfield* volume, const affine_map& map) { volume_transform(volume, map); },
    .centre =
        [](const voxelfield& volume) {
          const ef_vector& size = volume.size;
          const vector3 middle = voxel_to_world(volume)({0.5 * size[0], 0.5 * size[1], 0.5 * size[2]});
          if (!volume_lies_as_in_patient(volume)) return middle;
          return middle + way_to_place(volume, "").value_or(vector3{});  // its middle in the patient
        },
    .frame = [](const voxelfield& volume) -> const char* { return volume.FrameOfReference; },
};

// ---- What makes them ----

// Points are given as the current view shows the world.
void take_frame_of_view(char (&frame)[65]) {
  if (const char* const shown = curview ? view_get_FoR(curview) : nullptr) {
    snprintf(frame, sizeof frame, "%s", shown);
  }
}

std::vector<vector3> read_points(command_call& call) {
  std::vector<vector3> points;
  do {
    points.push_back(read_vector(call, "points"));
  } while (!call.answered() && call.rest());
  return points;
}

int mesh_new(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name [points]])", command_call::optional);
  if (!call.answered() && !call.rest()) return list_objects<meshes>(call);
  const std::string wanted = read_new_name(call);
  std::vector<vector3> points;
  if (call.rest()) points = read_points(call);
  if (call.answered()) return 0;
  const std::string id = free_name(wanted, sizeof MirelMesh::id - 1, mesh_get_byid);
  currmesh = new MirelMesh;
  snprintf(currmesh->id, sizeof currmesh->id, "%s", id.c_str());
  currmesh->name = id;
  take_frame_of_view(currmesh->FoR);
  for (const vector3& point : points) currmesh->addVertexLine(point);
  mesh_add(currmesh);
  return added(call, id.c_str());
}

int mesh_go_on(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-n] name points)");
  bool anew = false;
  while (call.option("n")) anew = true;
  MirelMesh* const mesh = read_object<meshes>(call);
  const std::vector<vector3> points = read_points(call);
  if (call.answered()) return 0;
  if (anew) mesh->addLine(-1);
  for (const vector3& point : points) mesh->addVertexLine(point);
  return scene_changed(call);
}

int mesh_delete(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-p point] name)");
  int point = -1;
  while (call.option("p")) {
    point = call.int_in(0, INT32_MAX, "-p point");
    call.number_from(1);
  }
  MirelMesh* const mesh = read_object<meshes>(call);
  if (call.answered()) return 0;
  if (point < 0) {
    mesh_del(mesh);
  } else if (mesh->delvertex(point) != 0) {
    return call.fail("No such point.");
  }
  return scene_changed(call);
}

int mesh_draw(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name)");
  MirelMesh* const mesh = read_object<meshes>(call);
  view* const where = call.current_view();
  if (call.answered()) return 0;
  view_draw_meshes(where, mesh);
  where->changed |= VIEW_REDISPLAY;
  return call.ok();
}

// Does each line end where it begins?
bool is_closed(const MirelMesh& mesh) {
  const vector3 *first = nullptr, *last = nullptr;
  for (size_t i = 0; i <= mesh.lines.size(); ++i) {
    const vector3* const point = i < mesh.lines.size() ? mesh.point_at(i) : nullptr;
    if (!point && last && length(*first - *last) > 1e-3) return false;
    if (!point || !last) first = point;
    last = point;
  }
  return true;
}

int mesh_measure(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name)");
  const MirelMesh* const mesh = read_object<meshes>(call);
  if (call.answered()) return 0;
  vector3 centre = {};
  if (mesh->cog(&centre) < 0) return call.fail("The mesh is empty.");
  if (!is_closed(*mesh)) return call.fail("The line does not end where it begins.");
  const double area = mesh->area();
  if (area < 0) return call.fail("The lines do not lie in a plane.");
  char text[256];
  snprintf(text, sizeof text, "Area %f at %f %f %f", area, centre.x, centre.y, centre.z);
  call.ok(text);
  rc_set_struct(context, 4, VAR_DOUBLE, "area", area, VAR_DOUBLE, "x", centre.x, VAR_DOUBLE, "y", centre.y,
                VAR_DOUBLE, "z", centre.z);
  return 0;
}

int mesh_label_point(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-udlrc] [-m marker] name point [text])");
  int placement = 0, marker = 0;
  bool placed = false;
  while (const char option = call.option("udlrcm")) {
    call.number_from(1);
    if (option == 'm') {
      call.read("-m marker", parse_getnamedbits, &marker, mml_marker_bitnames);
    } else {
      placed = true;
      placement |= option == 'u'   ? LABEL_UP
                   : option == 'd' ? LABEL_DOWN
                   : option == 'l' ? LABEL_LEFT
                   : option == 'r' ? LABEL_RIGHT
                                   : 0;
    }
  }
  call.number_from(1);
  MirelMesh* const mesh = read_object<meshes>(call);
  const int last = mesh ? static_cast<int>(mesh->vertices.size()) - 1 : 0;
  const int point = call.int_in(0, last, "point");
  if (call.answered()) return 0;
  const std::string text = call.next_text(1023).value_or("");
  std::erase_if(mesh->labels, [=](const mesh_label& label) { return label.vertex == point; });
  if (!text.empty() || marker) mesh->addLabel(point, text, placed ? placement : LABEL_RIGHT, marker);
  return scene_changed(call);
}

template <const auto& Kind, auto Save>
int save_object(cmdentry* row, cmd_context* context, char* args) {
  rc_set_int(context, -1500);
  command_call call(row, context, args, "(name file)");
  const auto* const object = read_object<Kind>(call);
  const std::string path = call.file("file", 4095);
  call.need_end();
  if (call.answered()) return 0;
  if (Save(*object, path.c_str()) != 0) return call.fail("File not written.");
  rc_set_int(context, 0);
  return call.ok();
}

int patch_new(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name])", command_call::optional);
  if (!call.answered() && !call.rest()) return list_objects<patches>(call);
  const std::string name = free_name(read_new_name(call), sizeof spline::name - 1, spline_get_byname);
  if (call.answered()) return 0;
  auto* const patch = new spline;
  snprintf(patch->name, sizeof patch->name, "%s", name.c_str());
  spline_add(patch);
  return added(call, name.c_str());
}

void add_nurb(nurb* object, const std::string& name) {
  for (char* const text : {object->id, object->label}) snprintf(text, sizeof object->id, "%s", name.c_str());
  nurb_add(object);
}

int nurb_new(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name count [count [count]]])", command_call::optional);
  if (!call.answered() && !call.rest()) return list_objects<nurbs>(call);
  const std::string name = free_name(read_new_name(call), sizeof nurb::id - 1, nurb_get_byid);
  int counts[3], lengths[3], dimensions = 0;
  do {
    const int count = call.int_in(2, 1000, "count=2..1000");
    counts[dimensions] = count;
    lengths[dimensions++] = count + std::min(count, 4);  // cubic where there are enough points
  } while (!call.answered() && dimensions < 3 && call.rest());
  if (call.answered()) return 0;
  nurb* const object = nurb_alloc(dimensions, lengths, counts);
  if (!object) return call.fail("Too many control points.");
  add_nurb(object, name);
  return added(call, name.c_str());
}

// How far the sheets that are marked reach along their normals.
struct sheet_range {
  double from = -1, to = 1;

  void read(command_call& call) {
    from = call.double_in(-1e6, 1e6, "-w from");
    to = call.double_in(-1e6, 1e6, "-w to");
  }
};

const nurb& shape_of(const nurb& object) { return object; }
nurb shape_of(const spline& patch) { return nurb_of(patch); }

template <const auto& Kind>
int mark_object(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-l depth|-s depth] [-w from to] name [fromset [toset]])");
  call.writes("Class");
  uint32_t lines = 0, sheets = 0;
  sheet_range range;
  while (const char option = call.option("lsw")) {
    call.number_from(1);
    if (option == 'l') {
      lines = (1U << call.uint_in(1, 3, "-l depth=1..3")) - 1;
    } else if (option == 's') {
      sheets = call.uint_in(1, 2, "-s depth=1..2") == 1 ? NURB_OUTER_SHEETS
                                                        : NURB_OUTER_SHEETS | NURB_INNER_SHEETS;
    } else {
      range.read(call);
    }
  }
  call.number_from(1);
  const auto* const object = read_object<Kind>(call);
  const class_change change = call.class_map("No valid input/output classes.");
  if (call.answered()) return 0;
  const nurb& shape = shape_of(*object);
  if (!lines && !sheets && shape.dims == 1) lines = NURB_EDGE_LINES;
  if (!lines && !sheets && shape.dims == 2) sheets = NURB_OUTER_SHEETS;
  const affine_map to_voxel = world_to_voxel(*call.volume());
  return call.remark_found(change, [&](const voxel_block&, const voxel_mask& members, voxel_mask* found) {
    if (lines) nurb_mark_lines(shape, to_voxel, lines, found);
    if (sheets) nurb_mark_surfaces(shape, to_voxel, sheets, range.from, range.to, found);
    if (!lines && !sheets) nurb_mark_volume(shape, to_voxel, found);
    found->keep(members);
    if (operation_aborted()) found->clear();
  });
}

int strip_mark(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([-w from to] name [fromset [toset]])");
  call.writes("Class");
  sheet_range range;
  while (call.option("w")) {
    call.number_from(1);
    range.read(call);
  }
  call.number_from(1);
  const tristrip* const strip = read_object<strips>(call);
  const class_change change = call.class_map("No valid input/output classes.");
  if (call.answered()) return 0;
  affine_map to_voxel = world_to_voxel(*call.volume(), strip->FoR);
  to_voxel.offset = to_voxel.offset - vector3{0.5, 0.5, 0.5};  // surfaces go around the middles of voxels
  return call.remark_found(change, [&](const voxel_block&, const voxel_mask& members, voxel_mask* found) {
    tristrip_mark(*strip, to_voxel, range.from, range.to, found);
    found->keep(members);
    if (operation_aborted()) found->clear();
  });
}

int nurb_copy(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name copy)");
  const nurb* const object = read_object<nurbs>(call);
  const std::string name = free_name(read_new_name(call), sizeof nurb::id - 1, nurb_get_byid);
  if (call.answered()) return 0;
  nurb* const copy = nurb_clone(*object);
  copy->cpref = object->cpref;  // what is joined lies elsewhere without it
  add_nurb(copy, name);
  return added(call, name.c_str());
}

int nurb_knot(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-e|-p] name axis [place])");
  void (*even_knots)(nurb*, int) = nullptr;
  while (const char option = call.option("ep")) {
    even_knots = option == 'e' ? nurb_setknotvec_normal : nurb_setknotvec_periodic;
  }
  nurb* const object = read_object<nurbs>(call);
  const int axis = call.int_in(0, object ? object->dims - 1 : 0, "axis");
  if (even_knots) {
    if (call.answered()) return 0;
    even_knots(object, axis);
    return scene_changed(call);
  }
  const double place = call.double_in(0, 1, "place=0..1");
  if (call.answered()) return 0;
  const nurb before = *object;
  nurb_unjoin_all(object);  // while joined points are where they are seen
  if (nurb_insert_knot(object, axis, place) == 0) return scene_changed(call);
  *object = before;
  return call.fail("No room for a knot there.");
}

int read_point(command_call& call, const nurb* object, const char* what) {
  return call.int_in(0, object ? static_cast<int>(object->cp.size()) - 1 : 0, what);
}

int nurb_join(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name [point other])");
  nurb* const object = read_object<nurbs>(call);
  if (!call.answered() && !call.rest()) {
    nurb_unjoin_all(object);
    return scene_changed(call);
  }
  const int point = read_point(call, object, "point"), other = read_point(call, object, "other");
  if (call.answered()) return 0;
  // Those that were joined to the point come along.
  std::ranges::replace(object->cpref, int{object->cpref[point]}, int{object->cpref[other]});
  return scene_changed(call);
}

int nurb_weigh(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name point weight)");
  nurb* const object = read_object<nurbs>(call);
  const int number = read_point(call, object, "point");
  const double weight = call.double_in(0.001, 1000, "weight=0.001..1000");
  if (call.answered()) return 0;
  control_point& point = object->cp[object->cpref[number]];
  point = {weight * point.place(), weight};
  return scene_changed(call);
}

int nurb_flatten(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name [parts])");
  nurb* const object = read_object<nurbs>(call);
  static constexpr bitname parts[] = {{"Edges", 1}, {"Faces", 2}, {"Inner", 4}, {nullptr, 0}};
  int where = 7;
  if (!call.answered() && call.rest()) call.read("parts", parse_getnamedbits, &where, parts);
  if (call.answered()) return 0;
  const std::vector<int> joined = object->cpref;
  nurb_unjoin_all(object);  // so that all points are where they are seen
  nurb_trapez(object, where);
  object->cpref = joined;
  return scene_changed(call);
}

int patch_flatten(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([-i] name)");
  bool only_inner = false;
  while (call.option("i")) only_inner = true;
  spline* const patch = read_object<patches>(call);
  if (call.answered()) return 0;
  (only_inner ? spline_autoinner : spline_trapez)(patch);
  return scene_changed(call);
}

int strip_new(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name threshold [angle]])", command_call::optional);
  if (!call.answered() && !call.rest()) return list_objects<strips>(call);
  const std::string name = free_name(read_new_name(call), sizeof tristrip::name - 1, tristrip_get_byname);
  const uint32_t threshold = call.uint_in(0, 65535, "threshold=0..65535");
  const double angle = call.double_in(0, 180, "angle=0..180", 0);
  const voxelfield* const volume = call.current_volume();
  call.need_greys(volume);
  if (call.answered()) return 0;
  forget_abort();
  std::unique_ptr<tristrip> strip = tristrip_create_mt(*volume, threshold);
  if (operation_aborted()) return call.stopped();
  if (!strip || strip->strip.empty()) return call.fail("No surface made.");
  if (angle > 0) tristrip_simplify(strip.get(), angle);
  snprintf(strip->name, sizeof strip->name, "%s", name.c_str());
  tristrip_add(strip.release());
  return added(call, name.c_str());
}

int strip_simplify(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name angle [distance])");
  tristrip* const strip = read_object<strips>(call);
  const double angle = call.double_in(0, 180, "angle=0..180");
  const double distance = call.double_in(0, 1e6, "distance", 0.001);
  if (call.answered()) return 0;
  tristrip_dedupe_vertices(strip, distance);
  if (angle > 0) tristrip_simplify(strip, angle);
  return scene_changed(call);
}

int plane_new(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name point point point])", command_call::optional);
  if (!call.answered() && !call.rest()) return list_objects<planes>(call);
  const std::string name = read_new_name(call);
  vector3 points[3];
  for (vector3& point : points) point = read_vector(call, "point");
  lamina shape = {};
  lamina_define_3points(&shape, &points[0], &points[1], &points[2]);
  if (!call.answered() && shape.normal == vector3{}) call.invalid("point");  // all on one line
  if (call.answered()) return 0;
  lamina* plane = lamina_get_byname(name.c_str());
  if (!plane) {
    plane = lamina_create(name.c_str());
    if (!plane) return call.fail("Not enough memory.");
    lamina_add(plane);
  }
  plane->normal = shape.normal;
  plane->distance = shape.distance;
  take_frame_of_view(plane->FrameOfReference);
  view_mark_all_for_rerender();
  return added(call, name.c_str());
}

int registration_new(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([name from to])", command_call::optional);
  if (!call.answered() && !call.rest()) return list_objects<registrations>(call);
  const std::string name =
      free_name(read_new_name(call), sizeof MRRegistration::name - 1, MRRegistrationFindByName);
  const std::string from = call.word(64, "from"), to = call.word(64, "to");
  if (!call.answered() && from == to) call.invalid("to");
  if (call.answered()) return 0;
  constexpr double unchanged[] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, nowhere[] = {0, 0, 0};
  const MRRegistration* const made =
      MRRegistrationAdd(name.c_str(), from.c_str(), to.c_str(), unchanged, nowhere);
  if (!made) return call.fail("Not enough memory.");
  MRRegistrationInvalidate(made);
  return added(call, made->name);  // that of an older one between the same frames
}

// ---- Tables ----

cmdentry mesh_commands[] = {
    cmd_section("# Meshes"),
    {"MESH_ADD", "Make a line through points, or list all meshes ([name [points]])", mesh_new},
    {"MESH_LINE", "Go on with the line of a mesh, or begin another ([-n] name points)", mesh_go_on},
    {"MESH_DEL", "End a mesh, or take a point away ([-p point] name)", mesh_delete},
    {"MESH_MOVE", "Move a mesh ([-v] name vector)", move_object<meshes>},
    {"MESH_TURN", "Turn a mesh ([-v] name a b c [centre])", turn_object<meshes>},
    {"MESH_SCALE", "Stretch a mesh ([-v] name factors [centre])", scale_object<meshes>},
    {"MESH_SHOW", "Choose what is drawn of a mesh (name parts [color])", show_object<meshes>},
    {"MESH_LABEL", "Write a text beside a point of a mesh ([-udlrc] [-m marker] name point [text])",
     mesh_label_point},
    {"MESH_FRONT", "Draw a mesh over all others (name)", change_object<meshes, mesh_to_front>},
    {"MESH_BACK", "Draw a mesh below all others (name)", change_object<meshes, mesh_to_back>},
    {"MESH_MEASURE", "Measure the area inside of a mesh (name)", mesh_measure},
    {"MESH_SAVE", "Save a mesh as text or DXF (name file)", save_object<meshes, mesh_save>},
    {"MESH_DRAW", "Draw a mesh into the current picture (name)", mesh_draw},
    {},
};

cmdentry patch_commands[] = {
    cmd_section("# Bezier patches"),
    {"SPLINE_ADD", "Make a patch, or list all ([name])", patch_new},
    {"SPLINE_DEL", "End a patch (name)", delete_object<patches>},
    {"SPLINE_MOVE", "Move a patch, or bend it ([-v] [-p point] name vector)", move_object<patches>},
    {"SPLINE_TURN", "Turn a patch ([-v] name a b c [centre])", turn_object<patches>},
    {"SPLINE_SCALE", "Stretch a patch ([-v] name factors [centre])", scale_object<patches>},
    {"SPLINE_FLAT", "Flatten a patch between its corners, or its middle ([-i] name)", patch_flatten},
    {"SPLINE_SHOW", "Choose what is drawn of a patch (name parts [color])", show_object<patches>},
    {"SPLINE_GRID", "Choose how finely a patch is drawn and marked (name samples)", refine_object<patches>},
    voxel_command("SPLINE_MARK",
                  "Mark the voxels of a patch ([-l depth|-s depth] [-w from to] name [from [to]])",
                  mark_object<patches>),
    {},
};

cmdentry nurb_commands[] = {
    cmd_section("# NURBS objects"),
    {"NURB_ADD", "Make a curve, surface or solid, or list all ([name count [count [count]]])", nurb_new},
    {"NURB_DEL", "End a NURBS object (name)", delete_object<nurbs>},
    {"NURB_MOVE", "Move a NURBS object, or bend it ([-v] [-p point] name vector)", move_object<nurbs>},
    {"NURB_COPY", "Copy a NURBS object (name copy)", nurb_copy},
    {"NURB_KNOT", "Add control points without a change of form, or space them ([-e|-p] name axis [place])",
     nurb_knot},
    {"NURB_JOIN", "Let control points move together, or part all (name [point other])", nurb_join},
    {"NURB_WEIGHT", "Let a control point attract more or less (name point weight)", nurb_weigh},
    {"NURB_FLAT", "Flatten a NURBS object between its corners (name [parts])", nurb_flatten},
    {"NURB_GRID", "Choose how finely an object is drawn and marked (name samples [samples [samples]])",
     refine_object<nurbs>},
    {"NURB_SHOW", "Choose what is drawn of a NURBS object (name parts [color])", show_object<nurbs>},
    {"NURB_TURN", "Turn a NURBS object ([-v] name a b c [centre])", turn_object<nurbs>},
    {"NURB_SCALE", "Stretch a NURBS object ([-v] name factors [centre])", scale_object<nurbs>},
    voxel_command("NURB_MARK",
                  "Mark the voxels of a NURBS object ([-l depth|-s depth] [-w from to] name [from [to]])",
                  mark_object<nurbs>),
    {},
};

cmdentry strip_commands[] = {
    cmd_section("# Triangle strips"),
    {"STRIP_ADD", "Make the surface of all above a grey value, or list all ([name threshold [angle]])",
     strip_new},
    {"STRIP_DEL", "End a strip (name)", delete_object<strips>},
    {"STRIP_MOVE", "Move a strip ([-v] name vector)", move_object<strips>},
    {"STRIP_TURN", "Turn a strip ([-v] name a b c [centre])", turn_object<strips>},
    {"STRIP_SCALE", "Stretch a strip ([-v] name factors [centre])", scale_object<strips>},
    {"STRIP_SHOW", "Choose what is drawn of a strip (name parts [color])", show_object<strips>},
    {"STRIP_SIMPLIFY", "Leave out corners of a strip where it hardly turns (name angle [distance])",
     strip_simplify},
    voxel_command("STRIP_MARK", "Mark the voxels along a strip ([-w from to] name [from [to]])", strip_mark),
    {"STRIP_SAVE", "Save a strip as text, STL or DXF (name file)", save_object<strips, tristrip_save>},
    {},
};

cmdentry place_commands[] = {
    cmd_section("# Cut planes"),
    {"LAMINA_ADD", "Define a cut plane by three points, or list all ([name point point point])", plane_new},
    {"LAMINA_FLIP", "Cut away the other side of a plane (name)", change_object<planes, turn_round>},
    {"LAMINA_DEL", "End a cut plane (name)", delete_object<planes>},
    {"LAMINA_MOVE", "Move a cut plane ([-v] name vector)", move_object<planes>},
    {"LAMINA_TURN", "Turn a cut plane ([-v] name a b c [centre])", turn_object<planes>},

    cmd_section("# Places of volumes"),
    {"VOL_MOVE", "Move a volume ([-v] name vector)", move_object<volumes>},
    {"VOL_TURN", "Turn a volume ([-v] name a b c [centre])", turn_object<volumes>},
    {"REG_ADD", "Join two frames of reference, or list what joins them ([name from to])", registration_new},
    {"REG_DEL", "End a registration (name)", delete_object<registrations>},
    {"REG_MOVE", "Move one frame against the other ([-v] name vector)", move_object<registrations>},
    {"REG_TURN", "Turn one frame against the other ([-v] name a b c [centre])", turn_object<registrations>},
    {},
};

struct {
  const char* name;
  cmdentry* rows;
} const tables[] = {{"mesh", mesh_commands},
                    {"splines", patch_commands},
                    {"nurb", nurb_commands},
                    {"faceband", strip_commands},
                    {"lamina", place_commands}};

}  // namespace

int mod_command_scene_exit(void*) {
  for (const auto& table : tables) command_unregister(&global_state.command, table.name);
  return 0;
}

int mod_command_scene_init(void* handle) {
  for (const auto& table : tables) {
    if (module_add_commands(table.name, table.rows) == 0) continue;
    mod_command_scene_exit(handle);
    return 1;
  }
  return 0;
}
