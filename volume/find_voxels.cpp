#include "volume/find_voxels.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <mutex>

#include "core/parallel.h"
#include "core/tokenise.h"
#include "language/reply.h"
#include "volume/sets.h"
#include "volume/voxels.h"

namespace {

// The constraints as tests of one field each. A test that every voxel passes is left out, with its field.
class voxel_tests {
 public:
  static constexpr size_t longest = 4096;  // voxels at a time

  voxel_tests(const voxel_constraints& c, uint32_t set) {
    // Mostly the classes are one run of numbers, which may go on from 255 at 0: a range like the others.
    int runs = 0;
    unsigned first = 0;
    for (unsigned i = 0; i < 256; ++i) {
      accepted_[i] = (sets[i] & set) != 0;
      if (!accepted_[i] || sets[(i + 255) % 256] & set) continue;
      first = i;
      ++runs;
    }
    const unsigned last = first + static_cast<unsigned>(sets_number(set)) - 1;
    class_table_ = runs > 1;
    impossible_ = sets_number(set) == 0 || c.grey_from > c.grey_to || c.depth_from > c.depth_to ||
                  !grey_.set("Norm", c.grey_from, c.grey_to, c.grey_from == 0) ||
                  !depth_.set("Depth", c.depth_from, c.depth_to, c.depth_from == 0) ||
                  !classes_.set("Class", first, last, accepted_[0]);
  }
  bool impossible() const { return impossible_; }

  // hits[i] becomes 1 or 0 for voxel first + i.
  void run(size_t first, size_t count, uint8_t* __restrict hits) const {
    memset(hits, 1, count);
    grey_.run(first, count, hits);
    depth_.run(first, count, hits);
    if (!class_table_) {
      classes_.run(first, count, hits);
    } else if (classes_.data) {
      for (size_t i = 0; i < count; ++i) hits[i] &= accepted_[classes_.data[first + i]];
    }
  }

 private:
  template <class T>
  struct range_test {
    const T* data = nullptr;  // null: nothing to test
    T from = 0, extent = 0;

    // False when the field is missing and 0 does not pass.
    bool set(const char* name, unsigned lowest, unsigned highest, bool zero_passes) {
      from = static_cast<T>(lowest);
      extent = static_cast<T>(highest - lowest);
      if (extent == std::numeric_limits<T>::max()) return true;
      const extrafield* const field = volume_getfield_checksize_defpath(name, element_type_of<T>);
      if (field) data = field->plane<T>();
      return field || zero_passes;
    }
    void run(size_t first, size_t count, uint8_t* __restrict hits) const {
      if (!data) return;
      const T* const values = data + first;
      const T low = from, range = extent;
      for (size_t i = 0; i < count; ++i) hits[i] &= static_cast<T>(values[i] - low) <= range;
    }
  };

  range_test<uint16_t> grey_;
  range_test<uint8_t> depth_, classes_;
  uint8_t accepted_[256];
  bool class_table_;
  bool impossible_;
};

}  // namespace

static size_t block_size() {
  return size_t{1} * curvoxelfield->size[0] * curvoxelfield->size[1] * curvoxelfield->size[2];
}

std::optional<size_t> find_voxel(const voxel_constraints& constraints, uint32_t set, size_t from) {
  const voxel_tests tests(constraints, set);
  const size_t size = block_size();
  if (tests.impossible() || from >= size) return std::nullopt;
  std::atomic<size_t> found{size};
  const auto search = [&](size_t first, size_t last) {
    uint8_t hits[voxel_tests::longest];
    for (; first < last && first < found.load(std::memory_order_relaxed); first += sizeof hits) {
      const size_t count = std::min(last - first, sizeof hits);
      tests.run(first, count, hits);
      const auto* const hit = static_cast<const uint8_t*>(memchr(hits, 1, count));
      if (!hit) continue;
      const size_t at = first + (hit - hits);
      for (size_t best = found; at < best && !found.compare_exchange_weak(best, at);) {
      }
      return;
    }
  };
  // Scripts go from one voxel to the next: mostly it is near.
  const size_t near = std::min(from + (size_t{1} << 16), size);
  search(from, near);
  if (found == size) {
    parallel_bands(static_cast<int64_t>(size - near), int64_t{1} << 18,
                   [&](int64_t first, int64_t last, int) { search(near + first, near + last); });
  }
  return found < size ? std::optional<size_t>(found) : std::nullopt;
}

std::optional<clip_box> find_voxel_box(const voxel_constraints& constraints, uint32_t set) {
  const voxel_tests tests(constraints, set);
  if (tests.impossible()) return std::nullopt;
  const ef_vector& size = curvoxelfield->size;
  const size_t width = size[0];
  clip_box all = {ef_vector_all(INT32_MAX), ef_vector_all(-1)};
  std::mutex mutex;
  parallel_slabs(int64_t{size[1]} * size[2], [&](int64_t first, int64_t last, int) {
    clip_box mine = {ef_vector_all(INT32_MAX), ef_vector_all(-1)};
    uint8_t hits[voxel_tests::longest];
    for (int64_t row = first; row < last; ++row) {
      for (size_t x = 0; x < width; x += sizeof hits) {
        const size_t count = std::min(width - x, sizeof hits);
        tests.run(row * width + x, count, hits);
        const auto* const hit = static_cast<const uint8_t*>(memchr(hits, 1, count));
        if (!hit) continue;
        const auto y = static_cast<int32_t>(row % size[1]), z = static_cast<int32_t>(row / size[1]);
        const auto* const end = static_cast<const uint8_t*>(memrchr(hits, 1, count));
        const ef_vector low = {{static_cast<int32_t>(x + (hit - hits)), y, z}};
        const ef_vector high = {{static_cast<int32_t>(x + (end - hits)), y, z}};
        ef_vector_min(&mine.min, &low);
        ef_vector_max(&mine.max, &high);
      }
    }
    const std::lock_guard guard(mutex);
    ef_vector_min(&all.min, &mine.min);
    ef_vector_max(&all.max, &mine.max);
  });
  return all.max[0] < 0 ? std::nullopt : std::optional<clip_box>(all);
}

// ---- The words of commands ----

static int invalid(cmd_context* context, int parameter, const char* what) {
  tcp_sayerror(context, REPLY_PARAMETER, parameter, what);
  return -1;
}

int get_constraints(voxel_constraints* constraints, uint32_t set, char** cursor, cmd_context* context,
                    char* word, int size) {
  const int result = parse_getstring(cursor, word, size, nullptr);
  if (result < 0) return invalid(context, 1, "unknown condition.");
  if (result > 0 || !*word) return 1;
  const auto read_range = [&](uint32_t highest, uint32_t* from, uint32_t* to, const char* first,
                              const char* second) {
    const auto read = [&](uint32_t* value) { return parse_getuint(cursor, value) == 0 && *value <= highest; };
    return !read(from) ? invalid(context, 2, first) : !read(to) ? invalid(context, 3, second) : 0;
  };
  switch (*word | 0x20) {
    case 'c':
      return parse_getset(cursor, set) == 0 ? 0 : invalid(context, 2, "class set");
    case 'd':
      return read_range(255, &constraints->depth_from, &constraints->depth_to, "depth from", "depth to");
    case 'g':
      return read_range(65535, &constraints->grey_from, &constraints->grey_to, "grey from", "grey to");
    default:
      return 2;
  }
}
