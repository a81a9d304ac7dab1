#include "processing/voxel_mask.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <climits>
#include <cstring>

#include "core/parallel.h"
#include "volume/sets.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/voxel_mask.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace voxel_bits::HWY_NAMESPACE {
// Here, because not every machine has an instruction for it.
static int64_t count(const uint64_t* row, size_t words) {
  int64_t sum = 0;
  for (size_t i = 0; i < words; ++i) sum += std::popcount(row[i]);
  return sum;
}

#if HWY_TARGET == HWY_SCALAR || HWY_TARGET == HWY_EMU128
static void mark(const uint8_t* low, const uint8_t* high, const uint8_t* classes, int width, uint64_t* row) {
  std::fill_n(row, (width + 63) / 64, 0);
  for (int x = 0; x < width; ++x) {
    const int value = classes[x];
    const int member = (value < 128 ? low : high)[value & 15] >> (value >> 4 & 7) & 1;
    row[x / 64] |= static_cast<uint64_t>(member) << x % 64;
  }
}

static void fill(uint8_t* classes, int width, const uint64_t* row, uint8_t value) {
  for (int x = 0; x < width; ++x) {
    if (row[x / 64] >> x % 64 & 1) classes[x] = value;
  }
}
#else
namespace hn = hwy::HWY_NAMESPACE;

const hn::CappedTag<uint8_t, 64> tag;
using vector = hn::Vec<decltype(tag)>;

// Calls body(classes, bytes of the mask) for whole vectors; the rest passes through a copy.
template <class Classes, class Bits, class Body>
HWY_INLINE void for_vectors(Classes* classes, int width, Bits* row, Body&& body) {
  const int lanes = static_cast<int>(hn::Lanes(tag));
  auto* bits = reinterpret_cast<std::conditional_t<std::is_const_v<Bits>, const uint8_t, uint8_t>*>(row);
  int x = 0;
  for (; x + lanes <= width; x += lanes) body(classes + x, bits + x / 8);
  if (x == width) return;
  uint8_t rest[64] = {}, rest_bits[8] = {};
  std::memcpy(rest, classes + x, width - x);
  const size_t bytes = (width - x + 7) / 8;
  if constexpr (std::is_const_v<Bits>) std::memcpy(rest_bits, bits + x / 8, bytes);
  body(rest, rest_bits);
  if constexpr (!std::is_const_v<Bits>) std::memcpy(bits + x / 8, rest_bits, bytes);
  if constexpr (!std::is_const_v<Classes>) std::memcpy(classes + x, rest, width - x);
}

static void mark(const uint8_t* low_table, const uint8_t* high_table, const uint8_t* classes, int width,
                 uint64_t* row) {
  alignas(16) static constexpr uint8_t bit_of[16] = {1, 2, 4, 8, 16, 32, 64, 128,
                                                     1, 2, 4, 8, 16, 32, 64, 128};
  const vector low = hn::LoadDup128(tag, low_table), high = hn::LoadDup128(tag, high_table);
  const vector bits = hn::LoadDup128(tag, bit_of), nibble = hn::Set(tag, 15);
  const hn::Repartition<uint16_t, decltype(tag)> wide;
  row[(width - 1) / 64] = 0;
  for_vectors(classes, width, row, [&](const uint8_t* from, uint8_t* to) {
    const vector value = hn::LoadU(tag, from);
    const vector upper = hn::And(hn::BitCast(tag, hn::ShiftRight<4>(hn::BitCast(wide, value))), nibble);
    const vector lower = hn::And(value, nibble);
    const auto above = hn::TestBit(value, hn::Set(tag, 128));
    const vector members =
        hn::IfThenElse(above, hn::TableLookupBytes(high, lower), hn::TableLookupBytes(low, lower));
    hn::StoreMaskBits(tag, hn::TestBit(members, hn::TableLookupBytes(bits, upper)), to);
  });
  if (width % 64) row[width / 64] &= (uint64_t{1} << width % 64) - 1;
}

static void fill(uint8_t* classes, int width, const uint64_t* row, uint8_t value) {
  const vector all = hn::Set(tag, value);
  for_vectors(classes, width, row, [&](uint8_t* at, const uint8_t* bits) {
    uint8_t padded[8] = {};
    std::memcpy(padded, bits, std::max<size_t>(hn::Lanes(tag) / 8, 1));
    const auto chosen = hn::LoadMaskBits(tag, padded);
    if (!hn::AllFalse(tag, chosen)) hn::StoreU(hn::IfThenElse(chosen, all, hn::LoadU(tag, at)), tag, at);
  });
}

#endif

}  // namespace voxel_bits::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace voxel_bits {
HWY_EXPORT(mark);
HWY_EXPORT(fill);
HWY_EXPORT(count);
}  // namespace voxel_bits

template <class Body>
static void for_rows(const voxel_mask& mask, Body&& body) {
  parallel_bands(mask.depth, 1, [&](int64_t z, int64_t, int) {
    for (int y = 0; y < mask.height; ++y) body(y, static_cast<int>(z));
  });
}

// Calls body(y, width) for the rows of a slice, or once for all where they leave no gap between them.
template <class Body>
static void for_runs(const voxel_mask& mask, Body&& body) {
  const int64_t slice = int64_t{mask.width} * mask.height;
  if (mask.width % 64 == 0 && slice <= INT_MAX) return body(0, static_cast<int>(slice));
  for (int y = 0; y < mask.height; ++y) body(y, mask.width);
}

voxel_mask::voxel_mask(int mask_width, int mask_height, int mask_depth)
    : width(mask_width),
      height(mask_height),
      depth(mask_depth),
      words((static_cast<size_t>(mask_width) + 63) / 64),
      bits_(words * mask_height * mask_depth) {}

voxel_mask::voxel_mask(const voxels<const uint8_t>& classes, const class_selection& selected)
    : voxel_mask(classes.width, classes.height, classes.depth) {
  parallel_bands(depth, 1, [&](int64_t first, int64_t, int) {
    const int z = static_cast<int>(first);
    for_runs(*this, [&](int y, int count) { selected.mark(classes.row(y, z).data(), count, row(y, z)); });
  });
}

int64_t voxel_mask::count() const {
  std::atomic<int64_t> sum{0};
  parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
    int64_t mine = 0;
    const uint64_t *word = row(0, static_cast<int>(first)), *const end =
                                                                word + (last - first) * height * words;
    while (word != end) mine += std::popcount(*word++);
    sum += mine;
  });
  return sum;
}

void voxel_mask::clear() {
  for_rows(*this, [&](int y, int z) { std::fill_n(row(y, z), words, 0); });
}

void voxel_mask::remove(const voxel_mask& others) {
  for_rows(*this, [&](int y, int z) {
    for (size_t i = 0; i < words; ++i) row(y, z)[i] &= ~others.row(y, z)[i];
  });
}

void voxel_mask::keep(const voxel_mask& others) {
  for_rows(*this, [&](int y, int z) {
    for (size_t i = 0; i < words; ++i) row(y, z)[i] &= others.row(y, z)[i];
  });
}

int64_t count_marked(const uint64_t* row, size_t words) {
  return HWY_DYNAMIC_DISPATCH(voxel_bits::count)(row, words);
}

class_selection::class_selection(uint32_t set) {
  for (int value = 0; value < 256; ++value) {
    if (sets[value] & set) tables_[value / 128][value & 15] |= static_cast<uint8_t>(1 << (value >> 4 & 7));
  }
}

class_selection class_selection::all() {
  class_selection selected(0);
  std::fill_n(&selected.tables_[0][0], sizeof selected.tables_, 255);
  return selected;
}

class_selection class_selection::only(uint8_t value) {
  class_selection selected(0);
  selected.tables_[value / 128][value & 15] = static_cast<uint8_t>(1 << (value >> 4 & 7));
  return selected;
}

void class_selection::mark(const uint8_t* classes, int width, uint64_t* row) const {
  HWY_DYNAMIC_DISPATCH(voxel_bits::mark)(tables_[0], tables_[1], classes, width, row);
}

void class_change::set_map(const uint8_t (&map)[256]) {
  bool first = true;
  for (int value = 0; value < 256; ++value) {
    const bool selected = from_.has(static_cast<uint8_t>(value));
    map_[value] = selected ? map[value] : static_cast<uint8_t>(value);
    if (!selected) continue;
    all_stay_ &= map[value] == value;
    only_target_ = first || only_target_ == map[value] ? map[value] : -1;
    first = false;
  }
}

class_change::class_change(uint32_t from, const uint8_t (&map)[256]) : from_(from) { set_map(map); }

class_change::class_change(uint32_t from, uint32_t to) : from_(from) {
  uint8_t map[256];
  sets_makemaptrans(from, to, map);
  set_map(map);
}

class_change::class_change(uint8_t target) : from_(class_selection::all()) {
  uint8_t map[256];
  std::fill_n(map, std::size(map), target);
  set_map(map);
}

void class_change::apply(const voxels<uint8_t>& classes, const voxel_mask& marked) const {
  if (all_stay_) return;  // no need to look
  parallel_bands(marked.depth, 1,
                 [&](int64_t z, int64_t, int) { apply(classes, marked, static_cast<int>(z)); });
}

void class_change::apply(const voxels<uint8_t>& classes, const voxel_mask& marked, int z) const {
  for_runs(marked, [&](int y, int count) { apply(classes.row(y, z).data(), count, marked.row(y, z)); });
}

void class_change::apply(uint8_t* classes, int width, const uint64_t* row) const {
  if (all_stay_) return;
  if (only_target_ >= 0) {
    HWY_DYNAMIC_DISPATCH(voxel_bits::fill)(classes, width, row, static_cast<uint8_t>(only_target_));
    return;
  }
  for (int first = 0; first < width; first += 64) {
    for (uint64_t left = row[first / 64]; left; left &= left - 1) {
      uint8_t& value = classes[first + std::countr_zero(left)];
      value = map_[value];
    }
  }
}

// Exchanges the rows and columns of 64 x 64 bits: halves of halves, down to single bits.
static void transpose(uint64_t (&block)[64]) {
  uint64_t mask = 0xffffffff;
  for (int size = 32; size; size /= 2, mask ^= mask << size) {
    for (int i = 0; i < 64; i = (i + size + 1) & ~size) {
      const uint64_t change = (block[i] >> size ^ block[i + size]) & mask;
      block[i] ^= change << size;
      block[i + size] ^= change;
    }
  }
}

// The bits of rows from_row(0), from_row(1), ... become the columns of rows to_row(0), to_row(1), ...
template <class From, class To>
static void transpose_rows(int rows, int columns, const From& from_row, const To& to_row) {
  for (int y = 0; y < rows; y += 64) {
    for (int x = 0; x < columns; x += 64) {
      uint64_t block[64] = {};
      for (int i = 0; i < std::min(64, rows - y); ++i) block[i] = from_row(y + i)[x / 64];
      transpose(block);
      for (int i = 0; i < std::min(64, columns - x); ++i) to_row(x + i)[y / 64] = block[i];
    }
  }
}

voxel_mask::voxel_mask(const voxel_mask& source, int axis)
    : voxel_mask(axis == 0 ? source.height : source.width, axis == 2 ? source.height : source.depth,
                 axis == 0   ? source.width
                 : axis == 1 ? source.height
                             : source.depth) {
  parallel_slabs(source.depth, [&](int64_t first, int64_t last, int) {
    for (int z = static_cast<int>(first); z < last; ++z) {
      if (axis == 0) {
        transpose_rows(
            source.height, source.width, [&](int y) { return source.row(y, z); },
            [&](int x) { return row(z, x); });
        continue;
      }
      for (int y = 0; y < source.height; ++y) {
        std::copy_n(source.row(y, z), words, axis == 1 ? row(z, y) : row(y, z));
      }
    }
  });
}

void voxel_mask::turn_back(const voxel_mask& turned, int axis) {
  parallel_slabs(depth, [&](int64_t first, int64_t last, int) {
    for (int z = static_cast<int>(first); z < last; ++z) {
      if (axis == 0) {
        transpose_rows(
            width, height, [&](int x) { return turned.row(z, x); }, [&](int y) { return row(y, z); });
        continue;
      }
      for (int y = 0; y < height; ++y) {
        std::copy_n(axis == 1 ? turned.row(z, y) : turned.row(y, z), words, row(y, z));
      }
    }
  });
}
#endif
