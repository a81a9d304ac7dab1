#include "gui/start_picture.h"

#include <cstdio>
#include <string>

#include "core/file_access.h"
#include "core/paths.h"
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

int intro_load(ggi_visual* visual, const char* name, int set_mode) {
  for (const std::string wanted : {name, "start"}) {
    for (const char* ending : {".png", ".ppm"}) {
      ggi_colorframe* const picture = read_picture(find_shared_file("images/" + wanted + ending));
      if (!picture) continue;
      if (set_mode) fit_to(visual, picture);
      ggi_colorframe_put(visual, 0, 0, picture);
      ggi_colorframe_free(picture);
      return 0;
    }
  }
  return 1;
}
