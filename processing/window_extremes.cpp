// Across the lines each takes three comparisons an element, whatever the window's size: the line is cut into
// pieces as long as the window, which so ends in one piece and begins in the one before it. The lowest of a
// window is that of the one's beginning and of the other's end.
//
// Along a line windows grow fourfold, for many elements at once.
#include "processing/window_extremes.h"

#include <algorithm>

#include <hwy/cache_control.h>

#include "core/waitbar.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "processing/window_extremes.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

#ifndef ZEMTAL_PROCESSING_WINDOW_EXTREMES_SHARED
#define ZEMTAL_PROCESSING_WINDOW_EXTREMES_SHARED
namespace window_filter {
constexpr int group = 32;  // a vector is no longer

struct lines_across {
  uint16_t* first;
  size_t step;
  int length, count;

  // Too far for the cache, and aligned as it takes to write past it.
  bool far_apart() const {
    constexpr size_t cached = 128 << 10;  // elements
    return step * length > cached && step % group == 0 && reinterpret_cast<uintptr_t>(first) % 64 == 0;
  }
};

}  // namespace window_filter
#endif

HWY_BEFORE_NAMESPACE();
namespace window_filter::HWY_NAMESPACE {
namespace hn = hwy::HWY_NAMESPACE;

const hn::CappedTag<uint16_t, group> tag;
using vec = hn::Vec<decltype(tag)>;

struct lower {
  static constexpr uint16_t none = 65535;
  HWY_INLINE vec operator()(vec a, vec b) const { return hn::Min(a, b); }
};
struct higher {
  static constexpr uint16_t none = 0;
  HWY_INLINE vec operator()(vec a, vec b) const { return hn::Max(a, b); }
};

static HWY_INLINE vec load_part(const uint16_t* from, int count) {
  uint16_t part[group] = {};
  std::copy_n(from, count, part);
  return hn::LoadU(tag, part);
}
static HWY_INLINE void store_part(vec v, uint16_t* to, int count) {
  uint16_t part[group];
  hn::StoreU(v, tag, part);
  std::copy_n(part, count, to);
}

// `scratch` has room for two pieces and one element more, each of whole groups of lines. What is streamed
// goes past the cache: `first` and `step` are aligned to whole groups then.
template <bool Streams, class Better>
HWY_INLINE void across(uint16_t* first, size_t step, int length, int lines, int size, uint16_t* scratch,
                       Better better) {
  const int lanes = static_cast<int>(hn::Lanes(tag)), window = 2 * size + 1;
  const int whole = lines / lanes * lanes, stride = (lines + group - 1) / group * group;
  uint16_t* const beginning = scratch;  // of the piece, as far as it was read
  uint16_t *piece = scratch + stride, *ends = piece + static_cast<size_t>(window) * stride;
  std::fill_n(ends, static_cast<size_t>(window) * stride, Better::none);
  const auto each_vector = [&](auto body) {
    int x = 0;
    for (; x < whole; x += lanes) {
      body(
          x, [](const uint16_t* from) { return hn::LoadU(tag, from); },
          [](vec v, uint16_t* to) { Streams ? hn::Stream(v, tag, to) : hn::StoreU(v, tag, to); });
    }
    if (x == lines) return;
    const int rest = lines - x;
    body(
        x, [=](const uint16_t* from) { return load_part(from, rest); },
        [=](vec v, uint16_t* to) { store_part(v, to, rest); });
  };
  int in_piece = 0;
  for (int n = 0; n < length + size; ++n) {
    const uint16_t* const in = n < length ? first + n * step : nullptr;
    uint16_t* const out = n >= size ? first + (n - size) * step : nullptr;
    uint16_t* const kept = piece + static_cast<size_t>(in_piece) * stride;
    const uint16_t* const end =
        in_piece + 1 < window ? ends + static_cast<size_t>(in_piece + 1) * stride : nullptr;
    // The processor doesn't guess where lines far apart go on.
    const uint16_t* const soon = Streams && n + 8 < length ? first + (n + 8) * step : nullptr;
    each_vector([&](int x, auto load, auto store) {
      if (soon) hwy::Prefetch(soon + x);
      const vec value = in ? load(in + x) : hn::Set(tag, Better::none);
      hn::StoreU(value, tag, kept + x);
      const vec best = in_piece ? better(value, hn::LoadU(tag, beginning + x)) : value;
      hn::StoreU(best, tag, beginning + x);
      if (out) store(end ? better(best, hn::LoadU(tag, end + x)) : best, out + x);
    });
    if (++in_piece < window) continue;
    in_piece = 0;
    for (int x = 0; x < lines; x += lanes) {
      vec best = hn::Set(tag, Better::none);
      for (uint16_t* at = piece + static_cast<size_t>(window) * stride + x; at != piece + x;) {
        at -= stride;
        best = better(best, hn::LoadU(tag, at));
        hn::StoreU(best, tag, at);
      }
    }
    std::swap(piece, ends);
  }
  if (Streams) hwy::FlushStream();
}

// `scratch` has room for the line, the window and two groups.
template <class Better>
HWY_INLINE void along(uint16_t* line, int length, int size, uint16_t* scratch, Better better) {
  const int lanes = static_cast<int>(hn::Lanes(tag)), window = 2 * size + 1;
  for (int x = 0; x < length; x += group) hwy::Prefetch(line + ptrdiff_t{2} * length + x);
  std::fill_n(scratch, size, Better::none);
  std::copy_n(line, length, scratch + size);
  std::fill_n(scratch + size + length, size + group, Better::none);
  int covered = 1;  // element n stands for the window that begins there
  const auto four_from = [&](int x, int step, int last) {
    const auto at = [&](int offset) { return hn::LoadU(tag, scratch + x + std::min(offset, last)); };
    return better(better(at(0), at(step)), better(at(2 * step), at(3 * step)));
  };
  for (; 4 * covered < window; covered *= 4) {
    for (int x = 0; x < length + window - 4 * covered; x += lanes)
      hn::StoreU(four_from(x, covered, 3 * covered), tag, scratch + x);
  }
  int x = 0;
  for (; x + lanes <= length; x += lanes) hn::StoreU(four_from(x, covered, window - covered), tag, line + x);
  if (x < length) store_part(four_from(x, covered, window - covered), line + x, length - x);
}

static void filter_across(const lines_across& lines, int size, bool highest, uint16_t* scratch) {
  const auto run = [&](auto streams, auto better) {
    across<streams>(lines.first, lines.step, lines.length, lines.count, size, scratch, better);
  };
  const auto choose = [&](auto better) {
    lines.far_apart() ? run(std::true_type(), better) : run(std::false_type(), better);
  };
  highest ? choose(higher()) : choose(lower());
}
static void filter_along(uint16_t* line, int length, int size, bool highest, uint16_t* scratch) {
  highest ? along(line, length, size, scratch, higher()) : along(line, length, size, scratch, lower());
}

}  // namespace window_filter::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace window_filter {
HWY_EXPORT(filter_across);
HWY_EXPORT(filter_along);
}  // namespace window_filter

void window_extremes::filter_across(uint16_t* first, size_t step, int length, int lines) {
  using window_filter::group;
  constexpr size_t cached = 12 << 10;  // elements
  const size_t rows = 2 * (2 * static_cast<size_t>(size_) + 1) + 1;
  const int together = static_cast<int>(std::max<size_t>(cached / rows / group, 1) * group);
  scratch_.resize(rows * together);
  for (int i = 0; i < lines; i += together) {
    HWY_DYNAMIC_DISPATCH(window_filter::filter_across)
    ({first + i, step, length, std::min(together, lines - i)}, size_, highest_, scratch_.data());
  }
}

void window_extremes::filter_along(uint16_t* line, int length) {
  scratch_.resize(static_cast<size_t>(length) + 2 * static_cast<size_t>(size_) +
                  size_t{2} * window_filter::group);
  HWY_DYNAMIC_DISPATCH(window_filter::filter_along)(line, length, size_, highest_, scratch_.data());
}

int64_t filter_extremes(const char* title, const voxels<uint16_t>& block, int axis,
                        const window_extremes& window) {
  constexpr int64_t together = 512;  // lines across
  constexpr int64_t rows = 64;
  const auto parts = [](int64_t all, int64_t part) { return (all + part - 1) / part; };
  const auto run = [&](int64_t count, const auto& filter) {
    return count_slices(title, count, [&](int64_t part) {
      window_extremes mine = window;
      return filter(part, mine);
    });
  };
  if (axis == 0) {
    const int64_t all = int64_t{block.height} * block.depth;
    return run(parts(all, rows), [&](int64_t part, window_extremes& mine) {
      const int64_t first = part * rows, end = std::min(first + rows, all);
      for (int64_t row = first; row < end; ++row)
        mine.filter_along(block.data + row * block.width, block.width);
      return (end - first) * block.width;
    });
  }
  // Lines along y are those of one slice, lines along z all.
  const int64_t lines = axis == 1 ? block.width : static_cast<int64_t>(block.slice_size());
  const int64_t in_row = parts(lines, together), turns = axis == 1 ? block.depth : 1;
  const int length = axis == 1 ? block.height : block.depth;
  return run(in_row * turns, [&](int64_t part, window_extremes& mine) {
    const int64_t first = part % in_row * together, count = std::min(together, lines - first);
    mine.filter_across(block.slice(static_cast<int>(part / in_row)).data() + first, lines, length,
                       static_cast<int>(count));
    return count * length;
  });
}
#endif
