#include <algorithm>
#include <bit>
#include <cstdlib>
#include <type_traits>

#include "modules/renderer_common/lit_clouds.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/renderer_common/lit_clouds.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#include "modules/renderer_common/slopes-inl.h"

#ifndef ZEMTAL_RENDERER_LIT_CLOUDS_SHARED
#define ZEMTAL_RENDERER_LIT_CLOUDS_SHARED
namespace clouds_between {

constexpr int lanes = rays_together;
using lane_values = int32_t[lanes];

// As slope_trail has it.
struct trail_lanes {
  alignas(64) lane_values x, y, z;
  alignas(64) float kept_x[lanes], kept_y[lanes], kept_z[lanes];
};

// Rays that take each step together. One whose way is done stays where it is.
struct ray_lanes {
  alignas(64) lane_values x, y, z, step_x, step_y, step_z;
  alignas(64) lane_values steps;  // inside the volume
  alignas(64) lane_values left;   // of all_light
  alignas(64) lane_values best;   // the largest share yet
  alignas(64) lane_values r, g, b;
  alignas(64) lane_values hit_x, hit_y, hit_z;  // the place that the pixel's depth belongs to
  alignas(64) lane_values last;                 // column of the colour table, -1 before there is one
  alignas(64) float light_x[lanes], light_y[lanes], light_z[lanes];
  trail_lanes trail;
};

struct cloud_scene {
  const lit_scene& shared;
  const cloud_fields& fields;
  const uint16_t* columns;
  const leap_table& empty;
  const lit_clouds::look* looks;
  const uint16_t* next_visible;
};

// In "IPIVR", where samples count that show nothing, too. No opacity that serves() lets through has this bit.
constexpr uint32_t hidden_record = 1U << 31;

// All colours between those of two samples of some rays.
struct color_spans {
  alignas(64) int32_t first_color[lanes], from[lanes], to[lanes];
  alignas(64) uint32_t opacity[lanes];
  alignas(64) uint32_t r[lanes], g[lanes], b[lanes], taken[lanes];  // what they add, and the light for it
};

}  // namespace clouds_between
#endif

HWY_BEFORE_NAMESPACE();
namespace clouds_between::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

using namespace between_voxels::HWY_NAMESPACE;

const hn::Repartition<double, decltype(tag)> real_tag;
using reals = hn::Vec<decltype(real_tag)>;
using few_ints = hn::Vec<decltype(narrow_tag)>;  // as many as there are reals

template <class T>
static slopes slopes_at(const cloud_scene& s, const place& at, uint32_t places) {
  const auto* const densities = static_cast<const T*>(s.fields.between.data);
#if HWY_TARGET != HWY_SCALAR
  if (s.shared.settings.gradient_distance == one_voxel) {
    return s.shared.instance.finestep == 0
               ? slopes_between_voxels<true>(s.shared.what, densities, at, places)
               : slopes_between_voxels<false>(s.shared.what, densities, at, places);
  }
#endif
  alignas(64) int32_t from[3][lanes];
  alignas(64) float found[3][lanes] = {};
  hn::Store(at.x, tag, from[0]);
  hn::Store(at.y, tag, from[1]);
  hn::Store(at.z, tag, from[2]);
  for (; places != 0; places &= places - 1) {
    const int i = std::countr_zero(places);
    const slope here = s.shared.slope_at(densities, {from[0][i], from[1][i], from[2][i]});
    found[0][i] = here.x;
    found[1][i] = here.y;
    found[2][i] = here.z;
  }
  return {hn::Load(float_tag, found[0]), hn::Load(float_tag, found[1]), hn::Load(float_tag, found[2])};
}

// How much darker the samples are than their colours, in 1/512, as lit_scene::darkness() has it. Only those
// with a large share are worth a look.
template <class T>
static HWY_INLINE numbers darkness(const cloud_scene& s, ray_lanes& rays, int first, const place& at,
                                   numbers share) {
  const auto lit = hn::RebindMask(tag, hn::Gt(share, hn::Set(unsigned_tag, faint_share - 1)));
  if (s.shared.instance.opacity <= 0 || hn::AllFalse(tag, lit)) return hn::Zero(unsigned_tag);
  slopes here = slopes_at<T>(s, at, lanes_of(lit));
  trail_lanes& trail = rays.trail;
  const auto goes_on = [&](ints place, const int32_t* next)
                           HWY_ATTR { return hn::Eq(place, hn::Load(tag, next + first)); };
  const auto known = hn::RebindMask(
      float_tag, hn::And(hn::And(goes_on(at.x, trail.x), goes_on(at.y, trail.y)), goes_on(at.z, trail.z)));
  const auto follow = [&](ints place, const int32_t* step, int32_t* next, floats* change,
                          float* kept) HWY_ATTR {
    const floats half = hn::Mul(hn::Load(float_tag, kept + first), hn::Set(float_tag, 0.5F));
    *change = hn::Add(*change, hn::IfThenElseZero(known, half));
    hn::BlendedStore(*change, hn::RebindMask(float_tag, lit), float_tag, kept + first);
    hn::BlendedStore(hn::Add(place, hn::Load(tag, step + first)), lit, tag, next + first);
  };
  follow(at.x, rays.step_x, trail.x, &here.x, trail.kept_x);
  follow(at.y, rays.step_y, trail.y, &here.y, trail.kept_y);
  follow(at.z, rays.step_z, trail.z, &here.z, trail.kept_z);

  const float* const scale = s.shared.inverse_scale;
  const floats x = hn::Mul(here.x, hn::Set(float_tag, scale[0])),
               y = hn::Mul(here.y, hn::Set(float_tag, scale[1])),
               z = hn::Mul(here.z, hn::Set(float_tag, scale[2]));
  const auto product = [&](floats a, floats b, floats c)
                           HWY_ATTR { return hn::Add(hn::Add(hn::Mul(x, a), hn::Mul(y, b)), hn::Mul(z, c)); };
  const floats size = hn::Sqrt(product(x, y, z));
  const floats along =
      product(hn::Load(float_tag, rays.light_x + first), hn::Load(float_tag, rays.light_y + first),
              hn::Load(float_tag, rays.light_z + first));
  const floats most = hn::Set(float_tag, 512);
  const floats facing = hn::Min(hn::Mul(hn::Abs(hn::Div(along, size)), most), most);
  const ints away = hn::Sub(hn::Set(tag, 512), hn::ConvertTo(tag, facing));
  // More than that changes nothing.
  const ints strength = hn::Set(tag, std::min(s.shared.instance.opacity, 512 << 10));
  const ints dark = hn::Min(hn::ShiftRight<10>(hn::Mul(away, strength)), hn::Set(tag, 512));
  const auto has_direction = hn::RebindMask(tag, hn::Gt(size, hn::Zero(float_tag)));
  return hn::BitCast(unsigned_tag, hn::IfThenElseZero(hn::And(lit, has_direction), dark));
}

// Over what shows nothing, each ray as far as it can.
static void leap(const cloud_scene& s, ray_lanes& rays) {
  for (int i = 0; i < lanes; ++i) {
    rvox at = {rays.x[i], rays.y[i], rays.z[i]};
    const rvox step = {rays.step_x[i], rays.step_y[i], rays.step_z[i]};
    int32_t left = rays.steps[i];
    if (left <= 0 || s.empty.at(at) == 0) continue;
    empty_space space(s.empty, step);
    while (left > 0) {
      const int steps = space.steps_from(at);
      if (steps == 0) break;
      left -= steps;
      if (left > 0) at = moved(at, step, steps);
    }
    rays.steps[i] = left;
    rays.x[i] = at.x;
    rays.y[i] = at.y;
    rays.z[i] = at.z;
  }
}

static void step(ray_lanes& rays) {
  for (int i = 0; i < lanes; ++i) {
    const int32_t left = rays.left[i] > no_light ? rays.steps[i] - 1 : 0, moves = left > 0 ? -1 : 0;
    rays.steps[i] = left;
    rays.x[i] += rays.step_x[i] & moves;
    rays.y[i] += rays.step_y[i] & moves;
    rays.z[i] += rays.step_z[i] & moves;
  }
}

// What a sample adds to a pixel, and the light that it takes.
struct layer {
  numbers r, g, b, taken;
};

// As integrated_alpha() has it.
static HWY_INLINE few_ints integrated_alphas(few_ints alpha, double share_of_each) {
  const reals own = hn::Div(hn::PromoteTo(real_tag, alpha), hn::Set(real_tag, 65535));
  const reals power2 = hn::Mul(own, own), power4 = hn::Mul(power2, power2);
  const reals mixed = hn::Add(hn::Mul(own, hn::Set(real_tag, share_of_each)),
                              hn::Mul(hn::Mul(power4, power4), hn::Set(real_tag, 1 - share_of_each)));
  return hn::DemoteTo(narrow_tag, hn::Mul(hn::Set(real_tag, 65535), mixed));
}

// What some rays take in. Each goes through its colours one by one; how opaque they are is found for several.
static void integrate(const clut_color* colors, const int32_t* left, uint32_t rays, color_spans* spans) {
  const hn::RebindToUnsigned<decltype(narrow_tag)> few;
  constexpr int together = hn::MaxLanes(few);
  const auto low = hn::Set(few, 0xffff);
  std::fill_n(spans->taken, lanes, 0);
  std::fill_n(spans->r, lanes, 0);
  std::fill_n(spans->g, lanes, 0);
  std::fill_n(spans->b, lanes, 0);
  for (; rays != 0; rays &= rays - 1) {
    const int lane = std::countr_zero(rays), from = spans->from[lane], to = spans->to[lane];
    const clut_color* const row = colors + spans->first_color[lane];
    const auto opacity = hn::Set(few, spans->opacity[lane]);
    const int direction = from <= to ? 1 : -1, end = to + direction;
    const double share_of_each = 1.0 / (std::abs(to - from) + 1);
    uint32_t rest = left[lane];
    auto r = hn::Zero(few), g = r, b = r;
    for (int i = from; i != end && rest > no_light;) {
      const int first = i & -together, behind = direction > 0 ? first + together : first - 1;
      auto red_green = r, blue_alpha = r;
      hn::LoadInterleaved2(few, reinterpret_cast<const uint32_t*>(row + first), red_green, blue_alpha);
      alignas(64) int32_t alphas[together];
      alignas(64) uint32_t shares[together] = {};
      const auto own = hn::ShiftRight<16>(hn::Mul(hn::ShiftRight<16>(blue_alpha), opacity));
      hn::Store(integrated_alphas(hn::BitCast(narrow_tag, own), share_of_each), narrow_tag, alphas);
      for (; i != end && i != behind && rest > no_light; i += direction) {
        const uint32_t alpha = alphas[i - first], share = alpha * rest >> 16;
        const uint32_t after = (0x10000 - alpha) * rest >> 16;
        shares[i - first] = share;
        rest = share != 0 ? after : rest;
      }
      const auto share = hn::Load(few, shares);
      r = hn::Add(r, hn::ShiftRight<15>(hn::Mul(hn::And(red_green, low), share)));
      g = hn::Add(g, hn::ShiftRight<15>(hn::Mul(hn::ShiftRight<16>(red_green), share)));
      b = hn::Add(b, hn::ShiftRight<15>(hn::Mul(hn::And(blue_alpha, low), share)));
    }
    spans->r[lane] = hn::GetLane(hn::SumOfLanes(few, r));
    spans->g[lane] = hn::GetLane(hn::SumOfLanes(few, g));
    spans->b[lane] = hn::GetLane(hn::SumOfLanes(few, b));
    spans->taken[lane] = left[lane] - rest;
  }
}

template <int RecordBytes, int ValueBytes, int BetweenBytes, bool Between, bool Integrated>
static void go(const cloud_scene& s, ray_lanes& rays) {
  using densities = std::conditional_t<BetweenBytes == 2, uint16_t, uint8_t>;
  constexpr int steps_between_looks = 4;
  const scene& what = s.shared.what;
  const size_t count = static_cast<size_t>(what.slice) * what.size[2];
  const field_reader<RecordBytes> records(s.fields.records, count);
  const field_reader<ValueBytes> values(s.fields.values, count);
  const field_reader<BetweenBytes> between(s.fields.between, count);
  const field_reader<2> columns({s.columns, 2, 0, 0xffff}, Between && BetweenBytes == 1 ? 256 : 65536);
  const field_reader<2> next_visible({s.next_visible, 2, 0, 0xffff}, size_t{256} * 512);
  const clut_color* const colors = s.shared.instance.clut;
  const ints row = hn::Set(tag, static_cast<int32_t>(what.row)),
             slice = hn::Set(tag, static_cast<int32_t>(what.slice));
  const numbers low = hn::Set(unsigned_tag, 0xffff);
  // Where rays wait that are done: the others need not care for the volume's faces.
  const auto second = [&](int axis) HWY_ATTR { return hn::Set(tag, std::min(what.size[axis] - 1, 2) << 16); };
  const place idle = {second(0), second(1), second(2)};
  for (int round = 0;; ++round) {
    if (round % steps_between_looks == 0) leap(s, rays);
    if (std::all_of(rays.steps, rays.steps + lanes, [](int32_t steps) { return steps <= 0; })) return;
    for (int i = 0; i < lanes; i += static_cast<int>(hn::Lanes(tag))) {
      const auto moving = hn::Gt(hn::Load(tag, rays.steps + i), hn::Zero(tag));
      if (hn::AllFalse(tag, moving)) continue;
      const place at = {hn::IfThenElse(moving, hn::Load(tag, rays.x + i), idle.x),
                        hn::IfThenElse(moving, hn::Load(tag, rays.y + i), idle.y),
                        hn::IfThenElse(moving, hn::Load(tag, rays.z + i), idle.z)};
      const ints voxel = hn::Add(hn::ShiftRight<16>(at.x), hn::Add(hn::Mul(hn::ShiftRight<16>(at.y), row),
                                                                   hn::Mul(hn::ShiftRight<16>(at.z), slice)));
      const ints look = hn::ShiftLeft<1>(hn::BitCast(tag, records.at(voxel)));
      const auto* const looks = reinterpret_cast<const int32_t*>(s.looks);
      const ints first_color = hn::GatherIndex(tag, looks, look);
      const numbers opacity = hn::BitCast(unsigned_tag, hn::GatherIndex(tag, looks + 1, look));

      const numbers value = Between ? interpolate(what, between, at) : values.at(voxel);
      const ints column = hn::BitCast(tag, columns.at(hn::BitCast(tag, value)));
      const auto* const parts = reinterpret_cast<const int32_t*>(colors);
      const ints part = hn::ShiftLeft<1>(hn::Add(first_color, column));
      const numbers red_green = hn::BitCast(unsigned_tag, hn::GatherIndex(tag, parts, part));
      const numbers blue_alpha = hn::BitCast(unsigned_tag, hn::GatherIndex(tag, parts + 1, part));
      layer next = {hn::And(red_green, low), hn::ShiftRight<16>(red_green), hn::And(blue_alpha, low),
                    hn::Zero(unsigned_tag)};

      const numbers alpha = hn::ShiftRight<16>(hn::Mul(hn::ShiftRight<16>(blue_alpha), opacity));
      const numbers left = hn::BitCast(unsigned_tag, hn::Load(tag, rays.left + i));
      const numbers share =
          hn::IfThenElseZero(hn::RebindMask(unsigned_tag, moving), hn::ShiftRight<16>(hn::Mul(left, alpha)));
      const auto shown = hn::Gt(share, hn::Zero(unsigned_tag));
      const numbers after = hn::ShiftRight<16>(hn::Mul(hn::Sub(hn::Set(unsigned_tag, 0x10000), alpha), left));
      next.taken = hn::IfThenElseZero(shown, hn::Sub(left, after));
      if constexpr (Integrated) {
        const auto sampled = hn::And(moving, hn::Gt(hn::BitCast(tag, opacity), hn::Set(tag, -1)));
        const ints last = hn::Load(tag, rays.last + i);
        const ints from = hn::IfThenElse(hn::Lt(last, hn::Zero(tag)), column, last);
        hn::BlendedStore(column, sampled, tag, rays.last + i);
        hn::BlendedStore(at.x, sampled, tag, rays.hit_x + i);
        hn::BlendedStore(at.y, sampled, tag, rays.hit_y + i);
        hn::BlendedStore(at.z, sampled, tag, rays.hit_z + i);
        // Mostly the same colour again, or none at all.
        const ints first = hn::Add(hn::ShiftLeft<8>(look), hn::Min(from, column));
        const ints visible = hn::BitCast(tag, next_visible.at(first));
        const auto spans =
            hn::And(hn::And(sampled, hn::Ne(from, column)), hn::Not(hn::Gt(visible, hn::Max(from, column))));
        const auto same = hn::RebindMask(unsigned_tag, hn::And(sampled, hn::Eq(from, column)));
        const auto weighted = [&](numbers channel) HWY_ATTR {
          return hn::IfThenElseZero(same, hn::ShiftRight<15>(hn::Mul(channel, share)));
        };
        next = {weighted(next.r), weighted(next.g), weighted(next.b), hn::IfThenElseZero(same, next.taken)};
        if (!hn::AllFalse(tag, spans)) {
          color_spans several;
          hn::Store(first_color, tag, several.first_color);
          hn::Store(from, tag, several.from);
          hn::Store(column, tag, several.to);
          hn::Store(opacity, unsigned_tag, several.opacity);
          integrate(colors, rays.left + i, lanes_of(spans), &several);
          next.r = hn::Or(next.r, hn::Load(unsigned_tag, several.r));
          next.g = hn::Or(next.g, hn::Load(unsigned_tag, several.g));
          next.b = hn::Or(next.b, hn::Load(unsigned_tag, several.b));
          next.taken = hn::Or(next.taken, hn::Load(unsigned_tag, several.taken));
        }
        if (hn::AllFalse(unsigned_tag, hn::Gt(next.taken, hn::Zero(unsigned_tag)))) continue;
      } else {
        if (hn::AllFalse(unsigned_tag, shown)) continue;
        const ints best = hn::Load(tag, rays.best + i);
        const auto better = hn::Gt(hn::BitCast(tag, share), best);
        hn::Store(hn::Max(hn::BitCast(tag, share), best), tag, rays.best + i);
        hn::BlendedStore(at.x, better, tag, rays.hit_x + i);
        hn::BlendedStore(at.y, better, tag, rays.hit_y + i);
        hn::BlendedStore(at.z, better, tag, rays.hit_z + i);
      }

      const numbers weight = Integrated ? hn::Set(unsigned_tag, all_light) : share;
      const numbers dark = darkness<densities>(s, rays, i, at, Integrated ? next.taken : share);
      const auto add = [&](int32_t* sum, numbers channel) HWY_ATTR {
        const numbers darker = hn::Sub(channel, hn::ShiftRight<9>(hn::Mul(channel, dark)));
        const numbers more = hn::ShiftRight<15>(hn::Mul(darker, weight));
        hn::Store(hn::Add(hn::Load(tag, sum), hn::BitCast(tag, more)), tag, sum);
      };
      add(rays.r + i, next.r);
      add(rays.g + i, next.g);
      add(rays.b + i, next.b);
      hn::Store(hn::BitCast(tag, hn::Sub(left, next.taken)), tag, rays.left + i);
    }
    step(rays);
  }
}

template <bool Integrated>
static void go(const cloud_scene& s, ray_lanes& rays) {
  const bool between = s.shared.instance.finestep != 0;
  if (s.fields.between.element_bytes == 2) {
    between ? go<1, 2, 2, true, Integrated>(s, rays) : go<1, 2, 2, false, Integrated>(s, rays);
  } else {
    between ? go<2, 2, 1, true, Integrated>(s, rays) : go<2, 2, 1, false, Integrated>(s, rays);
  }
}

static void trace(const cloud_scene& s, ray_lanes& rays) {
  s.shared.mode.helper == INTEGRATED_CLOUD ? go<true>(s, rays) : go<false>(s, rays);
}

}  // namespace clouds_between::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace clouds_between {
HWY_EXPORT(trace);
}  // namespace clouds_between

bool lit_clouds::serves(const lit_scene& shared) {
  const scene& what = shared.what;
  return (shared.mode.helper == CLOUD || shared.mode.helper == INTEGRATED_CLOUD) && shared.reaches_all &&
         !what.has_cuts() && serves_many_places(what) &&
         std::ranges::all_of(shared.instance.classes,
                             [](const clut_class& record) { return record.opacity <= 0xffff; });
}

lit_clouds::lit_clouds(const lit_scene& shared, const cloud_fields& fields, const std::array<int, 256>& rows,
                       const uint16_t* columns, const leap_table& empty)
    : shared_(shared), fields_(fields), columns_(columns), empty_(empty), looks_{} {
  const uint32_t hidden = shared.mode.helper == INTEGRATED_CLOUD ? clouds_between::hidden_record : 0;
  for (int record = 0; record < 256; ++record) {
    const auto row = static_cast<uint32_t>(rows[record]);
    looks_[record] = {row * 512,
                      shared.what.is_hidden(record) ? hidden : shared.instance.classes[row].opacity};
  }
  if (shared.mode.helper == INTEGRATED_CLOUD) find_next_visible();
}

void lit_clouds::find_next_visible() {
  next_visible_.resize(size_t{256} * 512);
  for (int record = 0; record < 256; ++record) {
    const auto& [first_color, opacity] = looks_[record];
    uint16_t next = 512;
    for (int column = 511; column >= 0; --column) {
      if (shared_.instance.clut[first_color + column].a * opacity >> 16 != 0) next = column;
      next_visible_[record * 512 + column] = next;
    }
  }
}

void lit_clouds::trace(std::span<const ray> rays, rpix* pixels, rvox* hits) const {
  clouds_between::ray_lanes together = {};
  for (size_t i = 0; i < rays.size(); ++i) {
    const ray& each = rays[i];
    together.x[i] = each.position.x;
    together.y[i] = each.position.y;
    together.z[i] = each.position.z;
    together.step_x[i] = each.step.x;
    together.step_y[i] = each.step.y;
    together.step_z[i] = each.step.z;
    together.steps[i] = shared_.what.steps_inside(each.position, each.step) + 1;
    together.left[i] = all_light;
    together.last[i] = -1;
    const vector3 light = shared_.light_for(each);
    together.light_x[i] = static_cast<float>(light.x);
    together.light_y[i] = static_cast<float>(light.y);
    together.light_z[i] = static_cast<float>(light.z);
  }
  HWY_DYNAMIC_DISPATCH(clouds_between::trace)
  ({shared_, fields_, columns_, empty_, looks_.data(), next_visible_.data()}, together);
  const bool integrated = shared_.mode.helper == INTEGRATED_CLOUD;
  for (size_t i = 0; i < rays.size(); ++i) {
    if (integrated ? together.last[i] < 0 : together.best[i] == 0) continue;
    const rvox hit = {together.hit_x[i], together.hit_y[i], together.hit_z[i]};
    const auto channel = [](int32_t value) { return static_cast<uint16_t>(value); };
    pixels[rays[i].pixel] = {channel(together.r[i]), channel(together.g[i]), channel(together.b[i]),
                             shown_alpha(together.left[i]), shared_.depth_of(hit)};
    if (!integrated) hits[rays[i].pixel] = hit;
  }
}
#endif
