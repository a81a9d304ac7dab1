#include "gui/window_placement.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <vector>

#include "core/global_state.h"
#include "gui/widgets/anchor.h"
#include "gui/window.h"
#include "platform/ggiwmh.h"

namespace {

struct orient_letter {
  char letter;
  uint32_t bit;
};
constexpr orient_letter sides[] = {{'N', ORIENT_NORTH}, {'S', ORIENT_SOUTH}, {'W', ORIENT_WEST},
                                   {'E', ORIENT_EAST},  {'A', ORIENT_ABOVE}, {'B', ORIENT_BELOW}};
constexpr orient_letter edges[] = {
    {'N', ALIGN_NORTH}, {'S', ALIGN_SOUTH}, {'W', ALIGN_WEST}, {'E', ALIGN_EAST}, {'-', 0}};

template <size_t Count>
int read_letters(const char* text, const orient_letter (&letters)[Count]) {
  uint32_t bits = 0;
  for (; *text; ++text) {
    const int letter = toupper(static_cast<unsigned char>(*text));
    const auto* const found = std::ranges::find(letters, letter, &orient_letter::letter);
    if (found == std::end(letters)) return -1;
    bits |= found->bit;
  }
  return static_cast<int>(bits);
}

template <size_t Count>
void write_letters(uint32_t bits, const orient_letter (&letters)[Count], char* text) {
  for (const orient_letter& each : letters) {
    if (bits & each.bit) *text++ = each.letter;
  }
  *text = 0;
}

// Along one axis.
int aligned(int reference, int reference_size, int size, bool at_start, bool at_end) {
  if (at_start) return reference;
  if (at_end) return reference + reference_size - size;
  return reference + (reference_size - size) / 2;
}

widget_area frame_of(const window* which) { return {which->x, which->y, which->width, which->height}; }

void place(window* which, std::vector<window*>* placed) {
  placed->push_back(which);
  if (which->x == window_unplaced && which->y == window_unplaced) {
    ggiWmhGetPos(which->visual, &which->x, &which->y);
  }
  window_move(which, which->x, which->y);
  const window_gap gap = {global_config.window_border_x, global_config.window_border_y};
  for (window* each = windowroot; each; each = each->next) {
    if (std::ranges::find(*placed, each) != placed->end()) continue;
    const bool carries = which->orient_ref == each;
    if (!carries && each->orient_ref != which) continue;
    const widget_area where = window_geometry_align(frame_of(which), frame_of(each),
                                                    carries ? which->orient : each->orient, carries, gap);
    each->x = where.x;
    each->y = where.y;
    place(each, placed);
  }
  if ((which->orient & (ORIENT_ABOVE | ORIENT_BELOW)) == ORIENT_BELOW) window_lower(which);
}

}  // namespace

int window_relorient_parse_pos_string(const char* text) { return read_letters(text, sides); }

int window_relorient_parse_align_string(const char* text) {
  return *text ? read_letters(text, edges) : ALIGN_WEST | ALIGN_NORTH;
}

void window_relorient_get_pos_string(uint32_t bits, char* text) { write_letters(bits, sides, text); }

void window_relorient_get_align_string(uint32_t bits, char* text) { write_letters(bits, edges, text); }

widget_area window_geometry_align(const widget_area& reference, const widget_area& own, uint32_t bits,
                                  bool inverse, const window_gap& gap) {
  widget_area to = own;
  to.x = aligned(reference.x, reference.width, own.width, bits & ALIGN_WEST, bits & ALIGN_EAST);
  to.y = aligned(reference.y, reference.height, own.height, bits & ALIGN_NORTH, bits & ALIGN_SOUTH);
  const uint32_t across = bits & (ORIENT_WEST | ORIENT_EAST), along = bits & (ORIENT_NORTH | ORIENT_SOUTH);
  if (across == ORIENT_WEST || across == ORIENT_EAST) {
    const bool before = (across == ORIENT_WEST) != inverse;
    to.x = before ? reference.x - gap.x - own.width : reference.right() + gap.x;
  }
  if (along == ORIENT_NORTH || along == ORIENT_SOUTH) {
    const bool before = (along == ORIENT_NORTH) != inverse;
    to.y = before ? reference.y - gap.y - own.height : reference.bottom() + gap.y;
  }
  return to;
}

void window_reorient(window* which) {
  std::vector<window*> placed;
  if (which || (which = windowroot)) place(which, &placed);
}

int window_attach_widget(window* which, const char* name, ggi_widget* widget, int x, int y, int width,
                         int height, int focus) {
  if (!which || window_alloc_visualanchor_if_needed(which) < 0) return 1;
  widget->wish = {x, y, width, height};
  if (name && *name) widget->name = name;
  if (ggiWidgetLinkChild(which->root, -1, widget) != 0) return 1;
  if (focus) ggiWidgetFocus(widget);
  return 0;
}

int window_detach_widget(window* which, ggi_widget* widget) {
  return which->root && widget->parent() == which->root ? ggiWidgetUnlinkChild(widget) : 1;
}

ggi_widget* window_subarea_find_by_name(const window* which, const char* name) {
  if (!which->root) return nullptr;
  const auto& all = which->root->children();
  const auto found =
      std::find_if(all.rbegin(), all.rend(), [=](ggi_widget* each) { return each->name == name; });
  return found == all.rend() ? nullptr : *found;
}

ggi_widget* window_subarea_find_by_position(const window* which, int x, int y) {
  if (!which->root) return nullptr;
  const auto& all = which->root->children();
  const auto found =
      std::find_if(all.rbegin(), all.rend(), [=](ggi_widget* each) { return each->covers(x, y); });
  return found == all.rend() ? nullptr : *found;
}

int window_subarea_zmove(window* which, ggi_widget* widget, int depth) {
  if (!which->root || widget->parent() != which->root) return 1;
  return ggiWidgetRestack(widget, depth);
}
