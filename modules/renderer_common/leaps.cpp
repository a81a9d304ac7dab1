#include "modules/renderer_common/leaps.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/renderer_common/leaps.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_RENDERER_LEAPS_SHARED
#define ZEMTAL_RENDERER_LEAPS_SHARED
namespace leaps {

constexpr int lanes = rays_of_tile;
using lane_values = int32_t[lanes];

struct ray_lanes {
  alignas(64) lane_values x, y, z, step_x, step_y, step_z;
  alignas(64) lane_values moving;  // -1, or 0 for those that are done

  rvox place(int i) const { return {x[i], y[i], z[i]}; }
};

}  // namespace leaps
#endif

HWY_BEFORE_NAMESPACE();
namespace leaps::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

// Two short gathers take less time than a long one.
const hn::CappedTag<int32_t, 8> tag;
using ints = hn::Vec<decltype(tag)>;

// Those that shall stay short of something stop where so small a distance is near.
static void leap(const scene& what, int short_of, ray_lanes& rays) {
  constexpr int bits = 16 + depth_leaps::block_bits;
  const depth_leaps& leaps = *what.by_depth;
  const auto* const least = reinterpret_cast<const int32_t*>(leaps.least.data());
  const auto* const zeros = reinterpret_cast<const int32_t*>(leaps.zeros.data());
  const ints row = hn::Set(tag, leaps.size.width), slice = hn::Set(tag, leaps.size.width * leaps.size.height);
  const ints none = hn::Zero(tag), one = hn::Set(tag, 1);
  const auto gather = [&](const int32_t* from, ints byte, auto wanted)
                          HWY_ATTR { return hn::GatherOffset(tag, from, hn::IfThenElseZero(wanted, byte)); };
  const auto in_block = [&](ints place) HWY_ATTR {
    return hn::And(hn::ShiftRight<16>(place), hn::Set(tag, depth_leaps::block_edge - 1));
  };
  // Negative when it is.
  const auto outside = [](ints place, int32_t from, int32_t room) HWY_ATTR {
    const ints way = hn::Sub(place, hn::Set(tag, from));
    return hn::Or(way, hn::Sub(hn::Set(tag, room - 1), way));
  };
  for (bool some = true; some;) {
    some = false;
    for (int i = 0; i < lanes; i += static_cast<int>(hn::Lanes(tag))) {
      const auto moving = hn::Lt(hn::Load(tag, rays.moving + i), none);
      if (hn::AllFalse(tag, moving)) continue;
      some = true;
      ints x = hn::Load(tag, rays.x + i), y = hn::Load(tag, rays.y + i), z = hn::Load(tag, rays.z + i);
      const ints block = hn::Add(hn::ShiftRight<bits>(x), hn::Add(hn::Mul(hn::ShiftRight<bits>(y), row),
                                                                  hn::Mul(hn::ShiftRight<bits>(z), slice)));
      const ints distance = hn::And(gather(least, block, moving), hn::Set(tag, 255));
      const auto near = hn::And(moving, hn::Lt(distance, hn::Set(tag, short_of + 1)));
      auto done = near;
      if (short_of == 0 && !hn::AllFalse(tag, near)) {
        const ints row_in_block = hn::Add(hn::ShiftLeft<2>(in_block(z)), in_block(y));  // four bits each
        const ints byte = hn::Add(hn::ShiftLeft<3>(block), hn::ShiftRight<1>(row_in_block));
        const ints bit = hn::Add(hn::ShiftLeft<2>(hn::And(row_in_block, one)), in_block(x));
        done = hn::And(near, hn::Eq(hn::And(hn::Shr(gather(zeros, byte, near), bit), one), one));
      }
      const auto going = hn::AndNot(done, moving);
      const ints far = hn::Sub(distance, hn::Set(tag, short_of));
      const ints steps = hn::IfThenElseZero(going, hn::Max(far, one));
      x = hn::Add(x, hn::Mul(hn::Load(tag, rays.step_x + i), steps));
      y = hn::Add(y, hn::Mul(hn::Load(tag, rays.step_y + i), steps));
      z = hn::Add(z, hn::Mul(hn::Load(tag, rays.step_z + i), steps));
      hn::Store(x, tag, rays.x + i);
      hn::Store(y, tag, rays.y + i);
      hn::Store(z, tag, rays.z + i);
      const ints left =
          hn::Or(outside(x, what.corner.x, what.extent.x),
                 hn::Or(outside(y, what.corner.y, what.extent.y), outside(z, what.corner.z, what.extent.z)));
      hn::Store(hn::VecFromMask(tag, hn::AndNot(hn::Lt(left, none), going)), tag, rays.moving + i);
    }
  }
}

}  // namespace leaps::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace leaps {
HWY_EXPORT(leap);
}

// By the distances in the field itself.
static void leap_by_voxels(const scene& what, std::span<ray> rays, const leap_rule& rule) {
  ray* moving[rays_of_tile];
  size_t count = 0;
  for (ray& each : rays) {
    moving[count] = &each;
    count += what.holds(each.position);
  }
  while (count > 0) {
    size_t left = 0;
    for (size_t i = 0; i < count; ++i) {
      ray* const each = moving[i];
      const int distance = what.distances[what.element(each->position)], steps = distance - rule.short_of;
      if (steps <= 0 || distance > rule.farthest) continue;
      each->position = moved(each->position, each->step, steps);
      each->leapt = true;
      moving[left] = each;
      left += what.holds(each->position);
    }
    count = left;
  }
}

void leap_together(const scene& what, std::span<ray> rays, const leap_rule& rule) {
  if (rays.empty()) return;
  // The blocks do not know which depths are no distances.
  const bool by_blocks = what.by_depth && rule.farthest == 255 && rule.short_of <= 1;
  if (!by_blocks) return leap_by_voxels(what, rays, rule);
  leaps::ray_lanes together;
  for (size_t i = 0; i < leaps::lanes; ++i) {
    const ray& each = rays[std::min(i, rays.size() - 1)];
    together.x[i] = each.position.x;
    together.y[i] = each.position.y;
    together.z[i] = each.position.z;
    together.step_x[i] = each.step.x;
    together.step_y[i] = each.step.y;
    together.step_z[i] = each.step.z;
    together.moving[i] = i < rays.size() ? -1 : 0;
  }
  HWY_DYNAMIC_DISPATCH(leaps::leap)(what, rule.short_of, together);
  for (size_t i = 0; i < rays.size(); ++i) {
    const rvox place = together.place(i);
    rays[i].leapt |= place != rays[i].position;
    rays[i].position = place;
  }
  if (rule.short_of > 0) leap_by_voxels(what, rays, rule);
}
#endif
