#include "gui/start_picture.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "core/file_access.h"
#include "core/paths.h"
#include "gui/widgets/anchor.h"
#include "gui/widgets/stock.h"
#include "gui/window.h"
#include "images/colorframe.h"

static ggi_colorframe* read_picture(const std::string& path) {
  switch (path.empty() ? MAGIC_ERROR : getmagic(path.c_str())) {
    case MAGIC_PNG:
      return ggi_colorframe_read_png(path.c_str());
    case MAGIC_PPM:
      return ggi_colorframe_read_ppm(path.c_str());
    default:
      return nullptr;
  }
}

static void fit_to(ggi_visual* visual, const ggi_colorframe* picture) {
  window* const shown = window_find_by_vis(visual);
  const int error = shown ? window_resize(shown, picture->width, picture->height)
                          : ggiSetMode(visual, picture->width, picture->height);
  if (error) fputs("Can't resize", stderr);
}

// Start scripts may ask something in the window: their dialogs lie over the picture.
static void keep_below_widgets(window* where, ggi_colorframe* picture) {
  std::for_each_n(picture->pixels, size_t(picture->width) * picture->height,
                  [](ggi_color& pixel) { pixel.a = 0xffff; });
  window_alloc_visualanchor_if_needed(where);
  ggiWidgetLinkChild(where->root, -1, ggiWidgetCreateImage(picture, nullptr));
}

int intro_load(ggi_visual* visual, const char* name, int set_mode) {
  for (const std::string wanted : {name, "start"}) {
    for (const char* ending : {".png", ".ppm"}) {
      ggi_colorframe* const picture = read_picture(find_shared_file("images/" + wanted + ending));
      if (!picture) continue;
      if (set_mode) fit_to(visual, picture);
      ggi_colorframe_put(visual, 0, 0, picture);
      if (window* const shown = window_find_by_vis(visual)) {
        keep_below_widgets(shown, picture);
      } else {
        ggi_colorframe_free(picture);
      }
      return 0;
    }
  }
  return 1;
}
