// The renderer "Overlay": an empty layer, on which the widgets over a view draw.
#include "language/module.h"
#include "gui/widgets/control.h"
#include "modules/renderer_common/frame.h"

ZT_MODULE(renderer, overlay);

namespace {

const char* const overlaymodes[] = {"Transp", "Opaque", nullptr};

void overlay_renderframe(view* where, renderer* instance, int quality) {
  frame next(where, instance, quality);
  if (!next.find_buffers()) return;
  next.clear();
  view_redraw_overlays(where, instance);
}

renderer_type overlay_type = {
    .name = "OVERLAY",
    .renderframe = overlay_renderframe,
    .modenames = overlaymodes,
};

void overlay_reregister() {
  renderer_register(nullptr, "Overlay", &overlay_type, overlay_reregister, 3, 500);
}

}  // namespace

int mod_renderer_overlay_init(void*) {
  if (!module_matches_host()) return 1;
  overlay_reregister();
  return 0;
}

int mod_renderer_overlay_exit(void*) {
  renderer_unregister(nullptr, "Overlay");
  return 0;
}
