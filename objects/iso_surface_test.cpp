#include "objects/iso_surface.h"

#include <doctest/doctest.h>

#include <map>
#include <random>

#include "core/global_state.h"
#include "volume/placement.h"
#include "volume/volume_testing.h"
#include "volume/voxels.h"

namespace {

// How often each edge of the surface is passed in each direction, and the volume that it encloses.
struct closed_surface {
  bool closed = true, printable = true;  // no edge has more than two triangles
  double volume = 0;

  explicit closed_surface(const tristrip& strip) {
    struct passes {
      int balance = 0, count = 0;
    };
    std::map<std::pair<int, int>, passes> edges;
    each_triangle(strip, [&](size_t at, bool) {
      const int corners[] = {strip.strip[at], strip.strip[at + 1], strip.strip[at + 2]};
      for (int i = 0; i < 3; ++i) {
        const int a = corners[i], b = corners[(i + 1) % 3];
        passes& edge = edges[std::minmax(a, b)];
        edge.balance += a < b ? 1 : -1;
        ++edge.count;
      }
      const auto& v = strip.vertices;
      volume -= dot(v[corners[0]], cross(v[corners[1]], v[corners[2]])) / 6;  // they turn inwards
    });
    for (const auto& [ends, edge] : edges) {
      closed = closed && edge.balance == 0;
      printable = printable && edge.balance == 0 && edge.count == 2;
    }
  }
};

template <class Value>
voxelfield* volume_with(const char* name, int size, Value&& value) {
  voxelfield* const volume = make_volume(name, sizes(size, size, size));
  const auto grey = volume_block<uint16_t>(volume, "Norm");
  for (int z = 0; z < size; ++z) {
    for (int y = 0; y < size; ++y) {
      for (int x = 0; x < size; ++x) grey(x, y, z) = value(x, y, z);
    }
  }
  return volume;
}

}  // namespace

TEST_CASE("surfaces of noise are closed, and the same for any number of workers") {
  const volume_world world;
  std::mt19937 random(2);
  const int before = global_config.threads;
  for (const int levels : {3, 1000}) {
    const voxelfield* const volume = volume_with("noise", 40, [&](int x, int y, int z) {
      const bool border = std::min({x, y, z}) == 0 || std::max({x, y, z}) == 39;
      return border ? 0 : static_cast<uint16_t>(random() % levels);
    });
    global_config.threads = 0;
    const auto strip = tristrip_create_mt(*volume, levels / 2);
    CHECK(tristrip_getnumtriangles(strip.get()) > 10000);
    CHECK(closed_surface(*strip).closed);
    global_config.threads = 5;
    const auto again = tristrip_create_mt(*volume, levels / 2);
    CHECK(again->vertices == strip->vertices);
    CHECK(again->strip == strip->strip);
  }
  global_config.threads = before;
}

TEST_CASE("a ball in long voxels has its volume; simplified it nearly keeps it") {
  const volume_world world;
  voxelfield* const volume = volume_with("ball", 40, [](int x, int y, int z) {
    const double dx = x - 20, dy = y - 20, dz = 2 * (z - 20);
    return static_cast<uint16_t>(std::max(0.0, 3000 - 100 * std::sqrt(dx * dx + dy * dy + dz * dz)));
  });
  volume->scale[2] = 2;
  voxel_make_matrix(volume);
  const auto strip = tristrip_create_mt(*volume, 1500);
  const double expected = 4.0 / 3 * 3.14159265 * 15 * 15 * 15;
  CHECK(closed_surface(*strip).volume == doctest::Approx(expected).epsilon(0.01));
  const size_t corners = strip->vertices.size();
  CHECK(tristrip_simplify(strip.get(), 15) > 100);
  CHECK(strip->vertices.size() < corners);
  CHECK(closed_surface(*strip).volume == doctest::Approx(expected).epsilon(0.05));
}

TEST_CASE("a simplified surface of steps can be printed") {
  const volume_world world;
  const voxelfield* const volume = volume_with("steps", 40, [](int x, int y, int z) {
    const int dx = x - 20, dy = y - 20, dz = z - 20;
    return static_cast<uint16_t>(dx * dx + 2 * dy * dy + dz * dz + dx * dz < 200 ? 2 : 0);
  });
  const auto strip = tristrip_create_mt(*volume, 1);
  const closed_surface before(*strip);
  CHECK(before.printable);
  for (const int angle : {10, 30}) {
    CAPTURE(angle);
    tristrip fewer = *strip;
    CHECK(tristrip_simplify(&fewer, angle) > std::ssize(strip->vertices) / 2);
    const closed_surface after(fewer);
    CHECK(after.printable);
    CHECK(after.volume == doctest::Approx(before.volume).epsilon(0.01));
  }
}

TEST_CASE("an open border stays where it is") {
  tristrip plate;
  constexpr int size = 6;
  for (int i = 0; i < size * size; ++i) plate.vertices.push_back({1.0 * (i % size), 1.0 * (i / size), 0});
  for (int i = 0; i < size * (size - 1); ++i) {
    if (i % size == size - 1) continue;
    plate.strip.insert(plate.strip.end(), {i, i + 1, i + size, i + size + 1, -1});
  }
  CHECK(tristrip_simplify(&plate, 10) > size);
  double area = 0;
  each_triangle(plate, [&](size_t at, bool) {
    const vector3 &a = plate.vertices[plate.strip[at]], &b = plate.vertices[plate.strip[at + 1]],
                  &c = plate.vertices[plate.strip[at + 2]];
    area += length(cross(b - a, c - a)) / 2;
  });
  CHECK(area == doctest::Approx((size - 1) * (size - 1)));
}

TEST_CASE("no surface") {
  const volume_world world;
  const voxelfield* const volume = volume_with("even", 5, [](int, int, int) { return 7; });
  CHECK(tristrip_create_mt(*volume, 6)->strip.empty());
  CHECK(tristrip_create_mt(*volume, 7)->strip.empty());
  CHECK(tristrip_create_mt(*volume, 70000)->strip.empty());
}

TEST_CASE("corners that lie close together are merged unless their colours differ") {
  tristrip strip;
  strip.vertices = {{0, 0, 0}, {0.4, 0, 0}, {0, 0, 1}, {9, 9, 9}};
  strip.strip = {0, 1, 2, -1, 3, 1, 0};
  tristrip colored = strip;
  CHECK(tristrip_dedupe_vertices(&strip, 0.5) == 1);
  CHECK(strip.strip == std::vector<int32_t>{0, 0, 1, -1, 2, 0, 0});
  colored.vertexcolors = {{1, 0, 0, 0}, {2, 0, 0, 0}, {}, {}};
  CHECK(tristrip_dedupe_vertices(&colored, 0.5) == 0);
}
