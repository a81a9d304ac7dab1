#include "modules/renderer_common/leaps.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/renderer_common/leaps.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#include "modules/renderer_common/between_voxels-inl.h"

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

using namespace between_voxels::HWY_NAMESPACE;
using choice = hn::Mask<decltype(tag)>;

// Among parts of 1 << Bits voxels; 0 for rays that are done.
template <int Bits>
static HWY_INLINE ints part_of(const place& at, const block_size& size, choice moving) {
  const ints row = hn::Set(tag, size.width), slice = hn::Set(tag, size.width * size.height);
  const ints y = hn::Mul(hn::ShiftRight<16 + Bits>(at.y), row),
             z = hn::Mul(hn::ShiftRight<16 + Bits>(at.z), slice);
  return hn::IfThenElseZero(moving, hn::Add(hn::ShiftRight<16 + Bits>(at.x), hn::Add(y, z)));
}

// Each ray takes as many steps as steps_at(place, moving) says, until that is 0 or the ray leaves the box.
template <class Steps>
static HWY_INLINE void go(const scene& what, ray_lanes& rays, const Steps& steps_at) {
  // Negative when it is.
  const auto outside = [](ints place, int32_t from, int32_t room) HWY_ATTR {
    const ints way = hn::Sub(place, hn::Set(tag, from));
    return hn::Or(way, hn::Sub(hn::Set(tag, room - 1), way));
  };
  for (bool some = true; some;) {
    some = false;
    for (int i = 0; i < lanes; i += static_cast<int>(hn::Lanes(tag))) {
      const choice moving = hn::Lt(hn::Load(tag, rays.moving + i), hn::Zero(tag));
      if (hn::AllFalse(tag, moving)) continue;
      some = true;
      place at = {hn::Load(tag, rays.x + i), hn::Load(tag, rays.y + i), hn::Load(tag, rays.z + i)};
      const ints steps = hn::IfThenElseZero(moving, steps_at(at, moving));
      at.x = hn::Add(at.x, hn::Mul(hn::Load(tag, rays.step_x + i), steps));
      at.y = hn::Add(at.y, hn::Mul(hn::Load(tag, rays.step_y + i), steps));
      at.z = hn::Add(at.z, hn::Mul(hn::Load(tag, rays.step_z + i), steps));
      hn::Store(at.x, tag, rays.x + i);
      hn::Store(at.y, tag, rays.y + i);
      hn::Store(at.z, tag, rays.z + i);
      const ints left = hn::Or(
          outside(at.x, what.corner.x, what.extent.x),
          hn::Or(outside(at.y, what.corner.y, what.extent.y), outside(at.z, what.corner.z, what.extent.z)));
      const choice going = hn::AndNot(hn::Lt(left, hn::Zero(tag)), hn::Gt(steps, hn::Zero(tag)));
      hn::Store(hn::VecFromMask(tag, going), tag, rays.moving + i);
    }
  }
}

// Those that shall stay short of something stop where so small a distance is near.
static void leap(const scene& what, int short_of, ray_lanes& rays) {
  const depth_leaps& leaps = *what.by_depth;
  const field_reader<1> least({leaps.least.data(), 1, 0, 0xff}, leaps.least.size());
  const auto last_zeros = static_cast<int32_t>(leaps.zeros.size() * sizeof(uint64_t) - 4);
  const ints one = hn::Set(tag, 1);
  const auto in_block = [&](ints place) HWY_ATTR {
    return hn::And(hn::ShiftRight<16>(place), hn::Set(tag, depth_leaps::block_edge - 1));
  };
  go(what, rays, [&](const place& at, choice moving) HWY_ATTR {
    const ints block = part_of<depth_leaps::block_bits>(at, leaps.size, moving);
    const ints distance = hn::BitCast(tag, least.at(block));
    const choice near = hn::And(moving, hn::Lt(distance, hn::Set(tag, short_of + 1)));
    choice done = near;
    if (short_of == 0 && !hn::AllFalse(tag, near)) {
      const ints row = hn::Add(hn::ShiftLeft<2>(in_block(at.z)), in_block(at.y));  // four bits each
      const ints byte = hn::Add(hn::ShiftLeft<3>(block), hn::ShiftRight<1>(row));
      const ints bit = hn::Add(hn::ShiftLeft<2>(hn::And(row, one)), in_block(at.x));
      const ints zeros = hn::BitCast(tag, load(leaps.zeros.data(), byte, last_zeros));
      done = hn::And(near, hn::Eq(hn::And(hn::Shr(zeros, bit), one), one));
    }
    return hn::IfThenZeroElse(done, hn::Max(hn::Sub(distance, hn::Set(tag, short_of)), one));
  });
}

template <int Bytes>
static void search(const scene& what, const value_search& of, ray_lanes& rays) {
  const field_reader<Bytes> values(of.values, static_cast<size_t>(what.slice) * what.size[2]);
  const field_reader<1> leaps({of.empty.values.data(), 1, 0, 0xff}, of.empty.values.size());
  const ints first = hn::Set(tag, of.first), last = hn::Set(tag, of.last);
  go(what, rays, [&](const place& at, choice moving) HWY_ATTR {
    const ints steps = hn::BitCast(tag, leaps.at(part_of<brick_bits>(at, of.empty.size, moving)));
    const choice looks = hn::And(moving, hn::Eq(steps, hn::Zero(tag)));
    if (hn::AllFalse(tag, looks)) return steps;
    const ints value = hn::BitCast(tag, interpolate(what, values, at));
    const choice other = hn::Or(hn::Lt(value, first), hn::Gt(value, last));
    return hn::IfThenElse(hn::And(looks, other), hn::Set(tag, 1), steps);
  });
}

static void find(const scene& what, const value_search& of, ray_lanes& rays) {
  of.values.element_bytes == 2 ? search<2>(what, of, rays) : search<1>(what, of, rays);
}

static void leave(const scene& what, const leap_table& empty, ray_lanes& rays) {
  const field_reader<1> leaps({empty.values.data(), 1, 0, 0xff}, empty.values.size());
  go(what, rays, [&](const place& at, choice moving) HWY_ATTR {
    return hn::BitCast(tag, leaps.at(part_of<brick_bits>(at, empty.size, moving)));
  });
}

}  // namespace leaps::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace leaps {
HWY_EXPORT(leap);
HWY_EXPORT(find);
HWY_EXPORT(leave);
}  // namespace leaps

// Moves rays by a function for all of them.
template <class Move>
static void move_together(std::span<ray> rays, const Move& move) {
  if (rays.empty()) return;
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
  move(together);
  for (size_t i = 0; i < rays.size(); ++i) {
    const rvox place = together.place(i);
    rays[i].leapt |= place != rays[i].position;
    rays[i].position = place;
  }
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
  // The blocks do not know which depths are no distances.
  const bool by_blocks = what.by_depth && rule.farthest == 255 && rule.short_of <= 1;
  if (by_blocks) {
    move_together(rays, [&](leaps::ray_lanes& all) {
      HWY_DYNAMIC_DISPATCH(leaps::leap)(what, rule.short_of, all);
    });
  }
  if (!by_blocks || rule.short_of > 0) leap_by_voxels(what, rays, rule);
}

void find_together(const scene& what, std::span<ray> rays, const value_search& of) {
  move_together(rays, [&](leaps::ray_lanes& all) { HWY_DYNAMIC_DISPATCH(leaps::find)(what, of, all); });
}

void leave_together(const scene& what, std::span<ray> rays, const leap_table& empty) {
  if (!empty) return;
  move_together(rays, [&](leaps::ray_lanes& all) { HWY_DYNAMIC_DISPATCH(leaps::leave)(what, empty, all); });
}
#endif
