#include <doctest/doctest.h>

#include <tuple>

#include "tests/support/staged_module.h"
#include "tests/support/voxel_commands.h"

TEST_CASE("classes are counted") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  test_volume volume(10, 3, 4);
  with_workers([&] {
    std::fill_n(volume.classes().data, 120, 0);
    CHECK(answer("CLASS_HISTOGRAM") == "303 Histogram: Count=120 Min=0 Max=0 Avg=0.00 H=0.00 Hr=nan");
    std::fill_n(volume.classes().data, 60, 1);
    CHECK(answer("CLASS_HISTOGRAM") == "303 Histogram: Count=120 Min=0 Max=1 Avg=0.50 H=1.00 Hr=1.0000");
    std::fill_n(volume.classes().data + 57, 30, 4);
    CHECK(answer("CLASS_HISTOGRAM") == "303 Histogram: Count=120 Min=0 Max=4 Avg=1.48 H=1.52 Hr=0.6556");
  });
  CHECK(answer("CLASS_HISTOGRAM 3") == "502 Command CLASS_HISTOGRAM takes no parameters");
}

TEST_CASE("the largest diameter is that of the farthest voxels") {
  const staged_module module("command", "tagsort");
  const marking_sets classes;
  for (const int last : {0, 3, 60, 199}) {
    compare_all(
        "GET_DIAMETER 0-" + std::to_string(last),
        [=](random_volume& volume, std::vector<plain_block>& blocks) {
          const double scale[] = {0.5, 1, 2};
          std::copy(scale, scale + 3, volume.scale);
          std::vector<std::array<int, 3>> voxels;
          for (size_t i = 0; i < blocks[0].classes.size(); ++i) {
            if (blocks[0].classes[i] <= last) voxels.push_back(blocks[0].position(i));
          }
          double best = 0;
          std::array<int, 3> from = {}, to = {};
          if (!voxels.empty()) from = to = voxels[0];
          for (size_t i = 0; i < voxels.size(); ++i) {
            for (size_t j = i + 1; j < voxels.size(); ++j) {
              double squared = 0;
              for (int k = 0; k < 3; ++k) {
                squared +=
                    scale[k] * scale[k] * (voxels[i][k] - voxels[j][k]) * (voxels[i][k] - voxels[j][k]);
              }
              if (squared <= best) continue;
              best = squared;
              from = voxels[i];
              to = voxels[j];
            }
          }
          char text[128];
          snprintf(text, sizeof text, "Maxdia is %.2f, %d,%d,%d-%d,%d,%d.", std::sqrt(best), from[0], from[1],
                   from[2], to[0], to[1], to[2]);
          return std::string(text);
        },
        200);
  }
}
