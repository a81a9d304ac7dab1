#include "platform/ggiwmh.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "platform/visual.h"

static std::optional<std::string> texts[2];  // by ggi_clipboard

void ggiWmhSetTitle(ggi_visual* visual, const char* title) { visual->title = title; }

void ggiWmhMove(ggi_visual* visual, int x, int y) {
  visual->x = x;
  visual->y = y;
}

void ggiWmhGetPos(const ggi_visual* visual, int* x, int* y) {
  *x = visual->x;
  *y = visual->y;
}

void ggiWmhZOrder(ggi_visual* visual, ggi_zorder order) { visual->order = order; }

void ggiWmhIconify(ggi_visual* visual, int iconify) { visual->iconified = iconify != 0; }

void ggiWmhMaximize(ggi_visual* visual) { visual->maximized = true; }

void ggiWmhClipboardAdd(ggi_visual*, ggi_clipboard which, const char* text) { texts[which] = text; }

int ggiWmhClipboardGet(const ggi_visual*, ggi_clipboard which, char* buffer, int size) {
  if (!texts[which] || size < 1) return -1;
  const size_t length = std::min(texts[which]->size(), size_t(size) - 1);
  memcpy(buffer, texts[which]->data(), length);
  buffer[length] = 0;
  return static_cast<int>(length);
}
