// Neither way to a median sorts all values or branches on them, so a vector of voxels is done at once.
//
// Any neighbours: the bits of the median are found one after the other, from the highest in which the values
// differ. A bit is set if too little lies below the number that it makes.
//
// The 27 of a cube: the nine values of each column across the row are sorted once for the three voxels that
// see them. Three sorted columns side by side are sorted across, rank by rank. Of what that yields seven
// values are surely too small and seven too large; the median of the others, which lie in three sorted
// chains, needs few comparisons.
#include "processing/median_rows.h"

#include <algorithm>
#include <bit>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/median_rows.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_PROCESSING_MEDIAN_ROWS_SHARED
#define ZEMTAL_PROCESSING_MEDIAN_ROWS_SHARED
namespace median_rows {

// Sorted columns of a row: rank i of the voxel at x is rank(i)[x], from x = -1 to the width.
struct sorted_columns {
  uint16_t* first;
  size_t stride;

  uint16_t* rank(int i) const { return first + i * stride; }
};

}  // namespace median_rows
#endif

HWY_BEFORE_NAMESPACE();
namespace median_rows::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::ScalableTag<uint16_t> tag;
using vec = hn::Vec<decltype(tag)>;

// Calls body(x) for vectors that cover a row from `first` to `end`; the last one overlaps the one before it.
template <class Body>
HWY_INLINE void for_vectors(int first, int end, Body&& body) {
  const int lanes = static_cast<int>(hn::Lanes(tag));
  for (int x = first; x < end; x += lanes) body(std::min(x, end - lanes));
}

// ---- Any neighbours ----

// The bits up to the highest one that is set anywhere.
static HWY_INLINE int open_bits(vec differences) {
  int open = 65535;
  while (open &&
         hn::AllTrue(tag, hn::Eq(hn::And(differences, hn::Set(tag, static_cast<uint16_t>(~(open / 2)))),
                                 hn::Zero(tag)))) {
    open /= 2;
  }
  return open;
}

static HWY_INLINE vec select_at(std::span<const neighbour> neighbours, rule how, uint16_t limit, int x) {
  const auto value = [x](const neighbour& each) { return hn::LoadU(tag, each.row + x + each.dx); };
  vec smallest = hn::Set(tag, 65535), largest = hn::Zero(tag);
  for (const neighbour& each : neighbours) {
    smallest = hn::Min(smallest, value(each));
    largest = hn::Max(largest, value(each));
  }
  const int open = open_bits(hn::Xor(smallest, largest));
  vec best = hn::And(smallest, hn::Set(tag, static_cast<uint16_t>(~open)));
  for (int bit = (open + 1) / 2; bit; bit /= 2) {
    const vec candidate = hn::Or(best, hn::Set(tag, static_cast<uint16_t>(bit)));
    vec below = hn::Zero(tag), weight = below;
    uint16_t current = 0;
    for (const neighbour& each : neighbours) {
      if (each.weight != current) weight = hn::Set(tag, current = each.weight);
      below = hn::SaturatedAdd(below, hn::IfThenElseZero(hn::Lt(value(each), candidate), weight));
    }
    best = hn::IfThenElse(hn::Lt(below, hn::Set(tag, limit)), candidate, best);
  }
  if (how == MIDDLE) return best;

  vec before = hn::Zero(tag);
  for (const neighbour& each : neighbours) {
    before = hn::Max(before, hn::IfThenElseZero(hn::Lt(value(each), best), value(each)));
  }
  const vec bin = hn::And(best, hn::Set(tag, 0xff00));
  const vec other = hn::SaturatedSub(before, bin);
  const vec drawn = hn::Add(bin, hn::ShiftRight<1>(hn::Add(other, hn::Sub(best, bin))));
  const auto alone = hn::And(hn::Eq(other, hn::Zero(tag)), hn::Eq(hn::Min(smallest, bin), bin));
  return hn::IfThenElse(alone, best, drawn);
}

static void select_row(std::span<const neighbour> neighbours, rule how, uint16_t limit, int first, int end,
                       uint16_t* medians) {
  for_vectors(first, end, [&](int x) { hn::StoreU(select_at(neighbours, how, limit, x), tag, medians + x); });
}

static int lanes() { return static_cast<int>(hn::Lanes(tag)); }

// The same for the values that one voxel sees. `count` is a multiple of 16.
static int select_value(const int32_t* values, const int32_t* weights, size_t count, int limit) {
  const hn::CappedTag<int32_t, 16> wide;
  const size_t step = hn::Lanes(wide);
  auto smallest = hn::LoadU(wide, values), largest = smallest;
  for (size_t i = step; i < count; i += step) {
    smallest = hn::Min(smallest, hn::LoadU(wide, values + i));
    largest = hn::Max(largest, hn::LoadU(wide, values + i));
  }
  const int first = hn::GetLane(hn::MinOfLanes(wide, smallest));
  const int differences = first ^ hn::GetLane(hn::MaxOfLanes(wide, largest));
  const int open = static_cast<int>(std::bit_ceil(differences + 1u)) - 1;
  int best = first & ~open;
  for (int bit = (open + 1) / 2; bit; bit /= 2) {
    const auto candidate = hn::Set(wide, best | bit);
    auto below = hn::Zero(wide);
    for (size_t i = 0; i < count; i += step) {
      const auto smaller = hn::Lt(hn::LoadU(wide, values + i), candidate);
      below = hn::Add(below, hn::IfThenElseZero(smaller, hn::LoadU(wide, weights + i)));
    }
    if (hn::GetLane(hn::SumOfLanes(wide, below)) < limit) best |= bit;
  }
  return best;
}

// ---- The 27 neighbours in a cube ----

static HWY_INLINE void sort(vec& low, vec& high) {
  const vec smaller = hn::Min(low, high);
  high = hn::Max(low, high);
  low = smaller;
}

static HWY_INLINE void sort_eight(vec* v) {
  constexpr int8_t pairs[][2] = {{0, 2}, {1, 3}, {4, 6}, {5, 7}, {0, 4}, {1, 5}, {2, 6},
                                 {3, 7}, {0, 1}, {2, 3}, {4, 5}, {6, 7}, {2, 4}, {3, 5},
                                 {1, 4}, {3, 6}, {1, 2}, {3, 4}, {5, 6}};
  HWY_UNROLL(19)
  for (const auto& [low, high] : pairs) sort(v[low], v[high]);
}

// Sorts the columns of all voxels; the eight around the middle on their own, too, if they are asked for.
static HWY_INLINE void sort_columns(const cubes::nine_rows& rows, int width, const sorted_columns& columns,
                                    const sorted_columns* around) {
  for_vectors(0, width, [&](int x) {
    vec v[9];
    HWY_UNROLL(8)
    for (int i = 0; i < 8; ++i) v[i] = hn::LoadU(tag, rows[i < 4 ? i : i + 1] + x);
    v[8] = hn::LoadU(tag, rows[4] + x);
    sort_eight(v);
    if (around) {
      HWY_UNROLL(8)
      for (int i = 0; i < 8; ++i) hn::StoreU(v[i], tag, around->rank(i) + x);
    }
    HWY_UNROLL(8)
    for (int i = 0; i < 8; ++i) sort(v[i], v[8]);
    HWY_UNROLL(9)
    for (int i = 0; i < 9; ++i) hn::StoreU(v[i], tag, columns.rank(i) + x);
  });
}

// The median of three sorted columns, given as functions from rank to values.
template <class Left, class Middle, class Right>
static HWY_INLINE vec median_of_columns(Left&& left, Middle&& middle, Right&& right) {
  vec low[4], mid[5], high[4];  // chains of those that may be the median
  HWY_UNROLL(9)
  for (int i = 0; i < 9; ++i) {
    vec a = left(i), b = middle(i);
    const vec c = right(i);
    sort(a, b);
    if (i < 4) high[i] = hn::Max(b, c);
    if (i > 4) low[i - 5] = hn::Min(a, c);
    if (i > 1 && i < 7) mid[i - 2] = hn::Max(a, hn::Min(b, c));
  }
  // Merge two chains into one.
  HWY_UNROLL(4)
  for (int i = 0; i < 4; ++i) sort(low[i], high[i]);
  sort(low[2], high[0]);
  sort(low[3], high[1]);
  sort(low[1], low[2]);
  sort(low[3], high[0]);
  sort(high[1], high[2]);
  // The seventh of thirteen: the smallest of what takes i values from one chain and 7 - i from the other.
  vec result = high[2];
  result = hn::Min(result, hn::Max(high[1], mid[0]));
  result = hn::Min(result, hn::Max(high[0], mid[1]));
  result = hn::Min(result, hn::Max(low[3], mid[2]));
  result = hn::Min(result, hn::Max(low[2], mid[3]));
  return hn::Min(result, hn::Max(low[1], mid[4]));
}

static void cube_medians(const cubes::nine_rows& rows, int width, const sorted_columns& columns,
                         uint16_t* medians) {
  sort_columns(rows, width, columns, nullptr);
  for_vectors(0, width, [&](int x) {
    const auto at = [&](int shift) {
      return [&, shift](int i) { return hn::LoadU(tag, columns.rank(i) + x + shift); };
    };
    hn::StoreU(median_of_columns(at(-1), at(0), at(1)), tag, medians + x);
  });
}

static void cube_bounds(const cubes::nine_rows& rows, int width, const sorted_columns& columns,
                        const sorted_columns& around, uint16_t* lowest, uint16_t* highest) {
  sort_columns(rows, width, columns, &around);
  for_vectors(0, width, [&](int x) {
    const auto middle = [&](int i) { return hn::LoadU(tag, columns.rank(i) + x); };
    const auto right = [&](int i) { return hn::LoadU(tag, columns.rank(i) + x + 1); };
    const auto left = [&](int i) { return hn::LoadU(tag, around.rank(i) + x - 1); };
    const auto left_least = [&](int i) { return i == 0 ? hn::Zero(tag) : left(i - 1); };
    const auto left_most = [&](int i) { return i == 8 ? hn::Set(tag, 65535) : left(i); };
    hn::StoreU(median_of_columns(left_least, middle, right), tag, lowest + x);
    hn::StoreU(median_of_columns(left_most, middle, right), tag, highest + x);
  });
}

// ---- Results ----

// Returns the number of voxels done, a multiple of the vectors' length.
static size_t write_bytes(const uint16_t* medians, const uint16_t* grey, size_t count, uint8_t* low,
                          uint8_t* high, size_t* marked) {
  const hn::Rebind<uint8_t, decltype(tag)> bytes;
  const vec marker = hn::Set(tag, 65535);
  size_t x = 0;
  for (; x + hn::Lanes(tag) <= count; x += hn::Lanes(tag)) {
    const auto keeps = hn::Eq(hn::LoadU(tag, grey + x), marker);
    if (!hn::AllFalse(tag, keeps)) *marked += hn::CountTrue(tag, keeps);
    const vec value = hn::IfThenElse(keeps, marker, hn::LoadU(tag, medians + x));
    hn::StoreU(hn::TruncateTo(bytes, value), bytes, low + x);
    hn::StoreU(hn::TruncateTo(bytes, hn::ShiftRight<8>(value)), bytes, high + x);
  }
  return x;
}

}  // namespace median_rows::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace median_rows {

HWY_EXPORT(lanes);
HWY_EXPORT(select_row);
HWY_EXPORT(select_value);
HWY_EXPORT(cube_medians);
HWY_EXPORT(cube_bounds);
HWY_EXPORT(write_bytes);

static int limit_of(rule how, int weight) { return how == MIDDLE ? weight / 2 + 1 : weight / 2; }

constexpr size_t group = 16;  // numbers that select_value takes at once

single_voxels::single_voxels(std::span<const neighbour> neighbours, rule how, int width)
    : neighbours_(neighbours),
      how_(how),
      width_(width),
      values_(neighbours.size() + group),
      weights_(neighbours.size() + group) {}

uint16_t single_voxels::select(int x) {
  size_t count = 0;
  int weight = 0;
  for (const neighbour& each : neighbours_) {
    const int at = x + each.dx;
    if (at < 0 || at >= width_) continue;
    values_[count] = each.row[at];
    weights_[count++] = each.weight;
    weight += each.weight;
  }
  const std::span<const int32_t> seen(values_.data(), count);
  for (; count % group; ++count) {
    values_[count] = values_[0];
    weights_[count] = 0;
  }
  const int best =
      HWY_DYNAMIC_DISPATCH(select_value)(values_.data(), weights_.data(), count, limit_of(how_, weight));
  if (how_ == MIDDLE) return static_cast<uint16_t>(best);

  const int bin = best & 0xff00;
  int smallest = best, before = 0;
  for (const int value : seen) {
    smallest = std::min(smallest, value);
    before = std::max(before, value < best ? value : 0);
  }
  const int other = std::max(before - bin, 0);
  const bool alone = other == 0 && smallest >= bin;
  return static_cast<uint16_t>(alone ? best : bin + (other + best - bin) / 2);
}

void select(std::span<const neighbour> neighbours, rule how, int width, uint16_t* medians) {
  int reach = 0, weight = 0;
  for (const neighbour& each : neighbours) {
    reach = std::max(reach, std::abs(each.dx));
    weight += each.weight;
  }
  int first = reach, end = width - reach;
  if (end - first < HWY_DYNAMIC_DISPATCH(lanes)()) first = end = width;
  HWY_DYNAMIC_DISPATCH(select_row)
  (neighbours, how, static_cast<uint16_t>(limit_of(how, weight)), first, end, medians);
  single_voxels ends(neighbours, how, width);
  for (int x = 0; x < first; ++x) medians[x] = ends.select(x);
  for (int x = end; x < width; ++x) medians[x] = ends.select(x);
}

// Each rank begins at a whole vector and has room for one voxel on either side: nine of whole columns, then
// eight of those without their middle.
cubes::cubes(int width)
    : width_(width), stride_((width + 2 * vector - 1) / vector * vector), ranks_(17 * stride_ + 2 * vector) {
  // Nine values are missing beside the first and the last voxel. Four small and five large ones in their
  // place leave the median.
  for (int i = 0; i < 17; ++i) {
    uint16_t* const row = rank(i);
    const int number = i < 9 ? i : i - 9 + 1;  // of the eight, the smallest is missing
    row[-1] = row[width] = number < 4 ? 0 : 65535;
  }
}

uint16_t* cubes::rank(int i) {
  const size_t unused = reinterpret_cast<uintptr_t>(ranks_.data()) / sizeof(uint16_t) % vector;
  return ranks_.data() + 2 * vector - unused + i * stride_;
}

void cubes::medians(const nine_rows& rows, uint16_t* medians) {
  HWY_DYNAMIC_DISPATCH(cube_medians)(rows, width_, {rank(0), stride_}, medians);
}

void cubes::bounds(const nine_rows& rows, uint16_t* lowest, uint16_t* highest) {
  HWY_DYNAMIC_DISPATCH(cube_bounds)
  (rows, width_, {rank(0), stride_}, {rank(9), stride_}, lowest, highest);
}

size_t write_back(const uint16_t* medians, std::span<const uint16_t> grey, uint8_t* low, uint8_t* high) {
  size_t marked = 0;
  size_t x = HWY_DYNAMIC_DISPATCH(write_bytes)(medians, grey.data(), grey.size(), low, high, &marked);
  for (; x < grey.size(); ++x) {
    const uint16_t value = grey[x] == 65535 ? 65535 : medians[x];
    marked += grey[x] == 65535;
    low[x] = static_cast<uint8_t>(value);
    high[x] = static_cast<uint8_t>(value >> 8);
  }
  return grey.size() - marked;
}

}  // namespace median_rows
#endif
