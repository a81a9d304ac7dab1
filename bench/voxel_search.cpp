// Searches and region growing in a volume of 512 x 512 x 256 voxels.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "bench/timing.h"
#include "core/global_state.h"
#include "processing/region_growing.h"
#include "volume/find_voxels.h"
#include "volume/sets.h"
#include "volume/voxels.h"

template <class Prepare, class Step>
static void measure(const char* what, Prepare prepare, Step step) {
  printf("%-40s %8.2f ms\n", what, best_of(5, step, prepare).wall);
}

int main(int argc, char** argv) {
  global_config.threads = argc > 1 ? atoi(argv[1]) : 8;
  voxelfield volume{};
  volume.dimensions = 3;
  volume.size = volume.clip.max = {{512, 512, 256, 1, 1, 1, 1, 1}};
  curvoxelfield = &volume;
  for (const char* name : {"Norm", "Class", "Depth"}) {
    extrafield_add(&volume.fields,
                   extrafield_alloc_3d_s3(name, *name == 'N' ? EF_U16 : EF_U8, 512, 512, 256));
  }
  const auto classes = volume_block<uint8_t>(&volume, "Class");
  const auto depth = volume_block<uint8_t>(&volume, "Depth");

  const auto nothing = [] {};
  sets_all(SET_SCRATCH);
  measure("no voxel of a grey value", nothing, [] { find_voxel({5, 6, 0, 255}, SET_SCRATCH, 0); });
  measure("box of a grey value and a depth", nothing, [] { find_voxel_box({0, 6, 0, 5}, SET_SCRATCH); });
  sets[0] = 0;
  measure("no voxel of some classes", nothing, [] { find_voxel({}, SET_SCRATCH, 0); });

  // A tube of class 1 that winds through the volume, with holes in its wall.
  const auto tube = [&] {
    for (int z = 0; z < 256; ++z) {
      for (int y = 0; y < 512; ++y) {
        for (int x = 0; x < 512; ++x) {
          const double dx = x - 256 - 150 * std::sin(z * 0.05), dy = y - 256 - 150 * std::cos(z * 0.05);
          const int wall = 60 - static_cast<int>(std::sqrt(dx * dx + dy * dy));
          classes(x, y, z) = wall > 0 && (x * 7 + y * 5 + z * 3) % 11 != 0 ? 1 : 0;
          depth(x, y, z) = static_cast<uint8_t>(std::clamp(wall, 0, 200));
        }
      }
    }
  };
  for (const int steps : {0, 1, 2}) {
    char text[64];
    snprintf(text, sizeof text, "region of 2.9 million voxels, step %d", steps);
    measure(text, tube, [&] { grow_region(256, 400, 0, steps); });
    printf("  %td voxels\n", std::count(classes.data, classes.data + classes.size(), 6));
  }
  extrafield_del_all(&volume.fields);
}
