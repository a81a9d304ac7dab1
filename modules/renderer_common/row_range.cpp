#include "modules/renderer_common/row_range.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "modules/renderer_common/row_range.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace row_range::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

template <class T>
static HWY_INLINE void widen(const T* row, size_t width, T* lowest, T* highest) {
  const hn::ScalableTag<T> tag;
  const size_t lanes = hn::Lanes(tag);
  size_t x = 0;
  for (; x + lanes <= width; x += lanes) {
    const auto values = hn::LoadU(tag, row + x);
    hn::StoreU(hn::Min(values, hn::LoadU(tag, lowest + x)), tag, lowest + x);
    hn::StoreU(hn::Max(values, hn::LoadU(tag, highest + x)), tag, highest + x);
  }
  for (; x < width; ++x) {
    lowest[x] = std::min(lowest[x], row[x]);
    highest[x] = std::max(highest[x], row[x]);
  }
}

static void widen_words(const uint16_t* row, size_t width, uint16_t* lowest, uint16_t* highest) {
  widen(row, width, lowest, highest);
}
static void widen_bytes(const uint8_t* row, size_t width, uint8_t* lowest, uint8_t* highest) {
  widen(row, width, lowest, highest);
}

}  // namespace row_range::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace row_range {
HWY_EXPORT(widen_words);
HWY_EXPORT(widen_bytes);
}  // namespace row_range

void widen_range(const uint16_t* row, size_t width, uint16_t* lowest, uint16_t* highest) {
  HWY_DYNAMIC_DISPATCH(row_range::widen_words)(row, width, lowest, highest);
}
void widen_range(const uint8_t* row, size_t width, uint8_t* lowest, uint8_t* highest) {
  HWY_DYNAMIC_DISPATCH(row_range::widen_bytes)(row, width, lowest, highest);
}
#endif
