// Measures how long a slightly curved structure is: it is cut into slabs across the straight way from its
// start to its end, and the way leads from the centre of each to the next.
#include <cfloat>
#include <cstdio>

#include "core/tokenise.h"
#include "language/results.h"
#include "modules/command/surgery/surgery.h"
#include "objects/mesh.h"
#include "processing/neighbours.h"
#include "processing/voxel_areas.h"
#include "volume/placement.h"

namespace {

struct slab_sums {
  int64_t x = 0, y = 0, z = 0, voxels = 0;
};

class slabs {
 public:
  slabs(const affine_map& to_world, const vector3& start, const vector3& end, double width)
      : to_world_(to_world), start_(start), length_(length(end - start)), factor_(1 / width) {
    direction_ = length_ != 0 ? 1 / length_ * (end - start) : vector3{1, 0, 0};
    count_ = length_ / width + 1;
  }

  double count() const { return count_; }
  // The number of the slab in which a voxel lies; -1 beside all of them.
  int operator()(const voxel_position& at) const {
    const double way = dot(to_world_({at.x + 0.0, at.y + 0.0, at.z + 0.0}) - start_, direction_);
    if (!(way >= 0 && way <= length_)) return -1;
    const int slab = static_cast<int>(way * factor_);
    return slab < static_cast<int>(count_) ? slab : -1;
  }

 private:
  const affine_map to_world_;
  const vector3 start_;
  const double length_, factor_;
  vector3 direction_;
  double count_;
};

// What a fill from the seed reaches of one class in the slabs. The seed itself belongs to it only if the fill
// comes back there.
void mark_structure(const voxels<uint8_t>& classes, const voxel_position& seed, const slabs& slab_of,
                    voxel_mask* found) {
  const uint8_t value = classes(seed.x, seed.y, seed.z);
  voxel_mask members(classes, class_selection::only(value));
  parallel_bands(members.depth, 1, [&](int64_t first, int64_t last, int) {
    for (int z = static_cast<int>(first); z < last; ++z) {
      for (int y = 0; y < members.height; ++y) {
        uint64_t* const row = members.row(y, z);
        members.each_in_row(y, z, [&](int x) {
          if (slab_of({x, y, z}) < 0) row[x / 64] &= ~(uint64_t{1} << x % 64);
        });
      }
    }
  });
  voxel_areas areas(members);
  each_neighbour(classes, all_neighbours, seed, [&](const voxel_position& at, size_t) {
    if (members.has(at.x, at.y, at.z)) areas.choose_at(at.x, at.y, at.z);
  });
  areas.mark_chosen(found);
}

// Paints what was found with the target class, or a class for every slab, but never with the one it had.
std::vector<slab_sums> paint_slabs(const voxels<uint8_t>& classes, const voxel_mask& found,
                                   const slabs& slab_of, uint8_t before, uint32_t target, bool slab_classes) {
  std::vector<slab_sums> sums(static_cast<size_t>(slab_of.count()));
  found.each([&](const voxel_position& at) {
    const int slab = slab_of(at);
    slab_sums& sum = sums[slab];
    sum.x += at.x;
    sum.y += at.y;
    sum.z += at.z;
    ++sum.voxels;
    auto marked = static_cast<uint8_t>(slab_classes ? target + slab : target);
    if (marked == before) ++marked;
    classes(at.x, at.y, at.z) = marked;
  });
  return sums;
}

// The newest mesh that was made of a measurement, as long as it exists.
class measurement_mesh {
 public:
  void begin() {
    auto* const mesh = new MirelMesh;
    mesh->color = {0xffff, 0, 0, 0xffff};
    snprintf(mesh->id, sizeof mesh->id, "Curve");
    snprintf(mesh->type, sizeof mesh->type, "Measurement");
    id_ = mesh->uid;
  }
  void add(const std::vector<vector3>& line) const {
    for (MirelMesh* const mesh : all_meshes()) {
      if (mesh->uid != id_) continue;
      if (!mesh->lines.empty()) mesh->addLine(-1);
      for (const vector3& point : line) mesh->addVertexLine(point);
      mesh_add(mesh);
      return;
    }
  }

 private:
  MRguid_t id_ = {};
};

measurement_mesh curve;

// How long the line is in the patient, not in the world, where the volume may have been scaled.
double physical_length(const voxelfield& volume, const std::vector<vector3>& line) {
  const affine_map to_voxel = world_to_voxel(volume);
  double size[3];
  for (int i = 0; i < 3; ++i) {
    const double known = volume.metadata ? volume.metadata->physicalsize[i] : 0;
    size[i] = known > 0 ? known : volume.scale[i];
  }
  double sum = 0;
  for (size_t i = 1; i < line.size(); ++i) {
    const vector3 way = to_voxel.turn(line[i] - line[i - 1]);
    sum += length({way.x * size[0], way.y * size[1], way.z * size[2]});
  }
  return sum;
}

}  // namespace

int mod_command_surgery_curvelen(cmdentry* row, cmd_context* context, char* args) {
  rc_set_double(context, -1);
  voxel_call call(row, context, args, voxel_call::no_result);
  call.synopsis("(startvec endvec bucketwidth targetcol)");
  call.writes("Class");
  const vector3 start = call.vector("startvector"), end = call.vector("endvector");
  const double width = call.double_in(DBL_MIN, DBL_MAX, "width>0");
  const uint32_t target = call.uint_in(0, 255, "targetcol=0..255");
  uint32_t mode = 0;
  call.optional_read(parse_getuint, &mode);
  const bool slab_classes = mode == 1;
  const std::vector<voxel_block> blocks = call.blocks();
  if (blocks.empty()) return 0;

  const voxels<uint8_t>& classes = blocks.front().classes;
  const vector3 first = world_to_voxel(*call.volume())(start);
  const auto within = [](double at, int size) { return at > -1 && at < size; };  // cut toward zero
  if (!within(first.x, classes.width) || !within(first.y, classes.height) ||
      !within(first.z, classes.depth)) {
    return call.fail("Start point not in volume.");
  }
  const voxel_position seed = {static_cast<int>(first.x), static_cast<int>(first.y),
                               static_cast<int>(first.z)};
  const uint8_t value = classes(seed.x, seed.y, seed.z);
  if (sets[value] & SET_PROTECTED) return call.fail("Start point has protected class.");
  if (value == target) return call.fail("Start point has same class as target");

  const affine_map to_world = voxel_to_world(*call.volume());
  const slabs slab_of(to_world, start, end, width);
  constexpr double most = 10000000;  // more would be empty, most of them
  if (!(slab_of.count() < most)) return call.fail("Unspecific error.");
  voxel_mask found(classes.width, classes.height, classes.depth);
  found.clear();
  mark_structure(classes, seed, slab_of, &found);
  std::vector<slab_sums> sums = paint_slabs(classes, found, slab_of, value, target, slab_classes);
  call.mark_changed();  // whatever comes of the measurement

  if (sums.back().voxels == 0) sums.pop_back();
  if (sums.empty()) return call.fail("No buckets left.");
  std::vector<vector3> line = {start};
  for (const slab_sums& sum : sums) {
    if (sum.voxels == 0) return call.fail("Empty bucket found.Increase width.");
    const auto count = static_cast<double>(sum.voxels);
    line.push_back(to_world({static_cast<double>(sum.x) / count, static_cast<double>(sum.y) / count,
                             static_cast<double>(sum.z) / count}));
  }
  line.push_back(end);
  if (slab_classes) curve.begin();
  curve.add(line);
  const double result = physical_length(*call.volume(), line);
  rc_set_double(context, result);
  char text[400];
  snprintf(text, sizeof text, "Length is %.2f.", result);
  return call.ok(text);
}
