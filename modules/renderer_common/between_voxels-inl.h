// Many values between voxels at once, for each kind of processor. Included by what is compiled for all of
// them.
#if defined(ZEMTAL_RENDERER_BETWEEN_VOXELS_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZEMTAL_RENDERER_BETWEEN_VOXELS_INL_H
#undef ZEMTAL_RENDERER_BETWEEN_VOXELS_INL_H
#else
#define ZEMTAL_RENDERER_BETWEEN_VOXELS_INL_H
#endif

#include <hwy/highway.h>

#include "modules/renderer_common/number_field.h"
#include "modules/renderer_common/scene.h"

HWY_BEFORE_NAMESPACE();
namespace between_voxels::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::CappedTag<int32_t, 16> tag;
const hn::RebindToUnsigned<decltype(tag)> unsigned_tag;
using ints = hn::Vec<decltype(tag)>;
using numbers = hn::Vec<decltype(unsigned_tag)>;
const hn::Repartition<int64_t, decltype(tag)> wide_tag;
const hn::Rebind<int32_t, decltype(wide_tag)> narrow_tag;

// Four bytes from an offset on. Those that would end behind the data begin earlier, and are moved down.
HWY_INLINE numbers load(const void* data, ints offset, int32_t last) {
  const ints first = hn::Min(offset, hn::Set(tag, last));
  const numbers bytes =
      hn::BitCast(unsigned_tag, hn::GatherOffset(tag, static_cast<const int32_t*>(data), first));
  const numbers behind = hn::BitCast(unsigned_tag, hn::Sub(offset, first));
  return hn::Shr(bytes, hn::ShiftLeft<3>(behind));
}

// One number, or those of two neighbours along x.
template <int Bytes>
class field_reader {
 public:
  field_reader(const number_field& field, size_t count)
      : data_(field.data),
        last_(static_cast<int32_t>(count * Bytes) - 4),
        shift_(field.shift),
        mask_(hn::Set(unsigned_tag, field.mask)) {}
  HWY_INLINE numbers at(ints voxel) const { return number(elements(voxel)); }
  HWY_INLINE void pair(ints voxel, numbers* first, numbers* second) const {
    const numbers both = elements(voxel);
    *first = number(both);
    *second = number(hn::ShiftRight<8 * Bytes>(both));
  }

 private:
  HWY_INLINE numbers elements(ints voxel) const {
    return load(data_, hn::ShiftLeft<Bytes - 1>(voxel), last_);
  }
  HWY_INLINE numbers number(numbers element) const {
    return hn::And(hn::ShiftRightSame(element, shift_), mask_);
  }

  const void* data_;
  int32_t last_;
  int shift_;
  numbers mask_;
};

struct place {
  ints x, y, z;
};

// The last voxel of an axis counts as the end of the way there from the one before it.
HWY_INLINE ints split(ints coordinate, int size, numbers* fraction) {
  const ints centre = hn::Sub(coordinate, hn::Set(tag, 0x8000));
  const ints inside = hn::Min(hn::Max(centre, hn::Zero(tag)), hn::Set(tag, (size - 1) << 16));
  const ints voxel = hn::Min(hn::ShiftRight<16>(inside), hn::Set(tag, size - 2));
  *fraction = hn::BitCast(unsigned_tag, hn::Sub(inside, hn::ShiftLeft<16>(voxel)));
  return voxel;
}

HWY_INLINE numbers mix(numbers a, numbers b, numbers share) {
  return hn::ShiftRight<16>(hn::Add(hn::ShiftLeft<16>(a), hn::Mul(hn::Sub(b, a), share)));
}

template <int Bytes>
HWY_INLINE numbers interpolate(const scene& what, const field_reader<Bytes>& field, const place& at) {
  numbers share_x, share_y, share_z;
  const ints x = split(at.x, what.size[0], &share_x), y = split(at.y, what.size[1], &share_y);
  const ints z = split(at.z, what.size[2], &share_z);
  const ints row = hn::Set(tag, static_cast<int32_t>(what.row)),
             slice = hn::Set(tag, static_cast<int32_t>(what.slice));
  const ints corner = hn::Add(x, hn::Add(hn::Mul(y, row), hn::Mul(z, slice)));
  const auto along_x = [&](ints voxel) HWY_ATTR {
    numbers a, b;
    field.pair(voxel, &a, &b);
    return mix(a, b, share_x);
  };
  const auto plane = [&](ints voxel)
                         HWY_ATTR { return mix(along_x(voxel), along_x(hn::Add(voxel, row)), share_y); };
  return mix(plane(corner), plane(hn::Add(corner, slice)), share_z);
}

}  // namespace between_voxels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
#endif
