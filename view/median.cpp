// The median filter for pictures: takes out speckle near the eye, where a voxel covers many pixels.
//
// Each pixel becomes one of its neighbours whose brightness is the median of 5 x 5 pixels, or of 3 x 3
// further away. Among neighbours of the same brightness one to the right wins; the order is that in which a
// window that slides along the row meets them.
#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <new>
#include <utility>
#include <vector>

#include "core/big_memory.h"
#include "core/parallel.h"
#include "view/render.h"
#include "volume/field_storage.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "view/median.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_VIEW_MEDIAN_SHARED
#define ZEMTAL_VIEW_MEDIAN_SHARED
namespace picture_median {

constexpr int window = 25;  // pixels
constexpr int slack = 256;  // bytes behind the last one that whole vectors may touch

struct neighbour {
  int8_t x, y;
};
using neighbour_order = std::array<neighbour, window>;  // the preferred one first

enum filter_size : uint8_t { FILTER_5, FILTER_3, FILTER_NONE };

struct brightness_row {
  const uint8_t* pixels;
  ptrdiff_t stride;
  const uint8_t* sizes;  // of filter_size

  const uint8_t* at(int x, neighbour offset) const { return pixels + x + offset.x + offset.y * stride; }
};

struct filtered_row {
  uint8_t* medians;
  uint8_t* choices;  // places in the order, `window` where the pixel stays
};

}  // namespace picture_median
#endif

HWY_BEFORE_NAMESPACE();
namespace picture_median::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::ScalableTag<uint8_t> tag;
using bytes = hn::Vec<decltype(tag)>;

static HWY_INLINE void sort(bytes& low, bytes& high) {
  const bytes smaller = hn::Min(low, high);
  high = hn::Max(low, high);
  low = smaller;
}

// Of slightly more than half of the values neither the smallest nor the largest is the median: both go, the
// next value comes in, until three are left.
template <int Size, int Next, int Count>
static HWY_INLINE void reduce(bytes* kept, const bytes (&values)[Count]) {
  HWY_UNROLL(16)
  for (int i = 0; i < Size / 2; ++i) sort(kept[i], kept[Size - 1 - i]);
  HWY_UNROLL(16)
  for (int i = 1; i < (Size + 1) / 2; ++i) sort(kept[0], kept[i]);
  HWY_UNROLL(16)
  for (int i = Size / 2; i < Size - 1; ++i) sort(kept[i], kept[Size - 1]);
  if constexpr (Next < Count) {
    kept[0] = values[Next];
    reduce<Size - 1, Next + 1>(kept, values);
  }
}

template <int Radius>
static HWY_INLINE bytes median(const brightness_row& row, int x) {
  constexpr int edge = 2 * Radius + 1, count = edge * edge, half = count / 2 + 2;
  bytes values[count];
  HWY_UNROLL(32)
  for (int i = 0; i < count; ++i) {
    const neighbour offset = {static_cast<int8_t>(i % edge - Radius), static_cast<int8_t>(i / edge - Radius)};
    values[i] = hn::LoadU(tag, row.at(x, offset));
  }
  bytes kept[half];
  HWY_UNROLL(16)
  for (int i = 0; i < half; ++i) kept[i] = values[i];
  reduce<half, half>(kept, values);
  return kept[1];
}

static void filter_row(const brightness_row& row, const neighbour_order& order, int first, int end,
                       const filtered_row& result) {
  for (int x = first; x < end; x += static_cast<int>(hn::Lanes(tag))) {
    const bytes size = hn::LoadU(tag, row.sizes + x);
    const auto large = hn::Eq(size, hn::Set(tag, FILTER_5)), small = hn::Eq(size, hn::Set(tag, FILTER_3));
    bytes middle = hn::Zero(tag), choice = hn::Set(tag, window);
    if (!hn::AllFalse(tag, small)) middle = median<1>(row, x);
    if (!hn::AllFalse(tag, large)) middle = hn::IfThenElse(large, median<2>(row, x), middle);
    if (!hn::AllFalse(tag, hn::Or(large, small))) {
      for (int i = window; i-- > 0;) {
        const auto equal = hn::Eq(hn::LoadU(tag, row.at(x, order[i])), middle);
        choice = hn::IfThenElse(equal, hn::Set(tag, static_cast<uint8_t>(i)), choice);
      }
      choice = hn::IfThenElse(hn::Or(large, small), choice, hn::Set(tag, window));
    }
    hn::StoreU(middle, tag, result.medians + x);
    hn::StoreU(choice, tag, result.choices + x);
  }
}

}  // namespace picture_median::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace picture_median {
namespace {

HWY_EXPORT(filter_row);

constexpr int slides = 4;  // columns until a row's start no longer shows in the order

// The window first meets its columns 0 to 4. Then it slides on: at each column it meets the new one on its
// right edge and once more the inner pixels of the one before. The last meeting counts.
neighbour_order meeting_order(int x) {
  std::vector<neighbour> met;
  const auto meet = [&](int column, int8_t rows) {
    for (int8_t y = static_cast<int8_t>(-rows); y <= rows; ++y) {
      met.push_back({static_cast<int8_t>(column - x), y});
    }
  };
  for (int column = 0; column < 5; ++column) meet(column, 2);
  for (int at = 3; at <= x; ++at) {
    meet(at + 2, 2);
    meet(at + 1, 1);
  }
  neighbour_order order;
  size_t found = 0;
  bool known[5][5] = {};
  for (auto each = met.rbegin(); each != met.rend(); ++each) {
    if (each->x < -2 || std::exchange(known[each->y + 2][each->x + 2], true)) continue;
    order[found++] = *each;
  }
  return order;
}

uint8_t brightness(const rpix& pixel) {
  return static_cast<uint8_t>(std::min(256 * (pixel.r + pixel.g + pixel.b) / (3 * 65535), 255));
}

// How many pixels a voxel covers decides.
filter_size size_for(int32_t depth, double scale) {
  const double footprint = depth * scale * (3.0 / 256);
  if (depth < 0 || !(footprint < 2)) return FILTER_NONE;  // rays hit nothing before the eye
  return footprint < 1 ? FILTER_5 : FILTER_3;
}

class filter {
 public:
  filter(const picture<rpix>& pixels, const picture<rvox>& hits, double scale)
      : pixels_(pixels), hits_(hits), workers_(workers_for(pixels.size() * sizeof(rpix))) {
    for (int i = 0; i <= slides; ++i) orders_[i] = meeting_order(2 + i);
    scale_ = scale;
  }

  void run() const {
    const size_t count = pixels_.size();
    const scratch<uint8_t> sizes(count + slack), levels(count + slack);
    std::atomic<bool> wanted = false;
    each_slab([&](size_t first, size_t end) {
      bool some = false;
      for (size_t i = first; i < end; ++i) {
        levels[i] = brightness(pixels_.data[i]);
        sizes[i] = size_for(pixels_.data[i].depth, scale_);
        some |= sizes[i] != FILTER_NONE;
      }
      if (some) wanted = true;
    });
    if (!wanted) return;

    const scratch<rpix> pixels(count);
    const scratch<rvox> hits(count);
    each_slab([&](size_t first, size_t end) {
      std::copy(pixels_.data + first, pixels_.data + end, pixels.data() + first);
      std::copy(hits_.data + first, hits_.data + end, hits.data() + first);
    });
    parallel_slabs(workers_, pixels_.height - 4, [&](int64_t first, int64_t end, int) {
      std::vector<uint8_t> medians(pixels_.width + slack), choices(pixels_.width + slack);
      for (int64_t y = first + 2; y < end + 2; ++y) {
        const size_t start = y * pixels_.width;
        const brightness_row row = {levels.data() + start, pixels_.width, sizes.data() + start};
        HWY_DYNAMIC_DISPATCH(filter_row)
        (row, orders_[slides], 2, pixels_.width - 2, {medians.data(), choices.data()});
        for (int x = 2; x < pixels_.width - 2; ++x) {
          if (choices[x] == window) continue;
          const neighbour from = x < 2 + slides ? preferred(row, x, medians[x]) : orders_[slides][choices[x]];
          const size_t source = row.at(x, from) - levels.data();
          pixels_.data[start + x] = pixels[source];
          hits_.data[start + x] = hits[source];
        }
      }
    });
  }

 private:
  template <class Body>
  void each_slab(Body&& body) const {
    parallel_slabs(workers_, static_cast<int64_t>(pixels_.size()),
                   [&](int64_t first, int64_t end, int) { body(static_cast<size_t>(first), end); });
  }

  neighbour preferred(const brightness_row& row, int x, uint8_t level) const {
    const neighbour_order& order = orders_[x - 2];
    return *std::ranges::find_if(order, [&](neighbour each) { return *row.at(x, each) == level; });
  }

  const picture<rpix> pixels_;
  const picture<rvox> hits_;
  const int workers_;
  double scale_;
  neighbour_order orders_[slides + 1];  // at columns 2, 3, ... of a row
};

}  // namespace
}  // namespace picture_median

int postprocess_median(view* where, renderer*, rasterbuf* buffer, rendervoxfield* hit_buffer) try {
  const picture<rpix> pixels(buffer);
  const picture<rvox> hits(hit_buffer);
  if (!pixels || !hits.has_size(pixels.width, pixels.height)) return 1;
  if (pixels.width < 5 || pixels.height < 5) return 0;
  picture_median::filter(pixels, hits, where->zoom / 45 / pixels.height).run();
  return 0;
} catch (const std::bad_alloc&) {
  return 1;
}
#endif
