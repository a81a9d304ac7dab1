// Filters that see a block or a field as lines along one axis.
//
// count_bundles() hands out 32 neighbouring lines at a time, element n of all of them side by side, whatever
// the axis. So a kernel vectorises across lines, and one kernel serves all axes:
//
//   // Halves the grey values of some classes along a line's first half.
//   count_bundles("Halve", axis, [=](const auto& grey, const auto& classes) {
//     int64_t count = 0;
//     for (int n = 0; n < grey.length / 2; ++n) {
//       for (int i = 0; i < bundled_lines; ++i) {
//         if (wanted[classes.in(n)[i]]) grey.out(n)[i] = grey.in(n)[i] / 2;
//       }
//       for (int i = 0; i < grey.lines; ++i) count += wanted[classes.in(n)[i]];  // the others are no lines
//     }
//     return count;
//   }, block.grey, voxels<const uint8_t>(block.classes));
//
// What comes in stays as it was while the kernel works; what goes out begins as a copy of it. Fields of const
// elements are only read. Each worker has its own copy of the kernel, which may keep scratch memory. For
// extra fields of any type along any dimension: count_bundles(title, kernel, field_lines<T>(field,
// dimension)).
//
// count_lines() hands out one line at a time, for kernels that step from voxel to voxel.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <tuple>
#include <type_traits>
#include <vector>

#include "core/waitbar.h"
#include "processing/transpose.h"
#include "processing/voxel_block.h"
#include "volume/voxels.h"

constexpr int bundled_lines = 32;
// Where element n stands in an array that holds whole lines side by side.
constexpr size_t bundle_offset(int n) { return size_t{bundled_lines} * n; }

// The lines of one field in a bundle. A field that is missing is false and has no elements.
template <class T>
struct line_bundle {
  using element = std::remove_const_t<T>;

  int length = 0;  // of each line
  int lines = 0;   // up to 32; what stands behind them is arbitrary and may be written
  const element* first_in = nullptr;
  size_t in_step = 0;
  T* first_out = nullptr;
  size_t out_step = 0;

  explicit operator bool() const { return first_in; }
  const element* in(int n) const { return first_in + n * in_step; }
  T* out(int n) const { return first_out + n * out_step; }
};

// Where the lines of a field lie. Lines side by side come in runs, in which they are equally far apart.
template <class T>
class line_layout {
 public:
  struct place {
    size_t plane, offset;
    int lines;
  };

  line_layout() = default;
  line_layout(std::vector<T*> planes, size_t plane_elements, int length, size_t step, size_t plane_step)
      : planes_(std::move(planes)), length_(length), step_(step), plane_step_(plane_step) {
    if (length == 0 || plane_elements == 0) return;
    if (plane_step) {
      runs_ = planes_.size() / length;
      run_lines_ = plane_elements;
    } else {
      runs_in_plane_ = step == 1 ? 1 : plane_elements / (step * length);
      runs_ = planes_.size() * runs_in_plane_;
      run_lines_ = step == 1 ? plane_elements / length : step;
      spacing_ = step == 1 ? length : 1;
    }
  }

  explicit operator bool() const { return !planes_.empty(); }
  int length() const { return length_; }
  size_t spacing() const { return spacing_; }  // elements between two lines
  int64_t bundles() const { return static_cast<int64_t>(runs_ * bundles_in_run()); }

  place operator[](int64_t bundle) const {
    const size_t run = bundle / bundles_in_run(), first = bundle % bundles_in_run() * bundled_lines;
    const int lines = static_cast<int>(std::min<size_t>(bundled_lines, run_lines_ - first));
    if (plane_step_) return {run / plane_step_ * plane_step_ * length_ + run % plane_step_, first, lines};
    return {run / runs_in_plane_, run % runs_in_plane_ * step_ * length_ + first * spacing_, lines};
  }
  // Element n of the first line at a place.
  T* element(const place& at, int n) const {
    return planes_[at.plane + n * plane_step_] + at.offset + n * step_;
  }
  bool exists(const place& at) const { return planes_[at.plane]; }
  // Are the elements of whole bundles equally far apart in memory, so that no copy is needed?
  bool is_direct(const place& at) const {
    return at.lines == bundled_lines && spacing_ == 1 && plane_step_ == 0;
  }
  size_t step() const { return step_; }

 private:
  size_t bundles_in_run() const { return (run_lines_ + bundled_lines - 1) / bundled_lines; }

  std::vector<T*> planes_;
  int length_ = 0;
  size_t step_ = 0, plane_step_ = 0;  // along a line: either elements or planes
  size_t runs_ = 0, runs_in_plane_ = 1, run_lines_ = 0, spacing_ = 1;
};

template <class T>
line_layout<T> block_lines(const voxels<T>& block, int axis) {
  if (!block) return {};
  const int sizes[] = {block.width, block.height, block.depth};
  const size_t steps[] = {1, static_cast<size_t>(block.width), block.slice_size()};
  return {{block.data}, block.size(), sizes[axis], steps[axis], 0};
}

// Those of a field in several blocks, as call.blocks() yields them: block_lines<uint16_t>(blocks,
// &voxel_block::grey, axis). Bundles of blocks without the field are missing.
template <class T, class U>
line_layout<T> block_lines(const std::vector<voxel_block>& blocks, voxels<U> voxel_block::*field, int axis) {
  if (blocks.empty()) return {};
  std::vector<T*> planes;
  planes.reserve(blocks.size());
  for (const voxel_block& block : blocks) planes.push_back((block.*field).data);
  const voxel_block& first = blocks.front();
  const voxels<T> shape = {planes.front(), first.width, first.height, first.slices};
  const int sizes[] = {shape.width, shape.height, shape.depth};
  const size_t steps[] = {1, static_cast<size_t>(shape.width), shape.slice_size()};
  return {std::move(planes), shape.size(), sizes[axis], steps[axis], 0};
}

template <class T>
line_layout<T> field_lines(const extrafield& field, int dimension) {
  std::vector<T*> planes;
  planes.reserve(field.plane_count);
  for (size_t i = 0; i < field.plane_count; ++i) planes.push_back(field.plane<T>(i));
  const bool inside = dimension < field.plane_dimensions;
  return {std::move(planes), field.plane_elements, field.size[dimension],
          static_cast<size_t>(inside ? field.plane_mult[dimension] : 0),
          static_cast<size_t>(inside ? 0 : field.outer_mult[dimension])};
}

// A worker's copies of the lines that it works on.
template <class T>
class bundle_buffer {
 public:
  using element = std::remove_const_t<T>;

  explicit bundle_buffer(const line_layout<T>& lines) : lines_(lines) {
    const size_t size = lines ? bundle_offset(lines.length()) : 0;
    in_.resize(size);
    if (!std::is_const_v<T>) out_.resize(size);
  }

  line_bundle<T> load(int64_t bundle) {
    loaded_ = false;
    if (!lines_) return {};
    at_ = lines_[bundle];
    if (!lines_.exists(at_)) return {};
    loaded_ = true;
    line_bundle<T> result = {lines_.length(), at_.lines, in_.data(), bundled_lines};
    const bool direct = lines_.is_direct(at_);
    if constexpr (std::is_const_v<T>) {
      if (direct) {
        result.first_in = lines_.element(at_, 0);
        result.in_step = lines_.step();
        return result;
      }
      copy_in();
    } else {
      copy_in();
      if (direct) {
        result.first_out = lines_.element(at_, 0);
        result.out_step = lines_.step();
      } else {
        std::copy(in_.begin(), in_.end(), out_.begin());
        result.first_out = out_.data();
        result.out_step = bundled_lines;
      }
    }
    return result;
  }

  void store() {
    if constexpr (!std::is_const_v<T>) {
      if (!loaded_ || lines_.is_direct(at_)) return;
      each_element(
          out_.data(), [](T& here, T& copy) { here = copy; },
          [&](T* here, T* copy) { transpose_square(copy, bundled_lines, here, lines_.spacing()); });
    }
  }

 private:
  void copy_in() {
    each_element(
        in_.data(), [](const element& here, element& copy) { copy = here; },
        [&](const element* here, element* copy) {
          transpose_square(here, lines_.spacing(), copy, bundled_lines);
        });
  }

  // `square` does the same for squares of elements of lines that lie in one piece each.
  template <class Body, class Square>
  void each_element(element* copies, const Body& body, const Square& square) const {
    const int length = lines_.length();
    const size_t spacing = lines_.spacing();
    if (spacing == 1) {
      for (int n = 0; n < length; ++n) {
        T* const here = lines_.element(at_, n);
        element* const copy = copies + bundle_offset(n);
        if (at_.lines == bundled_lines) {
          for (int i = 0; i < bundled_lines; ++i) body(here[i], copy[i]);
        } else {
          for (int i = 0; i < at_.lines; ++i) body(here[i], copy[i]);
        }
      }
      return;
    }
    T* const first = lines_.element(at_, 0);  // the lines themselves lie in one piece
    constexpr int side = square_side<element>;
    for (int line = 0; line < at_.lines; line += side) {
      const int end = std::min(line + side, at_.lines);
      int n = 0;
      if constexpr (side > 1) {
        for (; end - line == side && n + side <= length; n += side) {
          square(first + line * spacing + n, copies + bundle_offset(n) + line);
        }
      }
      for (; n < length; ++n) {
        for (int i = line; i < end; ++i) body(first[i * spacing + n], copies[bundle_offset(n) + i]);
      }
    }
  }

  const line_layout<T>& lines_;
  typename line_layout<T>::place at_ = {};
  bool loaded_ = false;
  std::vector<element> in_, out_;
};

// Adds up what kernel(bundles...) returns for all lines. The fields have the same sizes; the first one is not
// missing. The abort key stops it between two bundles. All memory is there before the first line changes.
template <class Kernel, class... T>
int64_t count_bundles(const char* title, const Kernel& kernel, const line_layout<T>&... fields) {
  struct worker_state {
    Kernel kernel;
    std::tuple<bundle_buffer<T>...> buffers;
  };
  std::vector<worker_state> states;
  const int workers = std::max(worker_count(), 1);
  states.reserve(workers);
  for (int i = 0; i < workers; ++i) states.push_back({kernel, {bundle_buffer<T>(fields)...}});

  const int64_t bundles = std::get<0>(std::tie(fields...)).bundles();
  const waitbar progress(title, bundles);
  std::atomic<int64_t> sum{0};
  parallel_slabs(bundles, [&](int64_t first, int64_t last, int worker) {
    worker_state& mine = states[worker];
    int64_t count = 0;
    for (int64_t bundle = first; bundle < last && !operation_aborted(); ++bundle) {
      std::apply(
          [&](auto&... buffer) {
            count += mine.kernel(buffer.load(bundle)...);
            (buffer.store(), ...);
          },
          mine.buffers);
      waitbarUpdate(worker, 1, 0);
    }
    sum += count;
  });
  return sum;
}

template <class Kernel, class... T>
int64_t count_bundles(const char* title, int axis, const Kernel& kernel, const voxels<T>&... blocks) {
  return count_bundles(title, kernel, block_lines(blocks, axis)...);
}

// Calls kernel(line, length) for each line, an array that it may change, and adds up what it returns. The
// workers share the slices along z; for lines along z those along y.
template <class T, class Kernel>
int64_t count_lines(const char* title, const voxels<T>& block, int axis, const Kernel& kernel) {
  if (axis == 0) {
    const auto slice = [&](int64_t z) {
      int64_t sum = 0;
      for (int y = 0; y < block.height; ++y)
        sum += kernel(block.row(y, static_cast<int>(z)).data(), block.width);
      return sum;
    };
    return count_slices(title, block.depth, slice);
  }
  const bool along_y = axis == 1;
  const int length = along_y ? block.height : block.depth;
  const size_t step = along_y ? block.width : block.slice_size();        // along a line
  const size_t next_slice = along_y ? block.slice_size() : block.width;  // to the lines of the next slice
  const auto slice = [&](int64_t i) {
    constexpr int together = 64;  // lines that lie side by side share cache lines
    std::vector<T> lines(static_cast<size_t>(together) * length);
    int64_t sum = 0;
    for (int x = 0; x < block.width; x += together) {
      T* const corner = block.data + i * next_slice + x;
      const int count = std::min(together, block.width - x);
      for (int n = 0; n < length; ++n) {
        for (int line = 0; line < count; ++line) lines[line * length + n] = corner[n * step + line];
      }
      for (int line = 0; line < count; ++line) sum += kernel(&lines[line * length], length);
      for (int n = 0; n < length; ++n) {
        for (int line = 0; line < count; ++line) corner[n * step + line] = lines[line * length + n];
      }
    }
    return sum;
  };
  return count_slices(title, along_y ? block.depth : block.height, slice);
}
