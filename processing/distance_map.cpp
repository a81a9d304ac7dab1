// The chessboard distance of every voxel to the nearest seed, at the speed of memory.
//
// A slice is mapped by itself first, rows by doubling steps, then rows against each other. Slices then sweep
// over their neighbours: what is d away in one slice is at most d + 1 away in the next, wherever it lies
// within one step. The workers do this for slabs of their own. What lies in other slabs reaches a slab
// through the slice beyond its edge: the planes that carry it are worked out slab by slab, then every slab
// takes them in at once, and stops at the first slice where they bring nothing nearer.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <vector>

#include "core/parallel.h"
#include "core/waitbar.h"
#include "processing/distance.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/distance_map.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_PROCESSING_DISTANCE_MAP_SHARED
#define ZEMTAL_PROCESSING_DISTANCE_MAP_SHARED
namespace distance_map {

constexpr int margin = 256;  // bytes around a row that whole vectors and the longest step may touch

// Rows of one slice, each with its margins of "nothing near".
class padded_rows {
 public:
  padded_rows(int width, int count) : stride_(width + 2 * margin), data_(stride_ * count, 255) {}
  uint8_t* row(int i) { return data_.data() + i * stride_ + margin; }

 private:
  size_t stride_;
  std::vector<uint8_t> data_;
};

}  // namespace distance_map
#endif

HWY_BEFORE_NAMESPACE();
namespace distance_map::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::ScalableTag<uint8_t> tag;

// Calls body(x) for every vector of a row, the last one overlapping where the row is long enough. A row
// shorter than a vector is worked on in a padded copy by the callers.
template <class Body>
HWY_INLINE void for_row(int width, Body&& body) {
  const int lanes = static_cast<int>(hn::Lanes(tag));
  for (int x = 0; x < width; x += lanes) body(x);
}

// In a padded row: 0 stays, all else becomes the distance along the row. `spare` is a padded row, too.
static void row_distances(uint8_t* row, uint8_t* spare, int width) {
  auto any_seed = hn::Zero(tag);
  const auto none = hn::Set(tag, 255);
  for_row(width, [&](int x) {
    const auto value = hn::IfThenElse(hn::Eq(hn::LoadU(tag, row + x), hn::Zero(tag)), hn::Zero(tag), none);
    hn::StoreU(value, tag, row + x);
  });
  std::memset(row + width, 255, margin);
  for_row(width, [&](int x) { any_seed = hn::Or(any_seed, hn::Not(hn::LoadU(tag, row + x))); });
  if (hn::AllTrue(tag, hn::Eq(any_seed, hn::Zero(tag)))) return;
  uint8_t* from = row;
  uint8_t* to = spare;
  for (int step = 1; step < 256; step *= 2) {
    const auto more = hn::Set(tag, static_cast<uint8_t>(step));
    auto farthest = hn::Zero(tag);
    for_row(width, [&](int x) {
      const auto side = hn::Min(hn::LoadU(tag, from + x - step), hn::LoadU(tag, from + x + step));
      const auto value = hn::Min(hn::LoadU(tag, from + x), hn::SaturatedAdd(side, more));
      hn::StoreU(value, tag, to + x);
      farthest = hn::Max(farthest, value);
    });
    std::memset(to + width, 255, margin);
    std::swap(from, to);
    const auto known = hn::Set(tag, static_cast<uint8_t>(2 * step - 1));  // all up to here are right by now
    if (hn::AllTrue(tag, hn::Eq(hn::Min(farthest, known), farthest))) break;
  }
  if (from != row) std::memcpy(row, from, width);
}

static void smallest_of(uint8_t* out, const uint8_t* a, const uint8_t* b, const uint8_t* c, int width) {
  const size_t lanes = hn::Lanes(tag);
  const size_t end = width;
  size_t x = 0;
  for (; x + lanes <= end; x += lanes) {
    hn::StoreU(hn::Min(hn::Min(hn::LoadU(tag, a + x), hn::LoadU(tag, b + x)), hn::LoadU(tag, c + x)), tag,
               out + x);
  }
  for (; x < end; ++x) out[x] = std::min(std::min(a[x], b[x]), c[x]);
}

// Brings the smallest of the nine bytes around each x in three rows, plus 1, into the target where it is
// less. Returns whether anything became less. `column_min` is a padded row.
static bool take_nearer(uint8_t* target, const uint8_t* above, const uint8_t* middle, const uint8_t* below,
                        uint8_t* column_min, int width) {
  smallest_of(column_min, above, middle, below, width);
  column_min[width] = 255;
  const int lanes = static_cast<int>(hn::Lanes(tag));
  const auto one = hn::Set(tag, 1);
  auto changed = hn::Zero(tag);
  int x = 0;
  for (; x + lanes <= width; x += lanes) {
    const auto sides = hn::Min(hn::LoadU(tag, column_min + x - 1), hn::LoadU(tag, column_min + x + 1));
    const auto near = hn::SaturatedAdd(hn::Min(sides, hn::LoadU(tag, column_min + x)), one);
    const auto old = hn::LoadU(tag, target + x);
    const auto value = hn::Min(old, near);
    changed = hn::Or(changed, hn::Xor(old, value));
    hn::StoreU(value, tag, target + x);
  }
  bool nearer = !hn::AllTrue(tag, hn::Eq(changed, hn::Zero(tag)));
  for (; x < width; ++x) {
    const int near = std::min({column_min[x - 1], column_min[x], column_min[x + 1]}) + 1;
    if (near >= target[x]) continue;
    target[x] = static_cast<uint8_t>(near);
    nearer = true;
  }
  return nearer;
}

}  // namespace distance_map::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace distance_map {
HWY_EXPORT(row_distances);
HWY_EXPORT(take_nearer);
HWY_EXPORT(smallest_of);

namespace {

struct block {
  uint8_t* data;
  int width, height, slices;

  size_t slice_size() const { return static_cast<size_t>(width) * height; }
  uint8_t* slice(int z) const { return data + z * slice_size(); }
  uint8_t* row(int y, int z) const { return slice(z) + static_cast<size_t>(y) * width; }
};

// Buffers of one worker.
struct workspace {
  explicit workspace(int width) : rows(width, 5) { std::memset(rows.row(0), 255, width); }
  uint8_t* nothing() { return rows.row(0); }
  uint8_t* column_min() { return rows.row(1); }
  padded_rows rows;
};

// Brings what is known of `source`, a neighbouring slice, into `target`.
bool spread_slice(const uint8_t* source, uint8_t* target, const block& b, workspace& w) {
  const auto take = HWY_DYNAMIC_DISPATCH(take_nearer);
  const size_t width = b.width;
  bool changed = false;
  for (int y = 0; y < b.height; ++y) {
    const uint8_t* middle = source + y * width;
    const uint8_t* above = y > 0 ? middle - width : w.nothing();
    const uint8_t* below = y + 1 < b.height ? middle + width : w.nothing();
    changed |= take(target + y * width, above, middle, below, w.column_min(), b.width);
  }
  return changed;
}

void map_slice(const block& b, int z, workspace& w) {
  const auto along_row = HWY_DYNAMIC_DISPATCH(row_distances);
  const auto take = HWY_DYNAMIC_DISPATCH(take_nearer);
  for (int y = 0; y < b.height; ++y) {
    uint8_t* padded = w.rows.row(3);
    std::memcpy(padded, b.row(y, z), b.width);
    std::memset(padded + b.width, 255, margin);
    along_row(padded, w.rows.row(4), b.width);
    std::memcpy(b.row(y, z), padded, b.width);
    if (y > 0) take(b.row(y, z), w.nothing(), b.row(y - 1, z), w.nothing(), w.column_min(), b.width);
  }
  for (int y = b.height - 2; y >= 0; --y) {
    take(b.row(y, z), w.nothing(), b.row(y + 1, z), w.nothing(), w.column_min(), b.width);
  }
}

using plane = std::vector<uint8_t>;

// What lies `steps` slices further on from a plane of distances: the smallest around each place, plus the
// steps.
void carry(plane& distances, const block& b, int steps) {
  if (steps >= 255) {
    std::fill(distances.begin(), distances.end(), 255);
    return;
  }
  const auto smallest = HWY_DYNAMIC_DISPATCH(smallest_of);
  const size_t width = b.width;
  plane other(distances.size());
  const plane nothing(width, 255);
  padded_rows row(b.width, 1);
  for (int reach = 0; reach < steps;) {
    const int step = std::min(2 * reach + 1, steps - reach);
    for (int y = 0; y < b.height; ++y) {  // to both sides, then up and down
      std::memcpy(row.row(0), &distances[y * width], width);
      smallest(&distances[y * width], row.row(0), row.row(0) - step, row.row(0) + step, b.width);
    }
    for (int y = 0; y < b.height; ++y) {
      smallest(&other[y * width], &distances[y * width],
               y >= step ? &distances[(y - step) * width] : nothing.data(),
               y + step < b.height ? &distances[(y + step) * width] : nothing.data(), b.width);
    }
    distances.swap(other);
    reach += step;
  }
  for (uint8_t& distance : distances) {
    distance = static_cast<uint8_t>(std::min(distance + steps, 255));
  }
}

struct slab {
  int first = 0, last = 0;
  plane before, behind;  // of the slices next to it, as far as other slabs' seeds decide them
};

void map_slab(const block& b, const slab& s) {
  workspace w(b.width);
  for (int z = s.first; z < s.last; ++z) {
    map_slice(b, z, w);
    if (z > s.first) spread_slice(b.slice(z - 1), b.slice(z), b, w);
  }
  for (int z = s.last - 2; z >= s.first; --z) spread_slice(b.slice(z + 1), b.slice(z), b, w);
}

// Works out the planes that reach the slabs in one direction.
void carry_between(const block& b, std::vector<slab>& slabs, bool forward) {
  const int count = static_cast<int>(slabs.size());
  const int step = forward ? 1 : -1;
  for (int i = forward ? 1 : count - 2; i >= 0 && i < count; i += step) {
    const slab& last = slabs[i - step];
    const uint8_t* edge = b.slice(forward ? last.last - 1 : last.first);
    const plane& earlier = forward ? last.before : last.behind;
    plane& now = forward ? slabs[i].before : slabs[i].behind;
    now.assign(edge, edge + b.slice_size());
    if (earlier.empty()) continue;
    plane further = earlier;
    carry(further, b, last.last - last.first);
    HWY_DYNAMIC_DISPATCH(smallest_of)
    (now.data(), now.data(), further.data(), further.data(), static_cast<int>(now.size()));
  }
}

void take_in(const block& b, const slab& s) {
  workspace w(b.width);
  if (!s.before.empty()) {
    const uint8_t* source = s.before.data();
    for (int z = s.first; z < s.last && spread_slice(source, b.slice(z), b, w); ++z) source = b.slice(z);
  }
  if (!s.behind.empty()) {
    const uint8_t* source = s.behind.data();
    for (int z = s.last - 1; z >= s.first && spread_slice(source, b.slice(z), b, w); --z) source = b.slice(z);
  }
}

}  // namespace
}  // namespace distance_map

void make_distance_map(uint8_t* depth, int width, int height, int slices) {
  using namespace distance_map;
  const block b{depth, width, height, slices};
  std::vector<slab> slabs(max_workers);
  std::atomic<int> used{0};
  parallel_slabs(slices, [&](int64_t first, int64_t last, int worker) {
    slabs[worker].first = static_cast<int>(first);
    slabs[worker].last = static_cast<int>(last);
    ++used;
    map_slab(b, slabs[worker]);
  });
  slabs.resize(used);
  if (slabs.size() < 2) return;
  parallel_slabs(2, 2, [&](int64_t first, int64_t last, int) {
    for (int64_t i = first; i < last; ++i) carry_between(b, slabs, i == 0);
  });
  parallel_slabs(static_cast<int>(slabs.size()), static_cast<int64_t>(slabs.size()),
                 [&](int64_t first, int64_t last, int) {
                   for (int64_t i = first; i < last; ++i) take_in(b, slabs[i]);
                 });
}
#endif
