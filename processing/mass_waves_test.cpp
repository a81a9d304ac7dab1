#include "processing/mass_waves.h"

#include <doctest/doctest.h>

#include <numbers>
#include <random>

#include "processing/fourier_lines.h"
#include "processing/surface_normals.h"
#include "volume/field_testing.h"

static double real_part(const eight_points& point, int line) { return point.real[line]; }
static double imaginary_part(const eight_points& point, int line) { return point.imaginary[line]; }

TEST_CASE("lines turn into waves and back") {
  for (const int length : {1, 2, 3, 5, 7, 16, 60, 337}) {
    const fourier_lines lines(length);
    CAPTURE(lines.length());
    CHECK(lines.length() >= length);
    std::vector<eight_points> line(lines.length());
    line[1].real[3] = 2;
    lines.into_waves(line.data());
    for (int i = 0; i < lines.length(); ++i) {
      const double angle = 2 * std::numbers::pi * lines.frequency(i) / lines.length();
      CHECK(real_part(line[i], 3) == doctest::Approx(2 * std::cos(angle)));
      CHECK(imaginary_part(line[i], 3) == doctest::Approx(-2 * std::sin(angle)));
      CHECK(real_part(line[i], 2) == 0);
    }
    lines.out_of_waves(line.data());
    for (int i = 0; i < lines.length(); ++i) {
      CHECK(real_part(line[i], 3) == doctest::Approx(i == 1 ? 2 * lines.length() : 0));
      CHECK(imaginary_part(line[i], 3) == doctest::Approx(0));
    }
  }
}

static int zeros(const vector3& v) { return (v.x == 0) + 2 * (v.y == 0) + 4 * (v.z == 0); }

// Solid boxes, on which much cancels out, and voxels by chance.
TEST_CASE("waves find the same directions as a look around each voxel") {
  const struct {
    int width, height, depth, radius;
    double sigma;
    bool by_chance;
  } cases[] = {
      {70, 30, 20, 6, 2, false},  {64, 9, 17, 80, 20, true},  {130, 3, 2, 5, 4, true}, {1, 1, 3, 4, 2, true},
      {40, 40, 40, 12, 2, false}, {33, 40, 25, 10, 5, false}, {65, 8, 9, 1, 3, true},  {5, 5, 5, 0, 3, true},
  };
  for (const auto& c : cases) {
    CAPTURE(c.width);
    CAPTURE(c.radius);
    voxel_mask mask(c.width, c.height, c.depth), from(c.width, c.height, c.depth);
    mask.clear();
    from.clear();
    std::mt19937 random(1);
    const auto within = [](int at, int size) { return at > size / 5 && at < size - size / 4; };
    std::vector<int64_t> first_of_row = {0};
    for (int z = 0; z < c.depth; ++z) {
      for (int y = 0; y < c.height; ++y) {
        for (int x = 0; x < c.width; ++x) {
          const bool inside = c.by_chance ? random() % 3 == 0
                                          : within(x, c.width) && within(y, c.height) && within(z, c.depth);
          mask.row(y, z)[x / 64] |= uint64_t{inside} << x % 64;
          from.row(y, z)[x / 64] |= uint64_t{random() % 2 == 0} << x % 64;
        }
        first_of_row.push_back(first_of_row.back() + count_marked(from.row(y, z), from.words));
      }
    }
    const nearby_mass near(c.sigma, c.radius);
    std::vector<vector3> first;
    with_workers([&] {
      std::vector<vector3> sums(first_of_row.back());
      sum_by_waves("", near, from, mask, first_of_row.data(), sums.data());
      if (first.empty()) first = sums;
      CHECK(sums == first);
    });
    size_t at = 0;
    double error = 0;
    bool same_zeros = true;  // what cancels out does so without a rest
    for (int z = 0; z < c.depth; ++z) {
      for (int y = 0; y < c.height; ++y) {
        std::vector<int> places;
        from.each_in_row(y, z, [&](int x) { places.push_back(x); });
        if (places.empty()) continue;
        for (const vector3& expected : near.directions_from(places, y, z, mask)) {
          error = std::max(error, length(first[at] - expected) / std::max(length(expected), 1e-300));
          same_zeros &= zeros(first[at]) == zeros(expected);
          ++at;
        }
      }
    }
    CHECK(error < 1e-6);
    CHECK(same_zeros);
  }
}
