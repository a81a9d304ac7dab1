#include <doctest/doctest.h>

#include <cmath>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"
#include "view/view_testing.h"

namespace {

// A view without anything to draw, so that its picture is background.
struct empty_view : view_world {
  view* where = add_current("Main");
  empty_view(double zoom, int geometry) {
    where->width = 40;
    where->height = 20;
    view_resize_rasterbufs_if_needed(where);
    where->camera = {{3, 2, -9}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}};
    where->zoom = zoom;
    where->camgeometry = geometry;
    where->background = {0x1000, 0x2000, 0x3000, 0xffff};
  }
};

// Central and parallel projection.
bool is_in_picture(int x, int y, int z, bool parallel, double zoom) {
  const double scale = parallel ? 20 / zoom : 10 / std::tan(zoom * M_PI / 360) / (z + 9.5);
  const double column = std::floor((x - 2.5) * scale + 20.5) - parallel;
  const double row = std::floor((y - 1.5) * scale + 10.5);
  return column >= 0 && column < 40 && row >= 0 && row < 20;
}

}  // namespace

TEST_CASE("voxels are marked by the pixels in front of them") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  const struct {
    std::string options;
    bool inside, outside;
  } cases[] = {{"", true, false},
               {"-o ", true, true},
               {"-D 0 100000 -o ", false, true},
               {"-D 2147483647 2147483647 ", true, false},
               {"-C 0 0 0 0 1000 2000 3000 ffff ", true, false},
               {"-o -C 0 0 0 0 1000 1fff 3000 ffff ", false, true}};
  for (const bool parallel : {false, true}) {
    const double zoom = parallel ? 9 : 50;
    const empty_view view(zoom, parallel ? 2 : 0);
    voxelfield* const volume = curvoxelfield = make_volume("block", sizes(33, 12, 9));
    const auto now = volume_block<uint8_t>(volume, "Class");
    for (const auto& c : cases) {
      CAPTURE(c.options);
      CAPTURE(parallel);
      with_workers([&] {
        for (size_t i = 0; i < now.size(); ++i) now.data[i] = i % 3;
        answer("MARKC_RENDERER " + c.options + "0,1 20");
        int wrong = 0, inside = 0;
        for (int i = 0; i < 33 * 12 * 9; ++i) {
          const int x = i % 33, y = i / 33 % 12, z = i / 33 / 12;
          const bool seen = is_in_picture(x, y, z, parallel, zoom);
          const bool marked = i % 3 < 2 && (seen ? c.inside : c.outside);
          wrong += now.data[i] != (marked ? 20 : i % 3);
          inside += seen;
        }
        CHECK(wrong == 0);
        CHECK(inside > 100);
        CHECK(inside < 3000);
      });
    }
    CHECK(answer("MARKC_RENDERER -2 0-4 20") == "305 O.K. 0 voxels changed");
  }
}
