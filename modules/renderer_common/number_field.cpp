#include "modules/renderer_common/number_field.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/renderer_common/number_field.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#include "modules/renderer_common/between_voxels-inl.h"

HWY_BEFORE_NAMESPACE();
namespace between_voxels::HWY_NAMESPACE {

static void find_all(const scene& what, const number_field& field, const rvox* places, size_t count,
                     uint16_t* values) {
  const field_reader<2> numbers_of(field, static_cast<size_t>(what.slice) * what.size[2]);
  const hn::Rebind<uint16_t, decltype(tag)> short_tag;
  const size_t lanes = hn::Lanes(tag);
  for (size_t i = 0; i < count; i += lanes) {
    // The last ones are found from full lanes, too.
    rvox rest[16] = {};
    uint16_t found[16];
    const bool whole = i + lanes <= count;
    if (!whole) std::copy(places + i, places + count, rest);
    place at;
    hn::LoadInterleaved3(tag, &(whole ? places + i : rest)->x, at.x, at.y, at.z);
    const numbers value = interpolate(what, numbers_of, at);
    hn::StoreU(hn::DemoteTo(short_tag, hn::BitCast(tag, value)), short_tag, whole ? values + i : found);
    if (!whole) std::copy_n(found, count - i, values + i);
  }
}

}  // namespace between_voxels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace between_voxels {
HWY_EXPORT(find_all);
}

bool serves_many_places(const scene& what) {
  constexpr int64_t most_voxels = INT32_MAX / 2;  // of two bytes
  return int64_t{what.slice} * what.size[2] <= most_voxels &&
         std::ranges::all_of(what.size, [](int size) { return size > 1; });
}

void find_between(const scene& what, const number_field& field, std::span<const rvox> places,
                  uint16_t* values) {
  HWY_DYNAMIC_DISPATCH(between_voxels::find_all)(what, field, places.data(), places.size(), values);
}
#endif
