// The renderer "gradlite": surfaces of the "Depth" field, coloured by class.
#include "modules/renderer_common/lit_renderer.h"
#include "modules/renderer_common/registration.h"
#include "modules/renderer_common/samplers.h"

ZT_MODULE(renderer, gradlite);

namespace {

class depth_voxels {
 public:
  static constexpr int farthest_leap = 127;  // larger depths are values only

  explicit depth_voxels(const scene& what) : what_(what) {}
  static bool has_fields(const scene& what) { return what.classes && what.depth; }
  // The class map is applied here: it chooses the record as well.
  int record(ptrdiff_t voxel) const { return what_.volume->classmap[what_.classes[voxel]]; }
  int row_of(int record) const { return record; }
  uint32_t value(ptrdiff_t voxel) const { return what_.depth[voxel]; }
  uint32_t value_at(const rvox& place) const { return interpolated(what_, what_.depth, place); }
  const uint8_t* densities() const { return what_.depth; }
  uint32_t density(ptrdiff_t voxel) const { return densities()[voxel]; }
  const uint16_t* columns() const { return what_.byte_columns.data(); }
  const uint16_t* columns_between() const { return columns(); }
  clut_color packed_color(ptrdiff_t voxel) const {
    return {twice(record(voxel)), twice(value(voxel)), 0, 0xffff};
  }
  // The map may lead anywhere, and bricks know nothing of depths.
  static value_span records(const brick_range&) { return {0, 255}; }
  static value_span values(const brick_range&) { return {0, 255}; }
  static value_span values_between(const brick_range&) { return {0, 255}; }

 private:
  const scene& what_;
};

using lit = lit_renderer<depth_voxels>;

renderer_type gradlite_type = lit::type("gradlite");

cmdentry gradlite_commands[] = {
    lit::distance_command("GRADLITE_MAKEDIST"),
    lit::gradient_command("GRADLITE_GRADPLACE"),
    lit::groove_command("GRADLITE_GROOVE"),
    {},
};

const module_table tables[] = {
    {"gradlite_specials", gradlite_commands, &gradlite_type.bindings.command},
    {"gradlite", &gradlite_type},
};

}  // namespace

ZT_RENDERER_MODULE(gradlite, tables)
