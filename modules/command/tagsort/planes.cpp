// Marks connected voxels by where they lie in the world or in the view.
#include <cfloat>
#include <cmath>
#include <optional>

#include "commands/voxel_call.h"
#include "core/matrix.h"
#include "core/tokenise.h"
#include "language/results.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/convex_shape.h"
#include "processing/voxel_areas.h"
#include "view/view.h"
#include "view/volumes_in_view.h"

namespace {

constexpr const char* no_classes = "No valid in/output classes.";

// A set of just the class that the view paints with.
uint32_t painted_class(voxel_call* call, const view* where) {
  const uint32_t set = call->scratch_set();
  if (where) sets[where->colorize & 255] |= set;
  return set;
}

// Positions up to a voxel before the first one count as there, since they are cut to whole numbers.
std::optional<voxel_position> voxel_at(const vector3& point, const voxelfield& volume) {
  const auto within = [](double at, int size) { return at > -1 && at < size; };
  if (!within(point.x, volume.size[0]) || !within(point.y, volume.size[1]) ||
      !within(point.z, volume.size[2])) {
    return {};
  }
  return voxel_position{static_cast<int>(point.x), static_cast<int>(point.y), static_cast<int>(point.z)};
}

vector3 corner_of(const voxel_position& at) {
  return {static_cast<double>(at.x), static_cast<double>(at.y), static_cast<double>(at.z)};
}

uint8_t class_at(const voxel_block& block, const voxel_position& at) {
  return block.classes(at.x, at.y, at.z);
}

// Is there something to do with these sets, protected classes left out?
bool can_change(uint32_t from, uint32_t to) {
  sets_andnot(from, SET_PROTECTED, from);
  return sets_number(from) && sets_number(to) && sets_are_disjoint(from, to);
}

// How far marked voxels reach from a point along two axes; 0 at least.
class marked_rectangle {
 public:
  marked_rectangle(const voxel_mask& marked, const affine_map& to_world, const vector3& from,
                   const vector3& down, const vector3& ahead)
      : from_(from), down_(down), ahead_(ahead) {
    for (int z = 0; z < marked.depth; ++z) {
      for (int y = 0; y < marked.height; ++y) {
        const auto [first, last] = marked.ends_of_row(y, z);  // none between them reaches farther
        if (first < 0) continue;
        for (const int x : {first, last}) add(to_world(corner_of({x, y, z})) - from);
      }
    }
  }

  void set_result(cmd_context* context) const {
    const vector3 corners[] = {at(down_min_, ahead_min_), at(down_max_, ahead_min_),
                               at(down_max_, ahead_max_), at(down_min_, ahead_max_)};
    rc_set_vectorarray(context, 4, &corners[0].x);
  }

 private:
  void add(const vector3& way) {
    down_min_ = std::min(down_min_, dot(way, down_));
    down_max_ = std::max(down_max_, dot(way, down_));
    ahead_min_ = std::min(ahead_min_, dot(way, ahead_));
    ahead_max_ = std::max(ahead_max_, dot(way, ahead_));
  }
  vector3 at(double down, double ahead) const { return from_ + down * down_ + ahead * ahead_; }

  const vector3 from_, down_, ahead_;
  double down_min_ = 0, down_max_ = 0, ahead_min_ = 0, ahead_max_ = 0;
};

// Finds the voxels of some classes that lie in a shape and are connected there with the seed, and the seed
// itself in any case.
void mark_connected_part(const voxel_block& block, const class_selection& classes, const convex_shape& shape,
                         const voxel_position& seed, voxel_mask* found) {
  const waitbar progress("Filling", 1);
  voxel_mask inside(block.width, block.height, block.slices);
  shape.mark_inside(voxel_mask(block.classes, classes), &inside);
  inside.add(seed);
  voxel_areas areas(inside);
  areas.choose_at(seed.x, seed.y, seed.z);
  areas.mark_chosen(found);
}

}  // namespace

int mod_command_tagsort_plane(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(x y z px py pz tolmin tolmax [newclass] [oldclasses])");
  call.writes("Class");
  const view* const where = call.current_view();
  voxel_position seed = {};
  const char* const seed_text = "x/y/z=0..fieldsize";
  call.read(seed_text, parse_getintvector, &seed.x, &seed.y, &seed.z);
  if (!call.answered() && !contains(call.field<const uint8_t>("Class"), seed)) call.invalid(seed_text);
  const vector3 normal = call.vector("px/py/pz");
  const double nearest = call.double_in(-DBL_MAX, DBL_MAX, "tolmin");
  const double farthest = call.double_in(-DBL_MAX, DBL_MAX, "tolmax");
  const uint32_t to = call.class_set("newclass", painted_class(&call, where));
  const uint32_t seed_class = call.scratch_set();
  if (call.answered()) return 0;
  const voxel_block block = call.blocks().front();
  sets[class_at(block, seed)] |= seed_class;
  const uint32_t from = call.class_set("oldclasses", seed_class);
  const class_change change = call.map_classes(from, to, no_classes, call.disjoint);
  if (call.answered()) return 0;
  if (!change.from().has(class_at(block, seed))) return call.ok();

  const affine_map to_world = voxel_to_world(*call.volume(), where->FrameOfReference);
  const vector3 across = unit_vector(unmapped(flat_plane{normal, 0}, to_world).normal);
  convex_shape plane;
  plane.limit({-across, -dot(across, corner_of(seed))}, nearest, farthest);
  voxel_mask found(block.width, block.height, block.slices);
  mark_connected_part(block, change.from(), plane, seed, &found);
  // The seed is marked when a neighbour reaches it: alone it stays.
  if (found.count() == 1 || !plane.contains(seed)) found.remove(seed);
  change.apply(block.classes, found);
  marked_rectangle(found, to_world, to_world(corner_of(seed)), where->vdown, where->vdir).set_result(context);
  return call.ok();
}

int mod_command_tagsort_plane2(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(pos dir [newclass] [oldclasses])");
  call.writes("Class");
  const view* const where = call.current_view();
  call.range_options("", call.end_options);
  const vector3 position = call.vector("pos");
  const vector3 normal = call.vector("norm");
  if (normal == vector3{}) call.invalid("norm");
  const uint32_t to = call.class_set("newclass", painted_class(&call, where));
  constexpr uint32_t nothing = 0;
  const uint32_t from = call.class_set("oldclasses", nothing);
  sets_andnot(from, SET_PROTECTED, from);
  if (!call.answered() && sets_number(to) == 0) call.forbid(no_classes);
  if (!call.answered() && !sets_are_disjoint(from, to))
    call.forbid("Input and output sets are not disjoint.");
  if (call.answered()) return 0;

  const affine_map to_world = voxel_to_world(*call.volume(), where->FrameOfReference);
  const flat_plane plane = unmapped(flat_plane{normal, dot(normal, position)}, to_world);
  // It crosses a voxel when there are corners on both sides.
  double up = 0, down = 0;
  for (const double along : {plane.normal.x, plane.normal.y, plane.normal.z})
    (along < 0 ? down : up) += along;
  convex_shape crossed;
  crossed.limit(plane, -up, -down);
  const auto start = voxel_at(inverse(to_world)(position), *call.volume());
  const bool takes_class_at_start = sets_number(from) == 0;
  int64_t count = 0;
  for (const voxel_block& block : call.blocks()) {
    if (!start || operation_aborted()) break;
    if (takes_class_at_start) sets[class_at(block, *start)] |= from;
    if (!can_change(from, to) || !(sets[class_at(block, *start)] & from)) continue;
    const class_change change(from, to);
    voxel_mask found(block.width, block.height, block.slices);
    mark_connected_part(block, from, crossed, *start, &found);
    change.apply(block.classes, found);
    count += found.count();
  }
  return call.voxels_changed(count);
}

// An ellipsoid along the axes of a view, in the voxels of a volume.
static convex_shape ellipsoid_in_view(const view& where, const vector3& centre, const vector3& radii,
                                      const affine_map& to_world) {
  const vector3 axes[] = {where.vright, where.vdown, where.vdir};
  const double sizes[] = {radii.x, radii.y, radii.z};
  const affine_map from_middle = moved_by({0.5, 0.5, 0.5});  // of a voxel
  convex_shape shape;
  for (int i = 0; i < 3; ++i) {
    const auto along = [&](double unit) {
      const vector3 axis = 1 / unit * axes[i];
      return unmapped(unmapped(flat_plane{axis, dot(axis, centre)}, to_world), from_middle);
    };
    if (sizes[i] > 0) {
      shape.round(along(sizes[i]));
    } else if (sizes[i] < 0) {  // flat at both ends
      shape.limit(along(1), sizes[i], -sizes[i]);
    } else {  // nothing but the seed
      shape.limit(along(1), 1, -1);
    }
  }
  return shape;
}

int mod_command_tagsort_cutsphere_inview(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([opts] center radii from to)");
  call.writes("Class");
  const view* const where = call.current_view();
  call.range_options("", call.end_options);
  const vector3 centre = call.vector("Cant't get center.");
  const vector3 radii = call.vector("Cant't get radii.");
  const uint32_t from = call.class_set("Cant't get input set.");
  const uint32_t to = call.class_set("Cant't get output set.");
  int via = -1;
  call.optional_read(parse_getsint, &via);
  const uint32_t passable = call.scratch_set();
  if (call.answered()) return 0;

  static int last_time = -1;
  const affine_map to_world = voxel_to_world(*call.volume(), where->FrameOfReference);
  const convex_shape shape = ellipsoid_in_view(*where, centre, radii, to_world);
  const auto start = voxel_at(inverse(to_world)(centre), *call.volume());
  const bool takes_class_at_start = sets_number(from) == 0;
  int64_t count = 0;
  for (const voxel_block& block : call.blocks()) {
    if (!start || operation_aborted()) break;
    if (takes_class_at_start) {
      const uint8_t value = class_at(block, *start);
      if (!(sets[value] & to)) last_time = value;
      if (last_time >= 0) sets[last_time] |= from;
    }
    if (!can_change(from, to)) continue;
    const class_change change(from, to);
    // Voxels that have been marked before may lie on the way to others.
    if (via >= 0) {
      sets_or(from, to, passable);
    } else {
      sets_copy(from, passable);
    }
    voxel_mask found(block.width, block.height, block.slices);
    mark_connected_part(block, passable, shape, *start, &found);
    found.keep(voxel_mask(block.classes, from));
    change.apply(block.classes, found);
    count += found.count();
  }
  return call.voxels_changed(count);
}
