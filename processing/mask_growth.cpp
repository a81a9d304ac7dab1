#include "processing/mask_growth.h"

#include <algorithm>
#include <bit>

#include "core/big_memory.h"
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

 private:
  scratch<uint64_t> memory_;

 public:
  // What grows up by less than the size, down by the size, and up by just the size. Two more are the
  // caller's.
  uint64_t *const above, *const below, *const last, *const rows, *const blocked_rows;

  work(size_t part, size_t stride, int distance, uint32_t directions)
      : words(part),
        row(stride),
        size(distance),
        ways(directions),
        memory_(5 * (part + 2 * margin)),
        above(buffer(0)),
        below(buffer(1)),
        last(buffer(2)),
        rows(buffer(3)),
        blocked_rows(buffer(4)) {}

 private:
  uint64_t* buffer(int i) const {
    uint64_t* const begin = memory_.data() + i * (words + 2 * margin);
    std::fill_n(begin, margin, 0);
    std::fill_n(begin + margin + words, margin, 0);
    return begin + margin;
  }
};

// Rows side by side that grow along themselves must not reach each other.
inline size_t words_between(int distance) { return distance / 64 + 1; }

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

// Adds to the mask what any of the three reaches; returns how often a voxel was reached. The mask's rows
// follow each other, those of the buffers every `stride` words.
static int64_t add_reached(uint64_t* mask, const uint64_t* blocked, size_t rows, size_t words, size_t stride,
                           const work& w) {
  const size_t lanes = hn::Lanes(tag);
  const bool both_ways = w.ways == (GROW_UP | GROW_DOWN);
  auto sums = hn::Zero(tag);
  int64_t count = 0;
  for (size_t row = 0; row < rows; ++row, mask += words) {
    const uint64_t *const above = w.above + row * stride, *const below = w.below + row * stride,
                          *const last = w.last + row * stride;
    size_t i = 0;
    for (; i + lanes <= words; i += lanes) {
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
      if (both_ways) sums = hn::Add(sums, hn::PopulationCount(twice));
    }
    for (; i < words; ++i) {
      const uint64_t open = blocked ? ~blocked[i] : ~uint64_t{0};
      const uint64_t added = (above[i] | below[i] | last[i]) & ~mask[i] & open;
      count += std::popcount(added);
      if (both_ways) count += std::popcount(last[i] & ~above[i] & below[i] & open);
      mask[i] |= added;
    }
    if (blocked) blocked += words;
  }
  return count + static_cast<int64_t>(hn::GetLane(hn::SumOfLanes(tag, sums)));
}

// Takes `above` and `below`, which are the mask, to what they stand for.
static void reach(work* w) {
  std::fill_n(w->last, w->words, 0);
  if (w->ways & GROW_UP) {
    add_from_below(w->last, w->below, *w, w->size);  // `below` still is the mask, with its margins
    widen(w->above, *w, w->size - 1, add_from_below);
  }
  if (w->ways & GROW_DOWN) widen(w->below, *w, w->size, add_from_above);
}

static int64_t grow_across(uint64_t* mask, const uint64_t* blocked, work* w) {
  std::copy_n(mask, w->words, w->above);
  std::copy_n(mask, w->words, w->below);
  reach(w);
  return add_reached(mask, blocked, 1, w->words, 0, *w);
}

// All rows of a slice as a single one, with empty words between them for what grows beyond their ends.
// `valid` are the bits of the last word that are voxels.
static int64_t grow_along(uint64_t* mask, const uint64_t* blocked, size_t words, uint64_t valid, work* w) {
  const size_t stride = words + words_between(w->size), rows = w->words / stride;
  for (size_t row = 0; row < rows; ++row) {
    const uint64_t* const from = mask + row * words;
    uint64_t *const above = w->above + row * stride, *const below = w->below + row * stride;
    for (size_t i = 0; i < words; ++i) above[i] = below[i] = from[i];
    for (size_t i = words; i < stride; ++i) above[i] = below[i] = 0;
  }
  reach(w);
  for (size_t end = words - 1; ~valid && end < w->words; end += stride) {
    w->above[end] &= valid;
    w->last[end] &= valid;
  }
  return add_reached(mask, blocked, rows, words, stride, *w);
}

}  // namespace mask_growth::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace mask_growth {
HWY_EXPORT(grow_across);
HWY_EXPORT(grow_along);
}  // namespace mask_growth

int64_t grow_slice(voxel_mask* mask, const voxel_mask* blocked, int z, int axis, int size, uint32_t ways) {
  const size_t row = mask->words;
  const uint64_t* const closed = blocked ? blocked->row(0, z) : nullptr;
  if (axis == 1) {
    mask_growth::work work(row * mask->height, row, size, ways);
    return HWY_DYNAMIC_DISPATCH(mask_growth::grow_across)(mask->row(0, z), closed, &work);
  }
  const uint64_t valid = mask->width % 64 ? (uint64_t{1} << mask->width % 64) - 1 : ~uint64_t{0};
  mask_growth::work work((row + mask_growth::words_between(size)) * mask->height, 0, size, ways);
  return HWY_DYNAMIC_DISPATCH(mask_growth::grow_along)(mask->row(0, z), closed, row, valid, &work);
}

int64_t grow_mask(const char* title, voxel_mask* mask, const voxel_mask* blocked, int axis, int size,
                  uint32_t ways) {
  if (axis < 2) {
    const auto slice = [&](int64_t z) {
      return grow_slice(mask, blocked, static_cast<int>(z), axis, size, ways);
    };
    return count_slices(title, mask->depth, slice, at_abort::finish);
  }
  const size_t row = mask->words;
  constexpr int rows_together = 4;
  const auto across_slices = [&](int64_t at) {
    const int y = static_cast<int>(at) * rows_together;
    const size_t part = row * std::min(rows_together, mask->height - y);
    mask_growth::work work(part * mask->depth, part, size, ways);
    for (int z = 0; z < mask->depth; ++z) {
      std::copy_n(mask->row(y, z), part, work.rows + z * part);
      if (blocked) std::copy_n(blocked->row(y, z), part, work.blocked_rows + z * part);
    }
    const int64_t count = HWY_DYNAMIC_DISPATCH(mask_growth::grow_across)(
        work.rows, blocked ? work.blocked_rows : nullptr, &work);
    for (int z = 0; z < mask->depth; ++z) std::copy_n(work.rows + z * part, part, mask->row(y, z));
    return count;
  };
  return count_slices(title, (mask->height + rows_together - 1) / rows_together, across_slices,
                      at_abort::finish);
}
#endif
