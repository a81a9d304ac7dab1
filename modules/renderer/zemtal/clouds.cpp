#include "modules/renderer/zemtal/clouds.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/renderer/zemtal/clouds.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_RENDERER_CLOUDS_SHARED
#define ZEMTAL_RENDERER_CLOUDS_SHARED
namespace clouds {

constexpr int lanes = rays_together;
using lane_values = int32_t[lanes];

// Rays that take each step together. One whose way is done stays where it is.
struct ray_lanes {
  alignas(64) lane_values x, y, z, step_x, step_y, step_z;
  alignas(64) lane_values steps;  // to the last brick that shows something
  alignas(64) lane_values light;  // left of 0x8000
  alignas(64) lane_values r, g, b, a, depth;
  alignas(64) lane_values hit_x, hit_y, hit_z;
};

struct cloud_scene {
  const uint8_t* classes;
  const uint16_t* norm;
  const uint8_t* percents;
  const cloud_tracer::class_look* looks;
  int32_t row, slice;
  rvox depth_of_step;  // 16.16
  int32_t eye_depth;
  int32_t fading;
};

}  // namespace clouds
#endif

HWY_BEFORE_NAMESPACE();
namespace clouds::HWY_NAMESPACE {

// The loops over the lanes are plain, for the compiler to vectorise.
static void go(const cloud_scene& s, ray_lanes& rays) {
  constexpr int32_t no_light = 255;
  for (;;) {
    alignas(64) lane_values voxel, weight, r, g, b, a;
    int32_t moving = 0;
    for (int i = 0; i < lanes; ++i) {
      voxel[i] = (rays.x[i] >> 16) + (rays.y[i] >> 16) * s.row + (rays.z[i] >> 16) * s.slice;
      moving |= rays.steps[i] > 0;
    }
    if (!moving) return;
    for (int i = 0; i < lanes; ++i) {
      const cloud_tracer::class_look& look = s.looks[s.classes ? s.classes[voxel[i]] : 0];
      weight[i] = static_cast<int32_t>(s.percents[s.norm[voxel[i]]] * look.opacity >> 16);
      r[i] = static_cast<int32_t>(look.r);
      g[i] = static_cast<int32_t>(look.g);
      b[i] = static_cast<int32_t>(look.b);
      a[i] = static_cast<int32_t>(look.a);
    }
    for (int i = 0; i < lanes; ++i) {
      const int32_t own = rays.steps[i] > 0 ? weight[i] : 0;
      const int32_t x = rays.x[i] >> 16, y = rays.y[i] >> 16, z = rays.z[i] >> 16;
      const int32_t product =
          x * s.depth_of_step.x + y * s.depth_of_step.y + z * s.depth_of_step.z - s.eye_depth;
      const int32_t along = product >> 8, depth = along < 0 ? -along : along;
      const int32_t faded = 65536 - (depth >> 8) * s.fading;
      const auto brightness = static_cast<uint32_t>(faded < 65536 ? faded : 65536);
      const auto share = static_cast<uint32_t>((rays.light[i] >> 7) * own);
      const auto brighter = [=](int32_t channel, int32_t color) {
        const uint32_t more = (static_cast<uint32_t>(color) * brightness >> 16) * share / 25600;
        const auto sum = static_cast<int32_t>(channel + more);
        return sum < 0xffff ? sum : 0xffff;
      };
      rays.r[i] = brighter(rays.r[i], r[i]);
      rays.g[i] = brighter(rays.g[i], g[i]);
      rays.b[i] = brighter(rays.b[i], b[i]);
      rays.light[i] -= static_cast<int32_t>(static_cast<uint32_t>(rays.light[i] * own + 99) / 100);
      const bool shown = own > 0;
      rays.a[i] = shown ? a[i] : rays.a[i];
      rays.depth[i] = shown ? depth : rays.depth[i];
      rays.hit_x[i] = shown ? rays.x[i] : rays.hit_x[i];
      rays.hit_y[i] = shown ? rays.y[i] : rays.hit_y[i];
      rays.hit_z[i] = shown ? rays.z[i] : rays.hit_z[i];
      const int32_t left = rays.light[i] > no_light ? rays.steps[i] - 1 : 0;
      const int32_t moves = left > 0 ? -1 : 0;
      rays.steps[i] = left;
      rays.x[i] += rays.step_x[i] & moves;
      rays.y[i] += rays.step_y[i] & moves;
      rays.z[i] += rays.step_z[i] & moves;
    }
  }
}

}  // namespace clouds::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace clouds {
HWY_EXPORT(go);
}

bool cloud_tracer::serves(const raycast_scene& shared) {
  const scene& what = shared.what;
  constexpr int32_t farthest = 1 << 23;  // whose products fit 32 bits
  return shared.mode.helper == CLOUD && shared.reaches_all && shared.farthest < farthest &&
         shared.fading >= 0 && !what.has_cuts() && !(shared.instance.flags & RENDERER_CUTBORDERS) &&
         what.slice * what.size[2] <= INT32_MAX &&
         std::ranges::all_of(shared.instance.classes,
                             [](const auto& record) { return record.opacity <= 0xffff; });
}

cloud_tracer::cloud_tracer(const raycast_scene& shared, const brick_ranges& parts)
    : shared_(shared), looks_{}, percents_(65536) {
  const clut_class* const records = shared.instance.classes;
  for (int c = 0; c < 256; ++c) {
    const int row = shared.what.volume->classmap[c];
    const clut_color& color = shared.what.color(row, flat_column);
    if (records[c].opacity != 0) looks_[c] = {color.r, color.g, color.b, color.a, records[row].opacity};
  }
  for (int value = 0; value < 65536; ++value)
    percents_[value] = static_cast<uint8_t>(shared.percent_of(value));
  empty_ = leaps_around(parts, [&](const brick_range& part) {
    const uint32_t most = std::max(percents_[part.norm_min], percents_[part.norm_max]);
    return std::any_of(&looks_[part.class_min], &looks_[part.class_max] + 1,
                       [most](const class_look& look) { return look.opacity * most >= 65536; });
  });
}

void cloud_tracer::trace(std::span<const ray> rays, rpix* pixels, rvox* hits) const {
  const scene& what = shared_.what;
  clouds::ray_lanes together = {};
  for (size_t i = 0; i < rays.size(); ++i) {
    const ray& each = rays[i];
    const way_span way = what.way_through(empty_, each.position, each.step);
    const rvox first = moved(each.position, each.step, way.first);
    together.hit_x[i] = rvox_novox.x;
    if (way.steps <= 0) continue;
    together.x[i] = first.x;
    together.y[i] = first.y;
    together.z[i] = first.z;
    together.step_x[i] = each.step.x;
    together.step_y[i] = each.step.y;
    together.step_z[i] = each.step.z;
    together.steps[i] = way.steps;
    together.light[i] = all_light;
  }
  const clouds::cloud_scene all = {what.classes,
                                   what.norm,
                                   percents_.data(),
                                   looks_.data(),
                                   static_cast<int32_t>(what.row),
                                   static_cast<int32_t>(what.slice),
                                   shared_.gauge().step(),
                                   static_cast<int32_t>(shared_.gauge().eye() >> 16),
                                   static_cast<int32_t>(shared_.fading)};
  HWY_DYNAMIC_DISPATCH(clouds::go)(all, together);
  for (size_t i = 0; i < rays.size(); ++i) {
    if (together.hit_x[i] == rvox_novox.x) continue;
    const int32_t light = together.light[i];
    const auto channel = [](int32_t value) { return static_cast<uint16_t>(value); };
    const uint16_t alpha = channel(light > 256 ? 65536 - 2 * light : together.a[i]);
    pixels[rays[i].pixel] = {channel(together.r[i]), channel(together.g[i]), channel(together.b[i]), alpha,
                             together.depth[i]};
    hits[rays[i].pixel] = {together.hit_x[i], together.hit_y[i], together.hit_z[i]};
  }
}
#endif
