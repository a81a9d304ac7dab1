#include "modules/renderer/zemtal/brightest.h"

#include <algorithm>

bool brightest_search::serves(const raycast_scene& shared) {
  const scene& what = shared.what;
  const bool marks = std::any_of(what.overlay, what.overlay + 65536, [](uint8_t row) { return row != 0xff; });
  return shared.instance.rendermodenum == CAST_MIP && shared.reaches_all && !marks && !what.has_cuts() &&
         !(shared.instance.flags & RENDERER_CUTBORDERS);
}

brightest_search::brightest_search(const raycast_scene& shared, const brick_ranges& parts)
    : shared_(shared), search_(brightest(parts)) {}

brick_table<clut_color> brightest_search::brightest(const brick_ranges& parts) {
  static constexpr clut_color black = {};
  const scene& what = shared_.what;
  std::vector<column_maxima<clut_color>> greys;
  greys.reserve(slice_classes);
  greys.reserve(slice_classes);
  for (int c = 0; c < slice_classes; ++c)
    greys.emplace_back([&](int column) { return what.color(c, column); });
  for (int c = 0; c < 256; ++c) {
    if (!is_opaque(shared_.instance.classes[c])) {
      looks_[c] = {&black, 0};
    } else if (c < slice_classes) {
      looks_[c] = {&what.color(c, 0), 0xffff};
    } else {
      looks_[c] = {&what.color(what.volume->classmap[c], flat_column), 0};
    }
  }
  return study_bricks(parts, [&](const brick_range& part) {
    const auto [first, last] = std::minmax(what.columns[part.norm_min], what.columns[part.norm_max]);
    clut_color color = {};
    for (int c = part.class_min; c <= part.class_max; ++c) {
      color = larger(color, looks_[c].columns ? greys[c].between(first, last) : *looks_[c].colors);
    }
    return color;
  });
}

void brightest_search::trace(const ray& start, rpix* pixel, rvox* hit) const {
  const scene& what = shared_.what;
  clut_color found = {};
  rvox place = rvox_novox;
  search_.walk(what, start, found, [&](const rvox& at) {
    const ptrdiff_t voxel = what.element(at);
    const class_look& look = looks_[shared_.class_of(voxel)];
    const clut_color& color = look.colors[what.columns[what.norm[voxel]] & look.columns];
    if (!exceeds(color, found)) return;
    found = color;
    place = at;
  });
  if (place == rvox_novox) return;
  *pixel = {found.r, found.g, found.b, found.a, shared_.depth_of(place)};
  *hit = place;
}
