#include "platform/ggiwmh.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "platform/visual.h"

static std::optional<std::string> texts[2];  // by ggi_clipboard, as long as there is no screen

void ggiWmhSetTitle(ggi_visual* visual, const char* title) {
  visual->title = title;
  if (visual->screen) visual->screen->set_title(title);
}

void ggiWmhMove(ggi_visual* visual, int x, int y) {
  visual->x = x;
  visual->y = y;
  if (visual->screen) visual->screen->move(x, y);
}

void ggiWmhGetPos(const ggi_visual* visual, int* x, int* y) {
  *x = visual->x;
  *y = visual->y;
  if (visual->screen) visual->screen->get_position(x, y);
}

void ggiWmhZOrder(ggi_visual* visual, ggi_zorder order) {
  visual->order = order;
  if (visual->screen) visual->screen->stack(order);
}

void ggiWmhIconify(ggi_visual* visual, int iconify) {
  visual->iconified = iconify != 0;
  if (visual->screen) visual->screen->iconify(iconify != 0);
}

void ggiWmhMaximize(ggi_visual* visual) {
  visual->maximized = true;
  if (visual->screen) visual->screen->maximize();
}

void ggiWmhClipboardAdd(ggi_visual*, ggi_clipboard which, const char* text) {
  if (screen_display* const screen = started_screen()) return screen->set_text(which, text);
  texts[which] = text;
}

int ggiWmhClipboardGet(const ggi_visual*, ggi_clipboard which, char* buffer, int size) {
  screen_display* const screen = started_screen();
  const std::optional<std::string> text = screen ? screen->get_text(which) : texts[which];
  if (!text || size < 1) return -1;
  const size_t length = std::min(text->size(), size_t(size) - 1);
  memcpy(buffer, text->data(), length);
  buffer[length] = 0;
  return static_cast<int>(length);
}
