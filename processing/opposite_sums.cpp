#include "processing/opposite_sums.h"

#include <algorithm>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/opposite_sums.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_PROCESSING_OPPOSITE_SUMS_SHARED
#define ZEMTAL_PROCESSING_OPPOSITE_SUMS_SHARED
static constexpr int middle = 32768;  // taken from all grey values, so that every sum is exact
#endif

HWY_BEFORE_NAMESPACE();
namespace opposite::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::CappedTag<double, 8> tag;

// Adds after[x + d] * before[x - d] for all d from first to last. May touch 32 values behind the width.
static void add_products(const double* after, const double* before, int first, int last, int width,
                         double* sums) {
  const ptrdiff_t lanes = hn::Lanes(tag);
  for (ptrdiff_t x = 0; x < width; x += 4 * lanes) {
    auto a = hn::LoadU(tag, sums + x), b = hn::LoadU(tag, sums + x + lanes),
         c = hn::LoadU(tag, sums + x + 2 * lanes), d = hn::LoadU(tag, sums + x + 3 * lanes);
    for (int way = first; way <= last; ++way) {
      const double *const up = after + x + way, *const down = before + x - way;
      a = hn::MulAdd(hn::LoadU(tag, up), hn::LoadU(tag, down), a);
      b = hn::MulAdd(hn::LoadU(tag, up + lanes), hn::LoadU(tag, down + lanes), b);
      c = hn::MulAdd(hn::LoadU(tag, up + 2 * lanes), hn::LoadU(tag, down + 2 * lanes), c);
      d = hn::MulAdd(hn::LoadU(tag, up + 3 * lanes), hn::LoadU(tag, down + 3 * lanes), d);
    }
    hn::StoreU(a, tag, sums + x);
    hn::StoreU(b, tag, sums + x + lanes);
    hn::StoreU(c, tag, sums + x + 2 * lanes);
    hn::StoreU(d, tag, sums + x + 3 * lanes);
  }
}

// As numbers around 0; adds them to the sums, too.
static void load(const uint16_t* grey, int width, double* values, double* sums) {
  const int lanes = static_cast<int>(hn::Lanes(tag));
  const hn::Rebind<uint16_t, decltype(tag)> narrow;
  const hn::Rebind<int32_t, decltype(tag)> whole;
  int x = 0;
  for (; x + lanes <= width; x += lanes) {
    const auto from = hn::Sub(hn::PromoteTo(whole, hn::LoadU(narrow, grey + x)), hn::Set(whole, middle));
    const auto value = hn::PromoteTo(tag, from);
    hn::StoreU(value, tag, values + x);
    hn::StoreU(hn::Add(hn::LoadU(tag, sums + x), value), tag, sums + x);
  }
  for (; x < width; ++x) {
    values[x] = grey[x] - middle;
    sums[x] += values[x];
  }
}

}  // namespace opposite::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace opposite {
HWY_EXPORT(add_products);
HWY_EXPORT(load);
}  // namespace opposite

static constexpr int overrun = 32;

opposite_sums::opposite_sums(const voxel_block& block, const voxel_position& reach)
    : reach_{std::min(reach.x, block.width - 1), reach.y, reach.z},
      width_(block.width),
      margin_(static_cast<size_t>(reach_.x) + overrun),
      after_(width_ + 2 * margin_),
      before_(after_),
      products_(width_ + overrun),
      total_(width_),
      sums_(width_) {}

void opposite_sums::load(const voxel_row& row, std::vector<double>* values) {
  HWY_DYNAMIC_DISPATCH(opposite::load)(row.grey, width_, values->data() + margin_, total_.data());
}

void opposite_sums::look_at(const voxel_row& row) {
  const auto add_products = HWY_DYNAMIC_DISPATCH(opposite::add_products);
  const voxel_block& block = *row.block;
  std::ranges::fill(products_, 0.0);
  std::ranges::fill(total_, 0.0);
  const int far_y = std::min({reach_.y, row.y, block.height - 1 - row.y}),
            far_z = std::min({reach_.z, row.z, block.slices - 1 - row.z});
  // Each pair is met twice: one half of the ways will do.
  for (int dz = 0; dz <= far_z; ++dz) {
    for (int dy = dz ? -far_y : 1; dy <= far_y; ++dy) {
      load(block.row(row.y + dy, row.z + dz), &after_);
      load(block.row(row.y - dy, row.z - dz), &before_);
      add_products(after_.data() + margin_, before_.data() + margin_, -reach_.x, reach_.x, width_,
                   products_.data());
    }
  }
  load(row, &after_);
  add_products(after_.data() + margin_, after_.data() + margin_, 1, reach_.x, width_, products_.data());

  // (a - c) (b - c) = a b - c (a + b) + c^2
  const int64_t rows = (int64_t{2} * far_y + 1) * (2 * far_z + 1);
  const auto mean_part = [&](int x) { return static_cast<int64_t>(total_[x]); };
  int64_t in_box = 0;  // from `first` to `last`
  int first = 0, last = -1;
  for (int x = 0; x < width_; ++x) {
    const int far = std::min({reach_.x, x, width_ - 1 - x});
    while (last < x + far) in_box += mean_part(++last);
    while (last > x + far) in_box -= mean_part(last--);
    while (first < x - far) in_box -= mean_part(first++);
    const int64_t centre = row.grey[x] - middle, others = in_box - centre;
    const int64_t pairs = (rows * (2 * far + 1) - 1) / 2;
    sums_[x] = 2 * (static_cast<int64_t>(products_[x]) - centre * others + pairs * centre * centre);
  }
}
#endif
