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

// Values at some places and around them, which have most of their voxels in common.
template <int Bytes>
class surroundings {
 public:
  HWY_INLINE surroundings(const scene& what, const field_reader<Bytes>& field, const place& at)
      : what_(what),
        field_(field),
        at_(at),
        row_(hn::Set(tag, static_cast<int32_t>(what.row))),
        slice_(hn::Set(tag, static_cast<int32_t>(what.slice))) {
    const ints x = split(at.x, what.size[0], &share_x_), y = split(at.y, what.size[1], &share_y_);
    const ints z = split(at.z, what.size[2], &share_z_);
    // Near the volume's faces each value has to look for its own voxels.
    inside_ = hn::AllTrue(tag, hn::And(hn::And(is_inner(x, what.size[0]), is_inner(y, what.size[1])),
                                       is_inner(z, what.size[2])));
    corner_ = hn::Add(x, hn::Add(hn::Mul(y, row_), hn::Mul(z, slice_)));
  }

  HWY_INLINE numbers value() {
    if (!inside_) return interpolate(what_, field_, at_);
    read_here();
    return mixed(here_);
  }

  // Along each axis, from so far before the places to as far behind them.
  HWY_INLINE place changes(int32_t distance) {
    if (!inside_ || distance != 65536) return changes_between(hn::Set(tag, distance));
    read_here();
    const ints one = hn::Set(tag, 1);
    square before, behind;
    read(hn::Sub(corner_, one), &before);
    read(hn::Add(corner_, one), &behind);
    const auto& [over, under] = here_;
    const ints above = hn::Sub(corner_, slice_), below = hn::Add(corner_, slice_);
    const ints deeper = hn::Add(below, slice_), two_rows = hn::Add(row_, row_);
    const square back = {{along_x(hn::Sub(corner_, row_)), over[0]},
                         {along_x(hn::Sub(below, row_)), under[0]}};
    const square front = {{over[1], along_x(hn::Add(corner_, two_rows))},
                          {under[1], along_x(hn::Add(below, two_rows))}};
    const square top = {{along_x(above), along_x(hn::Add(above, row_))}, {over[0], over[1]}};
    const square bottom = {{under[0], under[1]}, {along_x(deeper), along_x(hn::Add(deeper, row_))}};
    return {change(mixed(before), mixed(behind)), change(mixed(back), mixed(front)),
            change(mixed(top), mixed(bottom))};
  }

 private:
  using square = numbers[2][2];  // by z and y

  // Are there voxels on both sides of this one and the next?
  static HWY_INLINE hn::Mask<decltype(tag)> is_inner(ints voxel, int size) {
    return hn::And(hn::Gt(voxel, hn::Zero(tag)), hn::Lt(voxel, hn::Set(tag, size - 2)));
  }
  static HWY_INLINE ints change(numbers from, numbers to) { return hn::BitCast(tag, hn::Sub(to, from)); }

  HWY_INLINE place changes_between(ints way) const {
    const auto value = [this](ints x, ints y, ints z) HWY_ATTR {
      return interpolate(what_, field_, {x, y, z});
    };
    const auto& [x, y, z] = at_;
    return {change(value(hn::Sub(x, way), y, z), value(hn::Add(x, way), y, z)),
            change(value(x, hn::Sub(y, way), z), value(x, hn::Add(y, way), z)),
            change(value(x, y, hn::Sub(z, way)), value(x, y, hn::Add(z, way)))};
  }

  HWY_INLINE numbers along_x(ints voxel) const {
    numbers a, b;
    field_.pair(voxel, &a, &b);
    return mix(a, b, share_x_);
  }
  HWY_INLINE numbers mixed(const square& rows) const {
    return mix(mix(rows[0][0], rows[0][1], share_y_), mix(rows[1][0], rows[1][1], share_y_), share_z_);
  }
  // Of four neighbouring rows, the first of them through a voxel.
  HWY_INLINE void read(ints voxel, square* rows) const {
    for (numbers* const pair : *rows) {
      pair[0] = along_x(voxel);
      pair[1] = along_x(hn::Add(voxel, row_));
      voxel = hn::Add(voxel, slice_);
    }
  }
  HWY_INLINE void read_here() {
    if (!is_known_) read(corner_, &here_);
    is_known_ = true;
  }

  const scene& what_;
  const field_reader<Bytes>& field_;
  const place at_;
  const ints row_, slice_;
  ints corner_;
  numbers share_x_, share_y_, share_z_;
  bool inside_, is_known_ = false;
  square here_;
};

}  // namespace between_voxels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
#endif
