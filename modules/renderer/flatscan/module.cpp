// The renderers of plain scans, whose "Norm" holds grey values of 16 bits and whose "Class" says what people
// made of them: "Grey", and "Greyplane" for slices.
#include "modules/renderer/flatscan/search.h"
#include "modules/renderer_common/lit_renderer.h"
#include "modules/renderer_common/registration.h"
#include "modules/renderer_common/samplers.h"
#include "modules/renderer_common/slice.h"
#include "processing/distance.h"
#include "volume/reshape.h"

ZT_MODULE(renderer, flatscan);

namespace {

class grey_voxels {
 public:
  static constexpr int farthest_leap = 255;

  explicit grey_voxels(const scene& what) : what_(what) {}
  static bool has_fields(const scene& what) { return what.classes && what.norm; }
  int record(ptrdiff_t voxel) const { return what_.classes[voxel]; }
  int row_of(int record) const { return what_.volume->classmap[record]; }
  uint32_t value(ptrdiff_t voxel) const { return what_.norm[voxel]; }
  uint32_t value_at(const rvox& place) const { return interpolated(what_, what_.norm, place); }
  const uint16_t* densities() const { return what_.norm; }
  uint32_t density(ptrdiff_t voxel) const { return densities()[voxel]; }
  const uint16_t* columns() const { return what_.columns; }
  const uint16_t* columns_between() const { return what_.columns; }
  cloud_fields clouds() const {
    const number_field grey = {what_.norm, 2, 0, 0xffff};
    return {{what_.classes, 1, 0, 0xff}, grey, grey};
  }
  clut_color packed_color(ptrdiff_t voxel) const {
    const uint32_t grey = value(voxel);
    return {twice(row_of(record(voxel))), twice(grey & 0xff), twice(grey >> 8), 0xffff};
  }
  static value_span records(const brick_range& part) { return {part.class_min, part.class_max}; }
  static value_span values(const brick_range& part) { return {part.norm_min, part.norm_max}; }
  static value_span values_between(const brick_range& part) { return values(part); }

 protected:
  const scene& what_;
};

// They need no classes.
struct grey_slices : grey_voxels {
  static constexpr bool raw_rows = true;

  using grey_voxels::grey_voxels;
  int record(ptrdiff_t voxel) const { return what_.classes ? what_.classes[voxel] : 0; }
  number_field values() const { return {what_.norm, 2, 0, 0xffff}; }
};

using lit = lit_renderer<grey_voxels>;

int32_t slab_tolerance = 20;  // grey values

void renderframe_xy(view* where, renderer* instance, int quality) {
  render_slices<grey_slices>(where, instance, quality, slab_tolerance);
}

// ---- RENDERER_MAKEDIST ----

// Whatever adds more than next to nothing to a picture of that mode.
opacity_test visible(renderer* instance, const voxelfield& volume) {
  return lit::test_of<&grey_voxels::value, &grey_voxels::columns>(
      instance, volume, [instance](int row, const clut_color& color) {
        return color.a * instance->classes[row].opacity >> 16 > 127;
      });
}

// Prepares the leaps that the renderer's mode can make use of.
int renderer_makedist(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts])", command_call::optional);
  voxelfield* const volume = call.current_volume();
  renderer* const instance = call.current_renderer();
  if (!call.answered()) voxel_allocate_depth(volume);
  earlier_marks earlier = RENEW_MARKS;
  bool distances = false;
  voxel_range range;
  while (const char option = call.option("odsac")) {
    if (option == 'o') {
      earlier = KEEP_MARKS;
    } else if (option == 'd') {
      distances = true;
    } else {
      range.choose(option);
    }
  }
  if (!call.answered() && range.volume != volume) call.fail("Cur_vf not the selected one.");
  if (call.answered()) return 0;

  const lit_mode mode = about_mode<lit_modes>(instance->rendermodenum);
  const bool surfaces = mode.looks_for == OPAQUE_COLORS || mode.looks_for == LARGE_VALUES;
  const bool colors = mode.looks_for == VISIBLE_COLORS;
  if (surfaces) mark_boundaries(range, lit::opacity(instance, *volume), earlier);
  if (colors || mode.helper == MAXIMUM) mark_opaque(range, visible(instance, *volume), earlier);
  if (distances || surfaces || colors) voxel_distances_make(volume, &range.from, &range.to);
  if (surfaces || colors) voxel_distances_decrement(volume, &range.from, &range.to);
  volume->changed |= VOLUME_CHANGED;
  return call.ok();
}

// ---- Registration ----

renderer_type grey_type = lit::type("FlatScan");

renderer_type slice_type = slice_renderer_type("PlanesXY", renderframe_xy);

cmdentry grey_commands[] = {
    lit::distance_command("FS_MAKEDIST"),
    lit::gradient_command("FS_GRADPLACE"),
    lit::groove_command("FS_GROOVE"),
    {.name = "RENDERER_MAKEDIST",
     .help = "Make distance field for the currently active renderer ([opts])",
     .handler = renderer_makedist},
    {},
};

cmdentry slice_commands[] = {
    {.name = "FSXY_CVPTOL",
     .help = "CVP tolerance level (int).",
     .handler = tcp_cmd_integer,
     .value = &slab_tolerance,
     .maximum = 65535,
     .view_flags = VIEW_RERENDER},
    {},
};

keyentry slice_keys[] = {
    {.name = "SearchFwd", .key = 0xe022, .help = "Search forward for color.", .handler = flatscan_search_fwd},
    {.name = "SearchBack",
     .key = 0x7f,
     .help = "Search backward for color.",
     .handler = flatscan_search_back},
    {},
};

const module_table tables[] = {
    {"FSXY special commands", slice_commands, &slice_type.bindings.command},
    {"XY key", slice_keys, &slice_type.bindings.key},
    {"Greyplane", &slice_type},
    {"FS special commands", grey_commands, &grey_type.bindings.command},
    {"Grey", &grey_type},
};

}  // namespace

ZT_RENDERER_MODULE(flatscan, tables)
