// Marks by the normals that "Norm" may hold in place of grey values.
#include <cfloat>
#include <cmath>
#include <numbers>
#include <vector>

#include "commands/voxel_call.h"
#include "core/matrix.h"
#include "core/tokenise.h"
#include "language/results.h"
#include "modules/command/tagsort/tagsort.h"
#include "processing/voxel_fill.h"
#include "volume/placement.h"

namespace {

vector3 normal_of(int code) {
  const int32_t* const parts = polartab[code];
  return {static_cast<double>(parts[0]), static_cast<double>(parts[1]), static_cast<double>(parts[2])};
}

// For each code: does its normal, as turned(normal) sees it, point less than an angle away from a direction?
template <class Turned>
std::vector<uint8_t> codes_towards(const vector3& direction, double degrees, const Turned& turned) {
  const double least = std::cos(degrees * std::numbers::pi / 180);
  const vector3 ahead = unit_vector(direction);
  std::vector<uint8_t> codes(std::size(polartab));
  for (size_t i = 0; i < codes.size(); ++i) {
    codes[i] = dot(ahead, unit_vector(turned(normal_of(static_cast<int>(i))))) > least;
  }
  return codes;
}

}  // namespace

int mod_command_tagsort_markcg_norm(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(vector maxdev\xb0 fromset toset)");
  call.writes("Class");
  call.reads("Norm");
  const vector3 direction = call.vector("vector");
  if (!std::isfinite(length(direction))) call.invalid("vector");
  const double deviation = call.double_in(0, 180, "maxdev=0..180");
  const class_change change = call.class_map("No valid input/output classes.");
  if (call.answered()) return 0;
  const std::vector<uint8_t> codes =
      codes_towards(direction, deviation, [](const vector3& normal) { return normal; });
  return call.remark("MarkCG_Norm", change,
                     [table = codes.data()](const voxel_row& at, int x) { return table[at.grey[x]] != 0; });
}

namespace {

struct surface_rules {
  uint8_t from, to, border;
  double distance, deviation;  // in the world, and in degrees
  uint32_t unconditional = 0;  // so many voxels are taken wherever they lie
  bool stops_at_border = false;
};

int64_t fill_surface(const voxelfield& volume, const voxel_block& block, const voxel_position& seed,
                     const surface_rules& rules) {
  const affine_map to_world = voxel_to_world(volume), back = inverse(to_world);
  const auto in_world = [&](const vector3& normal) { return unmapped(flat_plane{normal, 0}, back).normal; };
  const auto place = [&](size_t voxel) {
    const size_t width = block.width, height = block.height;
    const size_t x = voxel % width, y = voxel / width % height, z = voxel / width / height;
    return to_world({static_cast<double>(x), static_cast<double>(y), static_cast<double>(z)});
  };
  const size_t start = &block.classes(seed.x, seed.y, seed.z) - block.classes.data;
  const vector3 centre = place(start);
  const uint16_t* const codes = block.grey.data;
  const std::vector<uint8_t> facing =
      codes_towards(in_world(normal_of(codes[start])), rules.deviation, in_world);

  uint8_t* const classes = block.classes.data;
  if (!is_protected(classes, start)) classes[start] = rules.to;
  int64_t count = 1;
  bool stopped = false;
  const waitbar progress("Filling", 10);
  voxel_fill fill(block.width, block.height, block.slices);
  fill.start(seed);
  while (fill.spread([&](size_t, size_t to) {
    if (classes[to] != rules.from || is_protected(classes, to)) return false;
    if (count > rules.unconditional &&
        (stopped || !facing[codes[to]] || length(place(to) - centre) > rules.distance)) {
      classes[to] = rules.border;
      stopped = rules.stops_at_border;
      return false;
    }
    classes[to] = rules.to;
    ++count;
    return true;
  })) {
    waitbarUpdate(0, 1, 0);
  }
  return count;
}

}  // namespace

int mod_command_tagsort_fill_bound_norm(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Class");
  call.synopsis("(startvoxel maxdist maxdev\xb0 from to border [minanz] [bof])");
  voxel_position seed = {};
  call.read("startvoxel", parse_getintvector, &seed.x, &seed.y, &seed.z);
  if (!call.answered() && !contains(call.field<const uint8_t>("Class"), seed)) call.invalid("startvoxel");
  surface_rules rules = {};
  rules.distance = call.double_in(0, DBL_MAX, "maxdist=0..180");
  rules.deviation = call.double_in(0, 180, "maxdev=0..180");
  rules.from = static_cast<uint8_t>(call.uint_in(0, 255, "from"));
  rules.to = static_cast<uint8_t>(call.uint_in(0, 255, "to"));
  rules.border = static_cast<uint8_t>(call.uint_in(0, 255, "border"));
  uint32_t stops = 0;
  call.optional_read(parse_getuint, &rules.unconditional);
  call.optional_read(parse_getuint, &stops);
  rules.stops_at_border = stops != 0;
  if (call.answered()) return 0;

  const voxel_block block = call.blocks().front();
  int64_t count = -1;
  if (block.grey && rules.to != rules.border && rules.to != rules.from) {
    count = fill_surface(*call.volume(), block, seed, rules);
  }
  rc_set_int(context, static_cast<int>(count));
  return call.ok(("Remarked " + std::to_string(count) + " voxels.").c_str());
}
