// The renderer "Zemtal": casts rays through marked volumes.
#include "core/module.h"
#include "core/command.h"
#include "modules/renderer/zemtal/kernel.h"
#include "modules/renderer_common/frame.h"
#include "net/position_bus.h"

ZT_MODULE(renderer, zemtal);

namespace {

void baserender(view* where, renderer* instance, int quality) {
  frame next(where, instance, quality);
  if (!next.find_volume() || !next.what().norm || !next.find_buffers()) return;
  next.draw<raycast_kernel>();
}

void render_postprocess_raycast(view* where, renderer* instance) {
  const int mode = instance->rendermodenum;
  if (mode == CAST_ZSH) postprocess_lr_field(where, instance, postprocess_zsh_simple);
  if (mode == CAST_ZSH2) postprocess_lr_field(where, instance, postprocess_zsh);
  postprocess_generic_renderer(where, instance);
}

renderer_type zemtal_type = {
    .name = "Zemtal",
    .renderframe = baserender,
    .postprocess = render_postprocess_raycast,
    .bus_send = bus_send_default,
    .bus_receive = bus_receive_default,
    .modenames = raycast_modes,
};

}  // namespace

int mod_renderer_zemtal_init(void*) {
  if (!module_matches_host()) return 1;
  return renderer_register(nullptr, "Zemtal", &zemtal_type, nullptr, 3, 500);
}

int mod_renderer_zemtal_exit(void*) { return renderer_unregister(nullptr, "Zemtal"); }
