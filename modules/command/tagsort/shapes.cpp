// Marks boxes and ellipsoids along the axes of the voxels.
#include <cfloat>
#include <climits>
#include <cmath>
#include <string>

#include "commands/voxel_call.h"
#include "modules/command/tagsort/marked_greys.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/convex_shape.h"

namespace {

constexpr const char* no_classes = "No valid input/output classes.";

// Does the command mark what lies inside, or all the rest?
bool read_inside(voxel_call* call) {
  const std::string word = call->word(10, "inside=i/o");
  if (word[0] != 'i' && word[0] != 'o') call->invalid("inside=i/o");
  return word[0] == 'i';
}

int mark_shape(voxel_call* call, const char* title, const class_change& change, const convex_shape& shape,
               bool inside) {
  if (call->answered()) return 0;
  const waitbar progress(title, 1);
  return call->remark_found(change, [&](const voxel_block&, const voxel_mask& members, voxel_mask* found) {
    inside ? shape.mark_inside(members, found) : shape.mark_outside(members, found);
  });
}

constexpr vector3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

}  // namespace

int mod_command_tagsort_cube(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Class");
  call.synopsis("(i/o x1 y1 z1 x2 y2 z2 fromset toset)");
  const bool inside = read_inside(&call);
  const ef_vector size = call.answered() ? ef_vector_all(1) : call.volume()->size;
  const char* const texts[] = {"x1=0..maxx", "y1=0..maxy", "z1=0..maxz",
                               "x2=0..maxx", "y2=0..maxy", "z2=0..maxz"};
  uint32_t corners[6];
  for (int i = 0; i < 6; ++i) corners[i] = call.uint_in(0, size[i % 3] - 1, texts[i]);
  const class_change change = call.class_map(no_classes);
  convex_shape box;
  for (int i = 0; i < 3; ++i) {
    const auto [low, high] = std::minmax(corners[i], corners[i + 3]);
    box.limit({axes[i], 0}, low, high);
  }
  return mark_shape(&call, "MarkC_Cube", change, box, inside);
}

int mod_command_tagsort_sphere(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Class");
  call.synopsis("(i/o x1 y1 z1 rx ry rz fromset toset)");
  const bool inside = read_inside(&call);
  const char* const texts[] = {"x1=-1e6..1e6", "y1=-1e6..1e6", "z1=-1e6..1e6"};
  const char* const radius_texts[] = {"rx=0..1e6", "ry=0..1e6", "rz=0..1e6"};
  double centre[3];
  for (int i = 0; i < 3; ++i) centre[i] = call.double_in(-1e6, 1e6, texts[i]);
  convex_shape ball;
  for (int i = 0; i < 3; ++i) {
    const double radius = call.double_in(0, 1e6, radius_texts[i]);
    // Without a radius there is no limit along the axis.
    if (radius > 0) ball.round({1 / radius * axes[i], centre[i] / radius});
  }
  const class_change change = call.class_map(no_classes);
  return mark_shape(&call, "MarkC_Sphere", change, ball, inside);
}

namespace {

// Replaces the class at one voxel around it. Where nothing is left to cut, because the voxel has the target
// class already, it goes on with the class of the last time.
class cut {
 public:
  cut(const voxel_position& centre, const voxel_position& reach, uint8_t target, const marked_greys& spared,
      uint8_t* last_time)
      : centre_(centre), reach_(reach), target_(target), spared_(spared), last_time_(last_time) {}

  // half_row(dy, dz) says how far a row so far from the centre is cut, to both sides: -1 for not at all.
  template <class HalfRow>
  int64_t run(const char* title, const voxel_block& block, const HalfRow& half_row) const {
    uint8_t old = block.classes(centre_.x, centre_.y, centre_.z);
    if (old == target_ || sets[old] & SET_PROTECTED) old = *last_time_;
    if (sets[old] & SET_PROTECTED) return 0;
    *last_time_ = old;
    return each_slice(title, {block}, int64_t{0}, [=, this](const slice_rows& slice, int64_t& count) {
      const int dz = std::abs(slice.z - centre_.z);
      if (dz > reach_.z) return;
      for (const voxel_row& row : slice) {
        const int dy = std::abs(row.y - centre_.y);
        const int half = dy > reach_.y ? -1 : std::min(half_row(dy, dz), row.width());
        for (int x = std::max(centre_.x - half, 0); x <= std::min(centre_.x + half, row.width() - 1); ++x) {
          if (row.classes[x] != old || spared_.cover(old, row.grey[x])) continue;
          row.classes[x] = target_;
          ++count;
        }
      }
    });
  }

 private:
  const voxel_position centre_, reach_;
  const uint8_t target_;
  const marked_greys spared_;
  uint8_t* const last_time_;
};

const renderer* renderer_of(const voxelfield& volume) {
  return curview ? view_renderer_findfirst_for_voxelfield(curview, &volume) : nullptr;
}

// dx^2 / rx^2 + dy^2 / ry^2 + dz^2 / rz^2 <= 1 in whole numbers.
class whole_ellipsoid {
 public:
  explicit whole_ellipsoid(const voxel_position& radii)
      : x_(squared(radii.x)), y_(squared(radii.y)), z_(squared(radii.z)) {}
  int half_row(int dy, int dz) const {
    const number left = x_ * (y_ * z_ - number{dy} * dy * z_ - number{dz} * dz * y_);
    if (left < 0) return -1;
    const auto most = static_cast<int64_t>(left / (y_ * z_));
    auto root = static_cast<int64_t>(std::sqrt(static_cast<double>(most)));
    while (root * root > most) --root;
    while ((root + 1) * (root + 1) <= most) ++root;
    return static_cast<int>(root);
  }

 private:
  using number = __int128;
  // The products of larger ones do not fit, but nor does any volume need them.
  static number squared(int radius) {
    const number r = std::clamp(radius, 1, 1 << 20);
    return r * r;
  }
  const number x_, y_, z_;
};

}  // namespace

int mod_command_tagsort_cutcube(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "([opt] posvec toset widthvec)");
  call.writes("Class");
  call.reads("Norm");
  bool physical = false;
  while (call.range_options("m", call.end_options)) physical = true;
  const voxel_position centre = call.position();
  const auto target = static_cast<uint8_t>(call.uint_in(0, 255, "target:0-255"));
  const double x = call.double_in(0, DBL_MAX, "widthx>=0");
  const double y = call.double_in(0, DBL_MAX, "widthy>=0", x);
  const double z = call.double_in(0, DBL_MAX, "widthz>=0", y);
  if (call.answered()) return 0;
  const voxelfield& volume = *call.volume();
  const auto voxels = [&](double width, int axis) {
    return static_cast<int>(std::min(width / (physical ? volume.scale[axis] : 1) + 0.5, 1e9));
  };
  const voxel_position reach = {voxels(x, 0), voxels(y, 1), voxels(z, 2)};
  const marked_greys spared = renderer_of(volume)
                                  ? marked_greys(volume, curview->current_renderer, marked_greys::to_the_last)
                                  : marked_greys();
  static uint8_t last_time = 255;
  const cut box(centre, reach, target, spared, &last_time);
  int64_t count = 0;
  for (const voxel_block& block : call.blocks()) {
    count += box.run("MarkC_CutCube", block, [&](int, int) { return reach.x; });
  }
  return call.voxels_changed(count);
}

int mod_command_tagsort_cutsphere(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(x y z toset radiusx [radiusy] [radiusz])");
  call.writes("Class");
  call.reads("Norm");
  const voxel_position centre = call.position();
  const auto target = static_cast<uint8_t>(call.uint_in(0, 255, "target:0-255"));
  const int x = call.int_in(0, INT_MAX, "radiusx>=0");
  const int y = call.int_in(0, INT_MAX, "radiusy>=0", x);
  const int z = call.int_in(0, INT_MAX, "radiusz>=0", y);
  if (call.answered()) return 0;
  const marked_greys spared(*call.volume(), renderer_of(*call.volume()), marked_greys::to_the_last);
  static uint8_t last_time = 255;
  const cut ball(centre, {x, y, z}, target, spared, &last_time);
  const whole_ellipsoid shape({x, y, z});
  for (const voxel_block& block : call.blocks()) {
    ball.run("MarkC_CutSphere", block, [&](int dy, int dz) { return std::min(shape.half_row(dy, dz), x); });
  }
  return call.done();
}
