// What the modules with a lit kernel have in common: the frame, the settings with their commands, and which
// voxels are opaque. Each module has its own copy of the settings.
#pragma once

#include <memory>

#include "commands/setters.h"
#include "language/command.h"
#include "modules/renderer_common/boundaries.h"
#include "modules/renderer_common/frame.h"
#include "modules/renderer_common/lit_kernel.h"
#include "modules/renderer_common/overlay.h"
#include "net/position_bus.h"
#include "volume/placement.h"

template <class Voxels>
class lit_renderer {
 public:
  static constexpr renderer_type type(const char* name) {
    return {.name = name,
            .renderframe = render,
            .postprocess = render_postprocess,
            .drawoverlay = render_draw_overlay,
            .bus_send = bus_send_default,
            .bus_receive = bus_receive_default,
            .modenames = greymodes3d};
  }

  static void render(view* where, renderer* instance, int quality) {
    if (voxelfield* const volume = renderer_get_defaultfield(instance)) volume_checkclip(volume);
    frame next(where, instance, quality);
    if (!next.find_volume() || !next.find_buffers()) return;
    if (instance->flags & RENDERER_NOACCEL) next.see_all_voxels();
    if (!Voxels::has_fields(next.what())) return next.clear();
    next.show_progress();
    next.template draw<kernel>();
  }

  // By the colours of what surfaces are made of.
  static opacity_test opacity(renderer* instance, const voxelfield& volume) {
    return test_of<&Voxels::density, &Voxels::columns_between>(
        instance, volume, [=](int, const clut_color& color) { return color.a > surface_alpha; });
  }

  // Tests voxels by is_opaque(row, color); what classes hide is not opaque in any case.
  template <auto Value, auto Columns, class IsOpaque>
  static opacity_test test_of(renderer* instance, const voxelfield& volume, IsOpaque&& is_opaque) {
    struct table {
      scene what = {};
      std::array<std::array<bool, 512>, 256> opaque = {};  // by class record and column
    };
    clut2d_reset(instance);
    const auto known = std::make_shared<table>();
    scene& what = known->what;
    what.instance = instance;
    what.volume = &volume;
    what.columns = clut2d_get(instance);
    what.byte_columns = find_byte_columns(instance->gwindow);
    if (!what.columns) return [](const voxel_block&, size_t, uint64_t*) {};
    const Voxels voxels(what);
    for (int record = 0; record < 256; ++record) {
      const int row = voxels.row_of(record) + (instance->flags & RENDERER_INVPAL ? 256 : 0);
      for (int column = 0; column < 512; ++column) {
        known->opaque[record][column] = !what.is_hidden(record) && is_opaque(row, what.color(row, column));
      }
    }
    return [known](const voxel_block& block, size_t row, uint64_t* bits) {
      scene here = known->what;
      here.norm = block.grey.data;
      here.classes = block.classes.data;
      here.depth = block.depth.data;
      if (!Voxels::has_fields(here)) return;
      const Voxels all(here);
      const uint16_t* const columns = (all.*Columns)();
      for (int x = 0; x < block.width; ++x) {
        const auto voxel = static_cast<ptrdiff_t>(row + x);
        const int column = columns[(all.*Value)(voxel)];
        bits[x / 64] |= uint64_t{known->opaque[all.record(voxel)][column]} << x % 64;
      }
    };
  }

  static int make_distances(cmdentry* row, cmd_context* context, char* args) {
    return make_surface_distances(row, context, args, opacity);
  }
  static constexpr cmdentry distance_command(const char* name) {
    return voxel_command(name, "Make distance information (accel)", make_distances);
  }
  static cmdentry gradient_command(const char* name) {
    cmdentry row;
    row.name = name;
    row.help = "Get/Set Gradient estimation distance (int>>16).";
    row.handler = tcp_cmd_integer;
    row.value = &settings.gradient_distance;
    row.maximum = 6553600;
    row.view_flags = VIEW_RERENDER;
    return row;
  }
  static cmdentry groove_command(const char* name) {
    cmdentry row;
    row.name = name;
    row.help = "Get/Set Groove depth (double).";
    row.handler = tcp_cmd_double;
    row.value = &settings.groove_depth;
    row.minimum = -1;
    row.maximum = 1;
    row.view_flags = VIEW_RERENDER;
    return row;
  }

 private:
  static inline lit_settings settings;
  struct kernel : lit_kernel<Voxels> {
    kernel(const scene& what, const camera& from) : lit_kernel<Voxels>(what, from, settings) {}
  };
};
