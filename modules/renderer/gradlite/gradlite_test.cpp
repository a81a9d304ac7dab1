#include "modules/renderer_common/plain_lit_testing.h"

namespace {

struct depth_world : blob_world {
  depth_world() : blob_world("gradlite", "gradlite") {
    const auto classes = volume_block<uint8_t>(volume, "Class"),
               depth = volume_block<uint8_t>(volume, "Depth");
    each_blob_voxel([&](int x, int y, int z, int blob, double near) {
      classes(x, y, z) = static_cast<uint8_t>(blob);
      depth(x, y, z) = static_cast<uint8_t>(near > 130 ? std::min(near, 255.0) : near > 100 ? 0 : 1);
    });
  }
  int compare() const {
    const auto classes = volume_block<uint8_t>(volume, "Class"),
               depth = volume_block<uint8_t>(volume, "Depth");
    plain_fields fields;
    fields.record =
        fields.row = [=, this](int x, int y, int z) { return int{volume->classmap[classes(x, y, z)]}; };
    fields.grey = fields.density = [=](int x, int y, int z) { return int{depth(x, y, z)}; };
    fields.bytes = [=](int x, int y, int z) {
      return std::array{fields.row(x, y, z), int{depth(x, y, z)}, 0};
    };
    fields.columns = plain_columns(instance->gwindow);
    fields.farthest_leap = 127;
    return compare_fields(&fields, 65536, -1);
  }
};

}  // namespace

TEST_CASE_FIXTURE(depth_world, "gradlite draws the depths of a volume") {
  volume->metadata->hu_offset = -1024;  // of the grey values, which it does not look at
  each_mode([this](int mode) {
    return (compare() > 0) == (mode != 1 && mode != 4 && mode != 5 && mode != 8 && mode != 13);
  });
}

TEST_CASE_FIXTURE(depth_world, "distances are made from the depths before they go") {
  const auto depth = volume_block<uint8_t>(volume, "Depth");
  std::fill_n(depth.data, depth.size(), 0);
  depth(11, 8, 6) = 255;
  CHECK(run_command(instance->type, "GRADLITE_MAKEDIST", "1") == "301 O.K.\n");
  CHECK(int{depth(11, 8, 6)} == 0);
  CHECK(int{depth(13, 8, 6)} == 0);
  CHECK(int{depth(14, 8, 6)} == 1);
  CHECK(int{depth(0, 0, 0)} == 9);

  // Where this renderer shows nothing, others may show everything.
  for (clut_class& record : instance->classes) record.opacity = 0;
  CHECK(run_command(instance->type, "GRADLITE_MAKEDIST", "1") == "301 O.K.\n");
  CHECK(int{depth(0, 0, 0)} == 0);
}
