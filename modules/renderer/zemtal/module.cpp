// The renderer "Zemtal": casts rays through marked volumes.
#include "commands/command_call.h"
#include "modules/renderer/zemtal/kernel.h"
#include "modules/renderer_common/frame.h"
#include "modules/renderer_common/overlay.h"
#include "modules/renderer_common/registration.h"
#include "net/position_bus.h"
#include "processing/distance.h"
#include "view/volumes_in_view.h"
#include "volume/reshape.h"

ZT_MODULE(renderer, zemtal);

namespace {

void baserender(view* where, renderer* instance, int quality) {
  frame next(where, instance, quality);
  if (!next.find_volume() || !next.what().norm || !next.find_buffers()) return;
  next.draw<raycast_kernel>();
}

void render_postprocess_raycast(view* where, renderer* instance) {
  const cast_helper helper = about_mode<raycast_rows>(instance->rendermodenum).helper;
  if (helper == SIMPLE_RELIEF) postprocess_lr_field(where, instance, postprocess_zsh_simple);
  if (helper == RELIEF) postprocess_lr_field(where, instance, postprocess_zsh);
  postprocess_generic_renderer(where, instance);
}

// Marks what the renderer shows; -o keeps the marks that are there, -d makes distances of them.
int render_renderer_makedist_zemtal(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts])", command_call::optional);
  voxelfield* const volume = call.current_volume();
  renderer* const instance = call.current_renderer();
  if (!call.answered()) voxel_allocate_depth(volume);
  bool clear_only = false, distances = false;
  while (const char option = call.option("od")) (option == 'o' ? clear_only : distances) = true;
  if (call.answered()) return 0;
  voxel_recalc_hide(volume, instance, clear_only);
  if (distances) voxel_distances_make(volume, nullptr, nullptr);
  volume->changed |= VOLUME_CHANGED;
  return call.ok();
}

cmdentry zemtal_commands[] = {
    {.name = "RENDERER_MAKEDIST",
     .help = "Make distance field for the currently active renderer ([opts])",
     .handler = render_renderer_makedist_zemtal},
    {},
};

renderer_type zemtal_type = {
    .name = "Zemtal",
    .renderframe = baserender,
    .postprocess = render_postprocess_raycast,
    .drawoverlay = render_draw_overlay,
    .bus_send = bus_send_default,
    .bus_receive = bus_receive_default,
    .modenames = raycast_modes,
};

const module_table tables[] = {
    {"Zemtal", &zemtal_type},
    {"zemtal renderer commands", zemtal_commands, &zemtal_type.bindings.command},
};

}  // namespace

ZT_RENDERER_MODULE(zemtal, tables)
