#include "modules/renderer_common/overlay.h"

#include "gui/view_overlays.h"
#include "modules/renderer_common/lit_modes.h"

void render_postprocess(view* where, renderer* instance) {
  const lit_mode mode = about_mode<lit_modes>(instance->rendermodenum);
  if (mode.helper == RELIEF) postprocess_lr_field(where, instance, postprocess_zsh);
}

void render_draw_overlay(view* where, renderer*) {
  view_draw_infodata(where);
  view_draw_overlays(where);
  view_draw_box(where);
}

void render_draw_overlay_xy(view* where, renderer* instance) {
  if (!renderer_get_defaultfield(instance)) return;
  view_draw_infodata_basics(where);
  view_draw_infodata_mousemodes(where, 5, 23);
  view_draw_record(where);
  view_draw_configured(where);
  view_draw_overlays(where);
}
