// The mode "MAP" where nothing but the opacity of samples decides.
#pragma once

#include <algorithm>
#include <vector>

#include "modules/renderer_common/leaps.h"
#include "modules/renderer_common/lit_scene.h"
#include "modules/renderer_common/maximum_search.h"

// How opaque a sample is, by its colour and its class.
struct sample_opacity {
  uint16_t value = 0;
};
inline bool exceeds(sample_opacity a, sample_opacity b) { return a.value > b.value; }
inline sample_opacity larger(sample_opacity a, sample_opacity b) { return {std::max(a.value, b.value)}; }
inline sample_opacity part_of(sample_opacity a, int part, int whole) {
  return {static_cast<uint16_t>(a.value * part / whole)};
}
inline sample_opacity just_below(sample_opacity a) {
  return {static_cast<uint16_t>(a.value - (a.value > 0))};
}

template <class Voxels>
class most_opaque_search {
 public:
  static bool serves(const lit_scene& shared) {
    const auto usual = [](const clut_class& record) { return record.opacity <= 0xffff; };
    return shared.mode.helper == MAXIMUM && shared.reaches_all && !shared.what.has_cuts() &&
           std::ranges::all_of(shared.instance.classes, usual);
  }

  most_opaque_search(const lit_scene& shared, const Voxels& voxels, const brick_ranges& parts)
      : shared_(shared),
        voxels_(voxels),
        search_(strongest(parts)),
        empty_(leaps_around(parts, [&](const brick_range& part) {
          const value_span records = Voxels::records(part);
          return std::any_of(&shared.instance.classes[records.first],
                             &shared.instance.classes[records.last] + 1,
                             [](const clut_class& record) { return record.opacity != 0; });
        })) {}

  void trace(std::span<const ray> rays, rpix* pixels, rvox* hits) const {
    rvox place = rvox_novox;  // neighbours often see the same thing
    for (const ray& each : rays) {
      rpix* const pixel = &pixels[each.pixel];
      place = search_.find(
          shared_.what, each, place, [this](const rvox& at) { return look(at).strength; },
          [](const rvox&, int count, sample_opacity) { return (1U << count) - 1; });
      if (place != rvox_novox) {
        const auto [color, opacity, strength] = look(place);
        *pixel = {color.r, color.g, color.b, shown_alpha(all_light - static_cast<int>(opacity / 2)), 0};
        hits[each.pixel] = place;
      }
      pixel->depth = last_depth(each);
    }
  }

 private:
  struct sample {
    clut_color color;
    uint32_t opacity;  // of its class
    sample_opacity strength;
  };
  sample look(const rvox& at) const {
    const scene& what = shared_.what;
    const ptrdiff_t voxel = what.element(at);
    const int record = voxels_.record(voxel);
    if (shared_.instance.classes[record].opacity == 0) return {};
    const int row = shared_.row_of(voxels_, record);
    const int column = shared_.instance.finestep ? voxels_.columns_between()[voxels_.value_at(at)]
                                                 : voxels_.columns()[voxels_.value(voxel)];
    const clut_color& color = what.color(row, column);
    const uint32_t opacity = shared_.instance.classes[row].opacity;
    return {color, opacity, {static_cast<uint16_t>(color.a * opacity >> 16)}};
  }

  brick_table<sample_opacity> strongest(const brick_ranges& parts) const {
    const scene& what = shared_.what;
    std::vector<column_maxima<sample_opacity>> rows;
    for (int record = 0; record < 256; ++record) {
      const int row = shared_.row_of(voxels_, record);
      const bool visible = shared_.instance.classes[record].opacity != 0;
      const uint32_t opacity = visible ? shared_.instance.classes[row].opacity : 0;
      rows.emplace_back([&](int column) {
        return sample_opacity{static_cast<uint16_t>(what.color(row, column).a * opacity >> 16)};
      });
    }
    return study_bricks(parts, [&](const brick_range& part) {
      const auto [first, last] = lit_scene::columns_of(voxels_, part, shared_.instance.finestep != 0);
      const value_span records = Voxels::records(part);
      sample_opacity result;
      for (int i = records.first; i <= records.last; ++i)
        result = larger(result, rows[i].between(first, last));
      return result;
    });
  }

  // Of the last voxel on the way that is visible at all.
  int32_t last_depth(const ray& start) const {
    const scene& what = shared_.what;
    const way_span way = what.way_through(empty_, start.position, start.step);
    for (int i = way.first + way.steps; i-- > way.first;) {
      const rvox at = moved(start.position, start.step, i);
      if (shared_.instance.classes[voxels_.record(what.element(at))].opacity != 0)
        return shared_.depth_of(at);
    }
    return no_depth;
  }

  const lit_scene& shared_;
  const Voxels& voxels_;
  const maximum_search<sample_opacity> search_;
  const leap_table empty_;  // around what is visible
};
