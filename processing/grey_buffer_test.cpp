#include "processing/grey_buffer.h"

#include <doctest/doctest.h>

#include <array>
#include <random>
#include <vector>

#include "volume/field_testing.h"
#include "volume/sets.h"

namespace {

struct random_volume : test_volume {
  random_volume() : test_volume(19, 7, 10, 4) {
    std::mt19937 random(5);
    for (const char* each : {"Norm", "Class", "Depth"}) {
      const extrafield& field = *extrafield_get_byname(&fields, each);
      for (size_t plane = 0; plane < field.plane_count; ++plane) {
        for (size_t i = 0; i < field.plane_bytes; ++i) {
          field.plane<uint8_t>(plane)[i] = static_cast<uint8_t>(random() % 3);  // some values meet their own
        }
      }
    }
  }

  std::vector<int> values(const char* of) {
    const extrafield& field = *extrafield_get_byname(&fields, of);
    std::vector<int> result;
    for (size_t plane = 0; plane < field.plane_count; ++plane) {
      for (size_t i = 0; i < field.plane_elements; ++i) {
        result.push_back(static_cast<int>(extrafield_getval_linear_double(&field, i, plane)));
      }
    }
    return result;
  }
  std::vector<int> back() {
    std::vector<int> result = values("Class");
    const std::vector<int> high = values("Depth");
    for (size_t i = 0; i < result.size(); ++i) result[i] += high[i] * 256;
    return result;
  }
  uint32_t version(const char* of) { return extrafield_get_byname(&fields, of)->version; }
};

const ef_vector from = {{0, 0, 0, 1}}, to = {{0, 0, 0, 3, 1, 1, 1, 1}};

// What the blocks 1 and 2 hold when `now(grey, back)` has replaced their values.
template <class Now>
std::vector<int> expected(random_volume& volume, int64_t* changed, Now&& now) {
  std::vector<int> grey = volume.values("Norm");
  const std::vector<int> back = volume.back();
  *changed = 0;
  for (size_t i = grey.size() / 4; i < grey.size() / 4 * 3; ++i) {
    const int value = now(grey[i], back[i]);
    *changed += value != grey[i];
    grey[i] = value;
  }
  return grey;
}

}  // namespace

TEST_CASE("grey values come from the back buffer in the chosen blocks") {
  with_workers([] {
    random_volume volume;
    int64_t changed = 0;
    const uint32_t before = volume.version("Norm");
    const auto grey = expected(volume, &changed, [](int, int back) { return back; });
    CHECK(voxel_copy_back_to_grey(&volume, &from, &to) == changed);
    CHECK(volume.values("Norm") == grey);
    CHECK(volume.version("Norm") != before);
    const uint32_t after = volume.version("Norm");
    CHECK(voxel_copy_back_to_grey(&volume, &from, &to) == 0);
    CHECK(volume.version("Norm") == after);
  });
}

TEST_CASE("grey values and back buffer change places") {
  with_workers([] {
    random_volume volume;
    const auto grey = volume.values("Norm"), back = volume.back();
    int64_t changed = 0;
    const auto exchanged = expected(volume, &changed, [](int, int other) { return other; });
    const uint32_t versions[] = {volume.version("Class"), volume.version("Depth")};
    CHECK(voxel_xchg_grey_and_back(&volume, &from, &to) == changed);
    CHECK(volume.values("Norm") == exchanged);
    CHECK(volume.version("Class") != versions[0]);
    CHECK(volume.version("Depth") != versions[1]);
    CHECK(voxel_xchg_grey_and_back(&volume, &from, &to) == changed);
    CHECK(volume.values("Norm") == grey);
    CHECK(volume.back() == back);
  });
}

TEST_CASE("the back buffer is mixed into the grey values") {
  for (const double factor : {0.0, 0.1, 0.5, 0.7, 1.0}) {
    CAPTURE(factor);
    with_workers([factor] {
      random_volume volume;
      int64_t changed = 0;
      const auto grey = expected(volume, &changed, [factor](int value, int back) {
        return static_cast<int>(static_cast<long double>(factor) * back +
                                (1 - static_cast<long double>(factor)) * value);
      });
      CHECK(voxel_mix_back_to_grey(&volume, &from, &to, factor) == changed);
      CHECK(volume.values("Norm") == grey);
    });
  }
}

TEST_CASE("saving grey values marks the back buffer even when it held them") {
  random_volume volume;
  voxel_copy_grey_to_back(&volume);
  CHECK(volume.back() == volume.values("Norm"));
  const uint32_t before = volume.version("Class");
  voxel_copy_grey_to_back(&volume);
  CHECK(volume.version("Class") != before);
  CHECK(volume.version("Depth") != before);
}

TEST_CASE("operations on the back buffer need all three fields") {
  random_volume volume;
  extrafield* const depth = extrafield_get_byname(&volume.fields, "Depth");
  extrafield_del(&volume.fields, depth);
  const auto grey = volume.values("Norm");
  CHECK(voxel_copy_back_to_grey(&volume, &from, &to) == 0);
  CHECK(voxel_xchg_grey_and_back(&volume, &from, &to) == 0);
  voxel_copy_grey_to_back(&volume);
  CHECK(volume.values("Norm") == grey);
  extrafield_free(depth);
}

TEST_CASE("boxes shrink to the marked voxels") {
  with_workers([] {
    test_volume volume(9, 8, 7);
    voxel_set_classes(&volume, 1);
    sets_zero(SET_SCRATCH);
    sets[5] |= SET_SCRATCH;
    volume.classes()(2, 6, 3) = volume.classes()(7, 1, 5) = volume.classes()(3, 3, 4) = 5;
    volume.classes()(0, 0, 0) = 5;  // outside the box
    const struct {
      int lo[3], hi[3];
      int64_t count;
      int found_lo[3], found_hi[3];
    } cases[] = {
        {{1, 0, 0}, {8, 7, 6}, 3, {2, 1, 3}, {7, 6, 5}},
        {{1, -4, 1}, {100, 7, 100}, 3, {2, 1, 3}, {7, 6, 5}},  // only what lies in the volume
        {{1, 0, 4}, {8, 7, 4}, 1, {3, 3, 4}, {3, 3, 4}},
        {{1, 0, 0}, {8, 7, 2}, 0, {8, 7, 2}, {1, 0, 0}},  // none
    };
    for (auto c : cases) {
      CHECK(voxel_find_classcube(&volume, SET_SCRATCH, c.lo, c.hi, 1) == c.count);
      CHECK(std::equal(c.lo, c.lo + 3, c.found_lo));
      CHECK(std::equal(c.hi, c.hi + 3, c.found_hi));
    }

    volume.depth()(4, 2, 1) = 3;
    volume.depth()(1, 5, 6) = 4;
    const auto inner = [&](int dmin, int dmax) {
      std::array<int, 6> b;
      voxel_find_inner_cube_d(&volume, &b[0], &b[1], &b[2], &b[3], &b[4], &b[5], dmin, dmax);
      return b;
    };
    CHECK(inner(3, 4) == std::array{1, 4, 2, 5, 1, 6});
    CHECK(inner(4, 3) == std::array{99999999, 0, 99999999, 0, 99999999, 0});
  });
}
