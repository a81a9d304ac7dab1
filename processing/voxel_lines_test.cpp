#include "processing/voxel_lines.h"

#include <doctest/doctest.h>

#include <memory>
#include <numeric>

#include "processing/slices.h"
#include "processing/voxel_walk.h"
#include "volume/field_testing.h"

// Each element becomes itself + 2 x its successor + the number of its place on the line.
template <class T>
static int64_t chain(const line_bundle<T>& line) {
  for (int n = 0; n < line.length; ++n) {
    for (int i = 0; i < bundled_lines; ++i) {
      const T next = n + 1 < line.length ? line.in(n + 1)[i] : T{};
      line.out(n)[i] = static_cast<T>(line.in(n)[i] + 2 * next + n);
    }
  }
  return int64_t{line.lines} * line.length;
}

TEST_CASE("lines of extra fields come in bundles along any dimension") {
  const struct {
    int dimensions, plane_dimensions;
    int32_t sizes[4];
  } cases[] = {
      {4, 3, {5, 7, 9, 4}}, {3, 3, {70, 3, 2}}, {3, 1, {33, 5, 4}}, {4, 2, {1, 40, 3, 2}}, {1, 1, {9}}};
  for (const auto& c : cases) {
    for (int axis = 0; axis < c.dimensions; ++axis) {
      CAPTURE(c.sizes[0]);
      CAPTURE(axis);
      with_workers([&] {
        const std::unique_ptr<extrafield, void (*)(extrafield*)> field(
            extrafield_alloc_dim("f", EF_S32, c.dimensions, c.plane_dimensions, c.sizes), extrafield_free);
        const auto element = [&](size_t i) -> int32_t& {
          return field->plane<int32_t>(i / field->plane_elements)[i % field->plane_elements];
        };
        const size_t count = field->plane_elements * field->plane_count;
        std::vector<int32_t> expected(count);
        for (size_t i = 0; i < count; ++i) element(i) = static_cast<int32_t>(i * i % 1000);
        const size_t step =
            std::accumulate(c.sizes, c.sizes + axis, size_t{1}, [](size_t a, size_t b) { return a * b; });
        for (size_t i = 0; i < count; ++i) {
          const int n = static_cast<int>(i / step % c.sizes[axis]);
          expected[i] = element(i) + n + (n + 1 < c.sizes[axis] ? 2 * element(i + step) : 0);
        }
        const auto layout = field_lines<int32_t>(*field, axis);
        CHECK(count_bundles(
                  "test", [](const auto& line) { return chain(line); }, layout) ==
              static_cast<int64_t>(count));
        bool same = true;
        for (size_t i = 0; i < count; ++i) same &= element(i) == expected[i];
        CHECK(same);
      });
    }
  }
}

TEST_CASE("fields of a block go along their lines together") {
  for (const int width : {1, 5, 70}) {
    for (int axis = 0; axis < 3; ++axis) {
      CAPTURE(width);
      CAPTURE(axis);
      std::vector<uint16_t> grey(size_t{12} * width);
      std::vector<uint8_t> classes(grey.size());
      for (size_t i = 0; i < grey.size(); ++i) classes[i] = static_cast<uint8_t>(grey[i] = i % 200);
      const auto expected = grey;
      int64_t wrong = 0;
      count_bundles(
          "test", axis,
          [](const auto& g, const auto& c, const auto& none) {
            int64_t differ = none ? 1 : 0;
            for (int n = 0; n < g.length; ++n) {
              for (int i = 0; i < g.lines; ++i) {
                differ += g.in(n)[i] != c.in(n)[i];
                g.out(n)[i] = c.in(n)[i] + 1;
              }
            }
            return differ;
          },
          voxels<uint16_t>{grey.data(), width, 4, 3}, voxels<const uint8_t>{classes.data(), width, 4, 3},
          voxels<uint8_t>{});
      for (size_t i = 0; i < grey.size(); ++i) wrong += grey[i] != expected[i] + 1;
      CHECK(wrong == 0);
    }
  }
}

TEST_CASE("slices across an axis hold the voxels that their places name") {
  std::vector<int> data(24);
  std::iota(data.begin(), data.end(), 0);
  const voxels<int> block{data.data(), 4, 3, 2};
  for (int axis = 0; axis < 3; ++axis) {
    int seen = 0;
    for (int i = 0; i < slices_across(block, axis); ++i) {
      const auto slice = slice_across(block, axis, i);
      for (int v = 0; v < slice.height; ++v) {
        for (int u = 0; u < slice.width; ++u, ++seen) {
          const voxel_position p = voxel_in_slice(axis, i, u, v);
          CHECK(slice(u, v) == block(p.x, p.y, p.z));
        }
      }
    }
    CHECK(seen == 24);
  }
}

TEST_CASE("a line of voxels goes from one end to the other without gaps") {
  const voxel_position ends[] = {{2, 5, 5}, {7, 5, 5}, {0, 0, 0}, {-9, 3, 40}, {600, 7, 0}};
  for (const voxel_position& a : ends) {
    for (const voxel_position& b : ends) {
      std::vector<voxel_position> line;
      for_each_voxel_between(a, b, [&](const voxel_position& p) { line.push_back(p); });
      CHECK(line.front() == a);
      CHECK(line.back() == b);
      const int longest = std::max({std::abs(a.x - b.x), std::abs(a.y - b.y), std::abs(a.z - b.z)});
      CHECK(line.size() >= static_cast<size_t>(longest) + 1);
      for (size_t i = 1; i < line.size(); ++i) {
        const voxel_position &p = line[i - 1], &q = line[i];
        CHECK(std::max({std::abs(p.x - q.x), std::abs(p.y - q.y), std::abs(p.z - q.z)}) == 1);
      }
    }
  }
  int places = 0;
  voxel_position last = {};
  for_each_voxel_between(
      {0, 0, 0}, {600, 0, 0},
      [&](const voxel_position& p) {
        last = p;
        ++places;
      },
      999);
  CHECK(last == voxel_position{998 * 600 / 1024, 0, 0});
}
