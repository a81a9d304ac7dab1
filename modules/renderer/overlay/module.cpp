// The renderer "Overlay": an empty layer, on which the widgets over a view draw.
#include "gui/widgets/control.h"
#include "modules/renderer_common/frame.h"
#include "modules/renderer_common/registration.h"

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

const module_table tables[] = {{"Overlay", &overlay_type}};

}  // namespace

ZT_RENDERER_MODULE(overlay, tables)
