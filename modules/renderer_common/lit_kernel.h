// The kernel of the renderers that find surfaces between voxels. In which fields they look is up to a policy:
//
//   struct my_voxels {
//     static constexpr int farthest_leap = 255;  // what "Depth" values above it say is no distance
//     explicit my_voxels(const scene& what);
//     static bool has_fields(const scene& what);    // else there is no picture
//     int record(ptrdiff_t voxel) const;            // of the class records: is it shown, and how is it cut?
//     int row_of(int record) const;                 // of the colour table
//     uint32_t value(ptrdiff_t voxel) const;
//     uint32_t value_at(const rvox& place) const;   // what surfaces are made of, between voxels
//     const T* densities() const;                   // the same at the voxels, as bytes or 16 bits
//     uint32_t density(ptrdiff_t voxel) const;      // one of them
//     const uint16_t* columns() const;              // of the colour table, by value
//     const uint16_t* columns_between() const;      // by value_at and density
//     clut_color packed_color(ptrdiff_t voxel) const;  // what the mode "RGB" shows
//     cloud_fields clouds() const;                  // may be missing: where all these numbers come from
//     // What can occur in a part of the volume.
//     static value_span records(const brick_range& part);
//     static value_span values(const brick_range& part);
//     static value_span values_between(const brick_range& part);
//   };
#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "modules/renderer_common/leaps.h"
#include "modules/renderer_common/lit_clouds.h"
#include "modules/renderer_common/lit_maximum.h"
#include "modules/renderer_common/lit_ray.h"
#include "modules/renderer_common/lit_scene.h"

template <class Voxels>
class lit_kernel {
 public:
  lit_kernel(const scene& what, const camera& from, const lit_settings& settings)
      : shared_(what, from, settings), voxels_(what) {}

  void study(const brick_ranges& parts);
  void trace(std::span<ray> rays, rpix* pixels, rvox* hits) const;

 private:
  const lit_scene shared_;
  const Voxels voxels_;
  leap_table empty_;
  std::optional<most_opaque_search<Voxels>> most_opaque_;
  std::optional<lit_clouds> clouds_;
  std::optional<value_search> surfaces_;
};

template <class Voxels>
void lit_kernel<Voxels>::study(const brick_ranges& parts) {
  const scene& what = shared_.what;
  if (most_opaque_search<Voxels>::serves(shared_)) {
    most_opaque_.emplace(shared_, voxels_, parts);
    return;
  }
  const lit_search looks_for = shared_.mode.looks_for;
  const bool surfaces = looks_for == OPAQUE_COLORS, by_value = looks_for == LARGE_VALUES;
  const bool between = surfaces || shared_.instance.finestep != 0;
  const int least_alpha = surfaces ? surface_alpha + 1 : looks_for == VISIBLE_COLORS ? 1 : 0;

  // For each class record the colours that show something, counted up to each column.
  std::vector<std::array<uint16_t, 513>> counts(256);
  for (int record = 0; record < 256; ++record) {
    const int row = shared_.row_of(voxels_, record);
    for (int column = 0; column < 512; ++column) {
      const bool shown = !what.is_hidden(record) && (by_value || what.color(row, column).a >= least_alpha);
      counts[record][column + 1] = static_cast<uint16_t>(counts[record][column] + shown);
    }
  }
  empty_ = leaps_around(parts, [&](const brick_range& part) {
    if (by_value && static_cast<uint32_t>(Voxels::values_between(part).last) <= surface_value) return false;
    const auto [first, last] = lit_scene::columns_of(voxels_, part, between);
    const value_span records = Voxels::records(part);
    return std::any_of(
        &counts[records.first], &counts[records.last] + 1,
        [first = first, last = last](const auto& count) { return count[last + 1] != count[first]; });
  });
  if constexpr (requires { voxels_.clouds(); }) {
    if ((surfaces || by_value) && serves_many_places(what)) {
      std::array<bool, 512> shows = {};
      for (int column = 0; column < 512; ++column) {
        shows[column] = std::ranges::any_of(
            counts, [=](const auto& count) { return count[column + 1] != count[column]; });
      }
      const number_field values = voxels_.clouds().between;
      const auto is_surface = [&](int value) {
        return by_value ? value > static_cast<int>(surface_value) : shows[voxels_.columns_between()[value]];
      };
      int first = 0, last = static_cast<int>(values.mask);
      while (first < last && !is_surface(first)) ++first;
      while (first < last && !is_surface(last)) --last;
      surfaces_.emplace(value_search{values, first, last, empty_});
    }
    if (!lit_clouds::serves(shared_)) return;
    std::array<int, 256> rows;
    for (int record = 0; record < 256; ++record) rows[record] = shared_.row_of(voxels_, record);
    const uint16_t* const columns = between ? voxels_.columns_between() : voxels_.columns();
    clouds_.emplace(shared_, voxels_.clouds(), rows, columns, empty_);
  }
}

// Everything in one function, so that a ray lives in registers.
template <class Voxels, size_t Mode>
[[gnu::flatten]] void trace_lit_ray(const lit_scene& shared, const Voxels& voxels, const leap_table& empty,
                                    const ray& start, rpix* pixel, rvox* hit) {
  lit_ray<Voxels> each(shared, voxels, empty, start, pixel, hit);
  each.template run<Mode>();
}
template <class Voxels, size_t... Mode>
constexpr auto lit_ray_tracers(std::index_sequence<Mode...>) {
  return std::array{trace_lit_ray<Voxels, Mode>...};
}

template <class Voxels>
void lit_kernel<Voxels>::trace(std::span<ray> rays, rpix* pixels, rvox* hits) const {
  static constexpr std::array modes = lit_ray_tracers<Voxels>(mode_numbers<lit_modes>);
  const scene& what = shared_.what;
  size_t count = 0;
  for (const ray& each : rays) {
    rays[count] = each;
    if (shared_.instance.flags & RENDERER_DITHERDEPTH) rays[count].position = dithered(each);
    if (!what.holds(rays[count].position)) continue;
    if (what.distances) hits[each.pixel].x = reached;
    ++count;
  }
  rays = rays.first(count);
  if (what.distances) leap_together(what, rays, {.farthest = Voxels::farthest_leap});
  if (most_opaque_) return most_opaque_->trace(rays, pixels, hits);
  if (clouds_) {
    leave_together(what, rays, empty_);
    // The memory of all rays comes while the first ones go on.
    size_t left = 0;
    for (const ray& each : rays) {
      if (!what.holds(each.position)) continue;
      rays[left] = each;
      clouds_->expect(rays[left++].position);
    }
    return some_at_once(rays.first(left), [&](auto some) { clouds_->trace(some, pixels, hits); });
  }
  if (!shared_.mode.name) return;  // there is no such mode
  if (surfaces_) find_together(what, rays, *surfaces_);
  const auto trace_one = modes[shared_.mode_number];
  for (const ray& each : rays) {
    if (!what.holds(each.position)) continue;
    trace_one(shared_, voxels_, empty_, each, &pixels[each.pixel], &hits[each.pixel]);
  }
}
