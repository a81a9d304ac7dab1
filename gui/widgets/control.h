// Messages that go to widgets by name, with their records: sender and answerer lie in different files.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "platform/ggi.h"

struct renderer;
struct view;

// "CLIPBOARD": for the widget that has the focus.
struct control_clipboard {
  enum { CUT, COPY, PASTE } action;
};

// "X-VUMeterUpdate": every meter of that name takes the level, 0 to 100.
struct control_meter {
  const char* name;
  int32_t level;
};

// "X-OverlayPrepare", without a record: the view's picture is about to be merged. Comes in the render context
// of the view; scripts may run. "X-OverlayRedraw": the picture is complete (no renderer), or that renderer
// has drawn.
struct control_overlay {
  ::view* view;
  ::renderer* renderer;
};
ZT_API void view_redraw_overlays(view* where, renderer* layer);  // sends it, if widgets show the view

// Bits of the masks below: which picture of an overlay image.
enum overlay_picture : int32_t { OVERLAY_NORMAL = 0x1, OVERLAY_HOVERED = 0x2, OVERLAY_DISABLED = 0x4 };

// "X-OverlayImageTint"
struct control_tint {
  int32_t mask;
  const ggi_color *tint, *modulation;
};

// "X-OverlayImageStampPNG" and "X-OverlayImageUnderlayPNG"
struct control_png {
  int32_t mask;
  const char* path;
};
