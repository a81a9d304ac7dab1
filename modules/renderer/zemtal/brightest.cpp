#include "modules/renderer/zemtal/brightest.h"

#include <algorithm>
#include <bit>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/renderer/zemtal/brightest.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_RENDERER_BRIGHTEST_SHARED
#define ZEMTAL_RENDERER_BRIGHTEST_SHARED
namespace brightest {

struct voxel_colors {
  const uint16_t* norm;
  const uint8_t* classes;  // may be null
  uint32_t row, slice;
  const uint16_t* columns;
  const clut_color* colors;
};

// Of the first classes by the column of their grey value; all others have one colour.
inline int color_index(int kind, int column) {
  return kind < slice_classes ? kind * 512 + column : slice_classes * 512 + kind;
}

}  // namespace brightest
#endif

HWY_BEFORE_NAMESPACE();
namespace brightest::HWY_NAMESPACE {

// Which of the next samples of a ray exceed a colour. The first and the last loop are plain, for the compiler
// to vectorise.
static uint32_t exceeding(const voxel_colors& of, const rvox& at, const rvox& step, const clut_color& found) {
  uint32_t voxel[samples_together], result = 0;
  uint64_t color[samples_together];
  for (uint32_t i = 0; i < samples_together; ++i) {
    const auto along = [i](int32_t from, int32_t way) {
      return (static_cast<uint32_t>(from) + i * way) >> 16;
    };
    voxel[i] = along(at.x, step.x) + along(at.y, step.y) * of.row + along(at.z, step.z) * of.slice;
  }
  for (int i = 0; i < samples_together; ++i) {
    const int kind = of.classes ? of.classes[voxel[i]] : 0;
    color[i] = std::bit_cast<uint64_t>(of.colors[color_index(kind, of.columns[of.norm[voxel[i]]])]);
  }
  const uint64_t red = found.r, green = found.g, blue = found.b;
  for (int i = 0; i < samples_together; ++i) {
    const bool more = ((color[i] & 0xffff) > red) | ((color[i] >> 16 & 0xffff) > green) |
                      ((color[i] >> 32 & 0xffff) > blue);
    result |= static_cast<uint32_t>(more) << i;
  }
  return result;
}

}  // namespace brightest::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace brightest {
HWY_EXPORT(exceeding);
}

bool brightest_search::serves(const raycast_scene& shared) {
  const scene& what = shared.what;
  const bool marks = std::any_of(what.overlay, what.overlay + 65536, [](uint8_t row) { return row != 0xff; });
  return shared.mode.helper == BRIGHTEST && shared.reaches_all && !marks && !what.has_cuts() &&
         !(shared.instance.flags & RENDERER_CUTBORDERS) && what.slice * what.size[2] <= UINT32_MAX;
}

brightest_search::brightest_search(const raycast_scene& shared, const brick_ranges& parts)
    : shared_(shared), colors_{}, search_(brightest(parts)) {}

brick_table<clut_color> brightest_search::brightest(const brick_ranges& parts) {
  const scene& what = shared_.what;
  for (int c = 0; c < 256; ++c) {
    if (!is_opaque(shared_.instance.classes[c])) continue;
    clut_color* const own = &colors_[brightest::color_index(c, 0)];
    if (c < slice_classes) {
      std::copy_n(&what.color(c, 0), 512, own);
    } else {
      *own = what.color(what.volume->classmap[c], flat_column);
    }
  }
  std::vector<column_maxima<clut_color>> greys;
  greys.reserve(slice_classes);
  for (int c = 0; c < slice_classes; ++c)
    greys.emplace_back([&](int column) { return colors_[brightest::color_index(c, column)]; });
  return study_bricks(parts, [&](const brick_range& part) {
    const auto [first, last] = std::minmax(what.columns[part.norm_min], what.columns[part.norm_max]);
    clut_color color = {};
    for (int c = part.class_min; c <= part.class_max; ++c) {
      color = larger(
          color, c < slice_classes ? greys[c].between(first, last) : colors_[brightest::color_index(c, 0)]);
    }
    return color;
  });
}

void brightest_search::trace(std::span<const ray> rays, rpix* pixels, rvox* hits) const {
  const scene& what = shared_.what;
  const auto color_at = [&](const rvox& at) -> const clut_color& {
    const ptrdiff_t voxel = what.element(at);
    return colors_[brightest::color_index(shared_.class_of(voxel), what.columns[what.norm[voxel]])];
  };
  const brightest::voxel_colors all = {
      what.norm,    what.classes,  static_cast<uint32_t>(what.row), static_cast<uint32_t>(what.slice),
      what.columns, colors_.data()};
  rvox place = rvox_novox;  // neighbours often see the same thing
  for (const ray& each : rays) {
    place =
        search_.find(what, each, place, color_at, [&](const rvox& at, int count, const clut_color& found) {
          if (count < samples_together) return (1U << count) - 1;
          return HWY_DYNAMIC_DISPATCH(brightest::exceeding)(all, at, each.step, found);
        });
    if (place == rvox_novox) continue;
    const clut_color& color = color_at(place);
    pixels[each.pixel] = {color.r, color.g, color.b, color.a, shared_.depth_of(place)};
    hits[each.pixel] = place;
  }
}
#endif
