// The renderers of tagged volumes, whose "Norm" holds a tag of four bits above a grey value of twelve, and
// whose "Class" is the density between whose values surfaces lie: "Class", and "Greyplane12" for slices.
#include "commands/voxel_call.h"
#include "modules/renderer/class/regions.h"
#include "modules/renderer_common/lit_renderer.h"
#include "modules/renderer_common/registration.h"
#include "modules/renderer_common/samplers.h"
#include "modules/renderer_common/slice.h"

ZT_MODULE(renderer, class);

namespace {

class tagged_voxels {
 public:
  static constexpr int farthest_leap = 255;

  explicit tagged_voxels(const scene& what) : what_(what) {}
  static bool has_fields(const scene& what) { return what.classes && what.norm; }
  int record(ptrdiff_t voxel) const { return what_.norm[voxel] >> 12; }
  int row_of(int record) const { return what_.volume->classmap[record]; }
  static value_span records(const brick_range& part) { return {part.norm_min >> 12, part.norm_max >> 12}; }
  static value_span values(const brick_range& part) {
    if (part.norm_min >> 12 != part.norm_max >> 12) return {0, 0xfff};
    return {part.norm_min & 0xfff, part.norm_max & 0xfff};
  }
  static value_span values_between(const brick_range& part) { return {part.class_min, part.class_max}; }
  uint32_t value(ptrdiff_t voxel) const { return what_.norm[voxel] & 0xfff; }
  uint32_t value_at(const rvox& place) const { return interpolated(what_, what_.classes, place); }
  const uint8_t* densities() const { return what_.classes; }
  uint32_t density(ptrdiff_t voxel) const { return densities()[voxel]; }
  const uint16_t* columns() const { return what_.columns; }
  const uint16_t* columns_between() const { return what_.byte_columns.data(); }
  cloud_fields clouds() const {
    return {{what_.norm, 2, 12, 0xf}, {what_.norm, 2, 0, 0xfff}, {what_.classes, 1, 0, 0xff}};
  }
  clut_color packed_color(ptrdiff_t voxel) const {
    const uint32_t value = what_.norm[voxel];
    return {twice(row_of(record(voxel))), twice(value & 0xff), twice(value >> 8 & 0xf), 0xffff};
  }

 private:
  const scene& what_;
};

// Slices show the grey values, between voxels, too.
struct tagged_slices : tagged_voxels {
  static constexpr bool raw_rows = false;

  explicit tagged_slices(const scene& what) : tagged_voxels(what), what_(what) {}
  uint32_t value_at(const rvox& place) const {
    return interpolated(what_, what_.norm, place, [](uint16_t norm) { return norm & 0xfff; });
  }
  number_field values() const { return {what_.norm, 2, 0, 0xfff}; }

 private:
  const scene& what_;
};

using lit = lit_renderer<tagged_voxels>;

void renderframe_xy(view* where, renderer* instance, int quality) {
  constexpr int tolerance = 20;  // grey values
  render_slices<tagged_slices>(where, instance, quality, tolerance);
}

renderer_type class_type = lit::type("Class");

renderer_type slice_type = slice_renderer_type("ClassXY", renderframe_xy);

cmdentry class_commands[] = {
    lit::distance_command("CLASS_MAKEDIST"),
    lit::gradient_command("CLASS_GRADPLACE"),
    lit::groove_command("CLASS_GROOVE"),
    {"CLASS_FILLCONNECTED", "Fill connected components (x y z fromset toset)",
     mod_render_class_fillconnected},
    {"CLASS_FINDCOLOR", "Find colored voxels (set [direction] [rep])", mod_render_class_findcolor},
    voxel_command("CLASS_HALFDILATE1D",
                  "Dilate along the given halfaxes. (axismask size [fromset] [toset] [onlyto])",
                  mod_render_class_halfdilate1d),
    voxel_command("CLASS_HALFDILATE", "Dilate only to positive side. (size [fromset] [toset] [onlyto])",
                  mod_render_class_halfdilate),
    voxel_command("CLASS_DILATE", "Dilate class. (size [fromset] [toset] [onlyto])", mod_render_class_dilate),
    voxel_command("CLASS_MARKCC", "Remark class. (fromset toset)", mod_render_class_markcc),
    voxel_command("CLASS_MARKCD", "Remark class. (dmin dmax fromset toset)", mod_render_class_markcd),
    {},
};
cmdentry* const region_commands = class_commands + 3;  // which slices have, too

const module_table tables[] = {
    {"XY commands", region_commands, &slice_type.bindings.command},
    {"Greyplane12", &slice_type},
    {"Class_specials", class_commands, &class_type.bindings.command},
    {"Class", &class_type},
};

}  // namespace

ZT_RENDERER_MODULE(class, tables)
