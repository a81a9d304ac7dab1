// The renderer "Class": draws tagged volumes, whose "Norm" holds a tag of four bits above a grey value of
// twelve, and whose "Class" is the density between whose values surfaces lie.
#include "language/module.h"
#include <array>

#include "commands/setters.h"
#include "language/command.h"
#include "modules/renderer_common/boundaries.h"
#include "modules/renderer_common/frame.h"
#include "modules/renderer_common/lit_kernel.h"
#include "modules/renderer_common/overlay.h"
#include "modules/renderer_common/samplers.h"
#include "net/position_bus.h"
#include "volume/placement.h"

ZT_MODULE(renderer, class);

namespace {

lit_settings settings;

class tagged_voxels {
 public:
  static constexpr int farthest_leap = 255;

  explicit tagged_voxels(const scene& what) : what_(what), rows_(what.volume->classmap) {}
  int record(ptrdiff_t voxel) const { return what_.norm[voxel] >> 12; }
  int row(ptrdiff_t voxel) const { return rows_[record(voxel)]; }
  static value_span records(const brick_range& part) { return {part.norm_min >> 12, part.norm_max >> 12}; }
  static value_span values(const brick_range& part) {
    if (part.norm_min >> 12 != part.norm_max >> 12) return {0, 0xfff};
    return {part.norm_min & 0xfff, part.norm_max & 0xfff};
  }
  static value_span values_between(const brick_range& part) { return {part.class_min, part.class_max}; }
  uint32_t value(ptrdiff_t voxel) const { return what_.norm[voxel] & 0xfff; }
  uint32_t value_at(const rvox& place) const { return interpolated(what_, what_.classes, place); }
  double density(ptrdiff_t voxel) const { return what_.classes[voxel]; }
  clut_color packed_color(ptrdiff_t voxel) const {
    const uint32_t value = what_.norm[voxel];
    return {byte(row(voxel)), byte(value & 0xff), byte(value >> 8 & 0xf), 0xffff};
  }

 private:
  static uint16_t byte(uint32_t value) { return static_cast<uint16_t>(value * 0x101); }

  const scene& what_;
  const uint8_t* const rows_;
};

opacity_test class_opacity(renderer* instance, const voxelfield& volume) {
  clut2d_reset(instance);
  const uint16_t* const columns = clut2d_get(instance);
  const size_t half = instance->flags & RENDERER_INVPAL ? 256 : 0;
  std::array<std::array<bool, 256>, 16> opaque;  // by tag and density
  for (int tag = 0; tag < 16; ++tag) {
    const size_t row = volume.classmap[tag] + half;
    const clut_color* const colors = &instance->clut[512 * row];
    const bool shown = instance->classes[tag].opacity != 0;
    for (int density = 0; density < 256; ++density) {
      opaque[tag][density] = shown && columns && colors[columns[density]].a > surface_alpha;
    }
  }
  return [opaque](const voxel_block& block, size_t row, uint64_t* bits) {
    if (!block.classes) return;
    for (int x = 0; x < block.classes.width; ++x) {
      const int tag = block.grey ? block.grey.data[row + x] >> 12 : 0;
      bits[x / 64] |= uint64_t{opaque[tag][block.classes.data[row + x]]} << x % 64;
    }
  };
}

int render_makedist(cmdentry* row, cmd_context* context, char* args) {
  return make_surface_distances(row, context, args, class_opacity);
}

struct class_kernel : lit_kernel<tagged_voxels> {
  class_kernel(const scene& what, const camera& from) : lit_kernel(what, from, settings) {}
};

void render_fs(view* where, renderer* instance, int quality) {
  if (voxelfield* const volume = renderer_get_defaultfield(instance)) volume_checkclip(volume);
  frame next(where, instance, quality);
  if (!next.find_volume() || !next.find_buffers()) return;
  if (instance->flags & RENDERER_NOACCEL) next.ignore_depth();
  if (!next.what().classes || !next.what().norm) return next.clear();
  next.show_progress();
  next.draw<class_kernel>();
}

renderer_type class_type = {
    .name = "Class",
    .renderframe = render_fs,
    .postprocess = render_postprocess,
    .drawoverlay = render_draw_overlay,
    .bus_send = bus_send_default,
    .bus_receive = bus_receive_default,
    .modenames = greymodes3d,
};

cmdentry class_commands[] = {
    voxel_command("CLASS_MAKEDIST", "Make distance information (accel)", render_makedist),
    {.name = "CLASS_GRADPLACE",
     .help = "Get/Set Gradient estimation distance (int>>16).",
     .handler = tcp_cmd_integer,
     .value = &settings.gradient_distance,
     .maximum = 6553600},
    {.name = "CLASS_GROOVE",
     .help = "Get/Set Groove depth (double).",
     .handler = tcp_cmd_double,
     .value = &settings.groove_depth,
     .minimum = -1,
     .maximum = 1},
    {},
};

void class_reregister_3d() {
  command_register(&class_type.bindings.command, "Class_specials", class_commands, class_reregister_3d, 3,
                   500);
  renderer_register(nullptr, "Class", &class_type, class_reregister_3d, 3, 500);
}

}  // namespace

int mod_renderer_class_init(void*) {
  if (!module_matches_host()) return 1;
  class_reregister_3d();
  return 0;
}

int mod_renderer_class_exit(void*) {
  renderer_unregister(nullptr, "Class");
  command_unregister(&class_type.bindings.command, "Class_specials");
  return 0;
}
