#include "processing/mask_growth.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "core/waitbar.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/mask_growth.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_PROCESSING_MASK_GROWTH_SHARED
#define ZEMTAL_PROCESSING_MASK_GROWTH_SHARED
namespace mask_growth {

constexpr int margin =
    32;  // words around a buffer that whole vectors and the longest step along a row may touch

struct work {
  size_t words;  // of the part that grows at once
  size_t row;    // the words between neighbours along the axis; 0 when it runs along the row
  int size;
  uint32_t ways;
  // What grows up by less than the size, down by the size, and up by just the size.
  std::vector<uint64_t> above, below, last;

  work(size_t part, size_t stride, int distance, uint32_t directions)
      : words(part),
        row(stride),
        size(distance),
        ways(directions),
        above(words + 2 * margin),
        below(above),
        last(above) {}
};

}  // namespace mask_growth
#endif

HWY_BEFORE_NAMESPACE();
namespace mask_growth::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::CappedTag<uint64_t, 8> tag;

// Adds to `to` what `from`, which may be the same, has `step` positions further down or up. Vectors are taken
// in the order in which no word is read after it was changed.
static void add_from_below(uint64_t* to, const uint64_t* from, const work& w, int step) {
  const size_t lanes = hn::Lanes(tag);
  if (w.row) {
    const size_t far = step * w.row;
    size_t i = w.words;
    for (; i >= far + lanes; i -= lanes) {
      uint64_t* const at = to + i - lanes;
      hn::StoreU(hn::Or(hn::LoadU(tag, at), hn::LoadU(tag, from + i - lanes - far)), tag, at);
    }
    while (i-- > far) to[i] |= from[i - far];
    return;
  }
  const int bits = step % 64;
  const size_t last = (w.words - 1) / lanes * lanes;
  for (size_t i = last;; i -= lanes) {
    const uint64_t* const source = from + i - step / 64;
    auto moved = hn::ShiftLeftSame(hn::LoadU(tag, source), bits);
    if (bits) moved = hn::Or(moved, hn::ShiftRightSame(hn::LoadU(tag, source - 1), 64 - bits));
    hn::StoreU(hn::Or(hn::LoadU(tag, to + i), moved), tag, to + i);
    if (i == 0) break;
  }
}

static void add_from_above(uint64_t* to, const uint64_t* from, const work& w, int step) {
  const size_t lanes = hn::Lanes(tag);
  if (w.row) {
    const size_t far = step * w.row;
    size_t i = 0;
    for (; i + far + lanes <= w.words; i += lanes) {
      hn::StoreU(hn::Or(hn::LoadU(tag, to + i), hn::LoadU(tag, from + i + far)), tag, to + i);
    }
    for (; i + far < w.words; ++i) to[i] |= from[i + far];
    return;
  }
  const int bits = step % 64;
  for (size_t i = 0; i < w.words; i += lanes) {
    const uint64_t* const source = from + i + step / 64;
    auto moved = hn::ShiftRightSame(hn::LoadU(tag, source), bits);
    if (bits) moved = hn::Or(moved, hn::ShiftLeftSame(hn::LoadU(tag, source + 1), 64 - bits));
    hn::StoreU(hn::Or(hn::LoadU(tag, to + i), moved), tag, to + i);
  }
}

// Adds in steps that double until all up to `distance` is there.
template <class Add>
static void widen(uint64_t* words, const work& w, int distance, const Add& add) {
  for (int reached = 0; reached < distance;) {
    const int step = std::min(reached + 1, distance - reached);
    add(words, words, w, step);
    reached += step;
  }
}

// Adds to the mask what any of the three reaches; returns how often a voxel was reached.
static int64_t add_reached(uint64_t* mask, const uint64_t* blocked, const work& w, const uint64_t* above,
                           const uint64_t* below, const uint64_t* last) {
  const size_t lanes = hn::Lanes(tag);
  const bool both = w.ways == (GROW_UP | GROW_DOWN);
  auto sums = hn::Zero(tag);
  size_t i = 0;
  for (; i + lanes <= w.words; i += lanes) {
    const auto up = hn::LoadU(tag, above + i), down = hn::LoadU(tag, below + i),
               end = hn::LoadU(tag, last + i);
    const auto old = hn::LoadU(tag, mask + i);
    auto added = hn::AndNot(old, hn::Or(up, hn::Or(down, end)));
    auto twice = hn::AndNot(up, hn::And(end, down));
    if (blocked) {
      const auto closed = hn::LoadU(tag, blocked + i);
      added = hn::AndNot(closed, added);
      twice = hn::AndNot(closed, twice);
    }
    hn::StoreU(hn::Or(old, added), tag, mask + i);
    sums = hn::Add(sums, hn::PopulationCount(added));
    if (both) sums = hn::Add(sums, hn::PopulationCount(twice));
  }
  auto count = static_cast<int64_t>(hn::GetLane(hn::SumOfLanes(tag, sums)));
  for (; i < w.words; ++i) {
    const uint64_t open = blocked ? ~blocked[i] : ~uint64_t{0};
    const uint64_t added = (above[i] | below[i] | last[i]) & ~mask[i] & open;
    count += std::popcount(added);
    if (both) count += std::popcount(last[i] & ~above[i] & below[i] & open);
    mask[i] |= added;
  }
  return count;
}

// `valid` are the bits of the last word that are voxels.
static int64_t grow(uint64_t* mask, const uint64_t* blocked, uint64_t valid, work* w) {
  uint64_t *const above = w->above.data() + margin, *const below = w->below.data() + margin,
                  *const last = w->last.data() + margin;
  for (uint64_t* const buffer : {above, below}) {
    std::copy_n(mask, w->words, buffer);
    std::fill_n(buffer + w->words, 8, 0);  // where whole vectors have left something
  }
  std::fill_n(last, w->words, 0);
  if (w->ways & GROW_UP) {
    // `below` still is the mask, with its margins.
    add_from_below(last, below, *w, w->size);
    widen(above, *w, w->size - 1, add_from_below);
  }
  if (w->ways & GROW_DOWN) widen(below, *w, w->size, add_from_above);
  if (!w->row) last[w->words - 1] &= valid, above[w->words - 1] &= valid;
  return add_reached(mask, blocked, *w, above, below, last);
}

}  // namespace mask_growth::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace mask_growth {
HWY_EXPORT(grow);
}  // namespace mask_growth

int64_t grow_mask(const char* title, voxel_mask* mask, const voxel_mask* blocked, int axis, int size,
                  uint32_t ways) {
  const auto grow = HWY_DYNAMIC_DISPATCH(mask_growth::grow);
  const size_t row = mask->words;
  const uint64_t valid = mask->width % 64 ? (uint64_t{1} << mask->width % 64) - 1 : ~uint64_t{0};
  const auto blocked_row = [&](int y, int z) { return blocked ? blocked->row(y, z) : nullptr; };

  const auto along_rows = [&](int64_t at) {
    const int z = static_cast<int>(at);
    mask_growth::work work(row, 0, size, ways);
    int64_t count = 0;
    for (int y = 0; y < mask->height; ++y) count += grow(mask->row(y, z), blocked_row(y, z), valid, &work);
    return count;
  };
  const auto across_rows = [&](int64_t at) {
    const int z = static_cast<int>(at);
    mask_growth::work work(row * mask->height, row, size, ways);
    return grow(mask->row(0, z), blocked_row(0, z), valid, &work);
  };
  const auto across_slices = [&](int64_t at) {
    const int y = static_cast<int>(at);
    mask_growth::work work(row * mask->depth, row, size, ways);
    std::vector<uint64_t> rows(work.words), blocked_rows(blocked ? work.words : 0);
    for (int z = 0; z < mask->depth; ++z) {
      std::copy_n(mask->row(y, z), row, &rows[z * row]);
      if (blocked) std::copy_n(blocked->row(y, z), row, &blocked_rows[z * row]);
    }
    const int64_t count = grow(rows.data(), blocked ? blocked_rows.data() : nullptr, valid, &work);
    for (int z = 0; z < mask->depth; ++z) std::copy_n(&rows[z * row], row, mask->row(y, z));
    return count;
  };
  if (axis == 0) return count_slices(title, mask->depth, along_rows, at_abort::finish);
  if (axis == 1) return count_slices(title, mask->depth, across_rows, at_abort::finish);
  return count_slices(title, mask->height, across_slices, at_abort::finish);
}
#endif
