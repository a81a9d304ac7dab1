// Colour images become grey values, or classes with entries of the colour table.
//
// They hold red in "Class", green in the low and blue in the high byte of "Norm".
#include <array>
#include <climits>
#include <utility>
#include <vector>

#include "modules/command/tagtone/tagtone.h"
#include "view/renderer.h"

namespace {

struct color {
  int r, g, b;
};

color color_at(const voxel_row& at, int x) { return {at.classes[x], at.grey[x] & 255, at.grey[x] >> 8}; }

// The colours that classes have in a renderer's table.
class palette {
 public:
  struct entry {
    color shown;
    uint8_t owner;    // class
    uint16_t column;  // grey value
  };

  palette(const renderer& instance, uint32_t classes) {
    std::vector<bool> known(1 << 24);  // of equal colours the first one is taken
    for (int owner = 0; owner < 256; ++owner) {
      if (!(sets[owner] & classes)) continue;
      for (int column = 0; column < 512; ++column) {
        const clut_color& each = instance.clut[owner * 512 + column];
        const color shown = {each.r >> 8, each.g >> 8, each.b >> 8};
        const int number = shown.r << 16 | shown.g << 8 | shown.b;
        if (known[number]) continue;
        known[number] = true;
        by_green_[shown.g].push_back({shown, static_cast<uint8_t>(owner), static_cast<uint16_t>(column)});
      }
    }
  }

  // Looks at colours of the same green first, and goes on while a nearer one can come.
  const entry& nearest(const color& wanted) const {
    const entry* best = nullptr;
    int least = INT_MAX;
    const auto look = [&](int green) {
      if (green < 0 || green > 255) return;
      for (const entry& each : by_green_[green]) {
        const int r = wanted.r - each.shown.r, g = wanted.g - each.shown.g, b = wanted.b - each.shown.b;
        const int distance = r * r + g * g + b * b;
        if (distance > least || (best && distance == least && !before(each, *best))) continue;
        best = &each;
        least = distance;
      }
    };
    for (int away = 0; !best || away * away <= least; ++away) {
      look(wanted.g - away);
      look(wanted.g + away);
    }
    return *best;
  }

 private:
  static bool before(const entry& a, const entry& b) {
    return std::pair(a.owner, a.column) < std::pair(b.owner, b.column);
  }

  std::array<std::vector<entry>, 256> by_green_;
};

// Each voxel passes on what its colour misses to the next one in the row.
int map_row(const voxel_row& at, int width, const palette& colors) {
  color missed = {};
  for (int x = 0; x < width; ++x) {
    const color seen = color_at(at, x);
    const color wanted = {static_cast<int>(seen.r + 0.4 * missed.r),
                          static_cast<int>(seen.g + 0.4 * missed.g),
                          static_cast<int>(seen.b + 0.4 * missed.b)};
    const palette::entry& found = colors.nearest(wanted);
    at.grey[x] = found.column;
    at.classes[x] = found.owner;
    missed = {wanted.r - found.shown.r, wanted.g - found.shown.g, wanted.b - found.shown.b};
  }
  return width;
}

int64_t map_colors(voxel_call* call, const renderer& instance, uint32_t classes) {
  const palette colors(instance, classes);
  const int width = call->volume()->size[0];
  return call->each_row("MarkGC_FromRGB",
                        [&colors, width](const voxel_row& at) { return map_row(at, width, colors); });
}

}  // namespace

int mod_command_tagtone_markgc_fromrgb(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args);
  call.writes("Norm");
  call.writes("Class");
  call.current_view();
  const renderer* const instance = call.current_renderer();
  call.synopsis("([opts] classes)", call.optional);
  bool to_grey = false;
  while (call.range_options("g")) to_grey = true;

  int64_t count = 0;
  if (to_grey) {
    const auto target = static_cast<uint8_t>(call.int_in(0, 255, "target_class"));
    count = call.each_voxel("MarkGC_FromRGB", [=](const voxel_row& at, int x) {
      const color seen = color_at(at, x);
      at.grey[x] = static_cast<uint16_t>(76 * seen.r + 150 * seen.g + 29 * seen.b);
      at.classes[x] = target;
      return true;
    });
  } else {
    const uint32_t classes = args ? call.class_set("inputset") : call.class_set("inputset", SET_INPUT);
    call.drop_protected(classes);
    if (!call.answered()) count = map_colors(&call, *instance, classes);
  }
  if (count > 0) call.volume()->type = VOL_NORMAL;
  return call.voxels_changed(count);
}
