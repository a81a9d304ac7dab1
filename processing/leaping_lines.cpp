#include "processing/leaping_lines.h"

#include <algorithm>

#include "processing/distance.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/leaping_lines.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_PROCESSING_LEAPING_LINES_SHARED
#define ZEMTAL_PROCESSING_LEAPING_LINES_SHARED
namespace leaping {

struct start {
  uint8_t* distances;
  int width, slice_size;
  int u, v, slice;
  int way;  // slices
};

}  // namespace leaping
#endif

HWY_BEFORE_NAMESPACE();
namespace leaping::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::CappedTag<int32_t, 16> tag;
const hn::Rebind<float, decltype(tag)> reals;
using ints = hn::Vec<decltype(tag)>;

static HWY_INLINE ints all(int value) { return hn::Set(tag, value); }

// How often 1 has to be doubled to reach the lengths, which are 1 to 2^23.
static HWY_INLINE ints doublings(ints length) {
  const ints twice = hn::Sub(hn::Add(length, length), all(1));
  return hn::Sub(hn::ShiftRight<23>(hn::BitCast(tag, hn::ConvertTo(reals, twice))), all(127));
}

static void follow(const start& from, const int32_t* to_u, const int32_t* to_v, int count) {
  const int lanes = static_cast<int>(hn::Lanes(tag));
  const ints way = all(from.way), begin = all(from.way < 0);  // the far slice is none of ours
  for (int k = 0; k < count; k += lanes) {
    const ints du = hn::Sub(hn::LoadU(tag, to_u + k), all(from.u)),
               dv = hn::Sub(hn::LoadU(tag, to_v + k), all(from.v));
    const ints length = hn::Max(hn::Max(hn::Abs(du), hn::Abs(dv)), hn::Abs(way));
    const ints shift = doublings(length), steps = hn::Shl(all(1), shift);
    const auto counts = hn::FirstN(tag, static_cast<size_t>(std::min(count - k, lanes)));
    const ints end = hn::IfThenElse(counts, hn::Add(steps, begin), begin);
    // Steps in a voxel, rather too few.
    const auto density = hn::Div(hn::ConvertTo(reals, steps),
                                 hn::Mul(hn::ConvertTo(reals, length), hn::Set(reals, 1.000001F)));
    ints step = begin;
    for (;;) {
      const auto active = hn::Lt(step, end);
      if (hn::AllFalse(tag, active)) break;
      const ints at = hn::IfThenElse(active, step, begin);
      const auto gone = [&](ints all_the_way) HWY_ATTR { return hn::Shr(hn::Mul(at, all_the_way), shift); };
      const ints u = hn::Add(all(from.u), gone(du)), v = hn::Add(all(from.v), gone(dv)),
                 slice = hn::Add(all(from.slice), gone(way));
      const ints place =
          hn::Add(u, hn::Add(hn::Mul(v, all(from.width)), hn::Mul(slice, all(from.slice_size))));
      const ints distance =
          hn::And(hn::GatherOffset(tag, reinterpret_cast<const int32_t*>(from.distances), place), all(255));
      const auto met = hn::And(active, hn::Eq(distance, all(0)));
      if (!hn::AllFalse(tag, met)) {
        alignas(64) int32_t places[16];
        hn::Store(hn::IfThenElse(met, place, all(-1)), tag, places);
        for (int i = 0; i < lanes; ++i) {
          if (places[i] >= 0) from.distances[places[i]] = 1;
        }
      }
      // So many voxels less one are safe to leap over.
      const auto safe = hn::Mul(hn::ConvertTo(reals, hn::Max(hn::Sub(distance, all(1)), all(0))), density);
      step = hn::Add(step, hn::Add(hn::ConvertTo(tag, safe), all(1)));
    }
  }
}

}  // namespace leaping::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace leaping {
HWY_EXPORT(follow);
}  // namespace leaping

constexpr size_t read_behind = 3;  // bytes, since four are read at a time

bool leaping_lines::suit(const voxel_mask& members, int slices) {
  constexpr int longest_side = 1 << 15;
  constexpr int64_t most_voxels = 1 << 25;  // each worker has a map
  return std::max({members.width, members.height, members.depth}) < longest_side &&
         int64_t{members.width} * members.height * slices <= most_voxels;
}

leaping_lines::leaping_lines(const voxel_mask& members, int first, int slices)
    : members_(members),
      first_(first),
      slices_(slices),
      distances_(static_cast<size_t>(members.width) * members.height * slices + read_behind) {
  uint8_t* distance = distances_.data();
  for (int slice = first; slice < first + slices; ++slice) {
    for (int v = 0; v < members.height; ++v, distance += members.width) {
      const uint64_t* const row = members.row(v, slice);
      for (int u = 0; u < members.width; ++u) distance[u] = row[u / 64] >> u % 64 & 1 ? 0 : 255;
    }
  }
}

void leaping_lines::look_ahead() {
  make_distance_map(distances_.data(), members_.width, members_.height, slices_);
}

void leaping_lines::add(int u, int v, direction way, const int32_t* to_u, const int32_t* to_v, int count) {
  const leaping::start from = {distances_.data(),
                               members_.width,
                               members_.width * members_.height,
                               u,
                               v,
                               way == from_near ? 0 : slices_,
                               way == from_near ? slices_ : -slices_};
  HWY_DYNAMIC_DISPATCH(leaping::follow)(from, to_u, to_v, count);
}
#endif
