#include "commands/voxel_call.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <stdexcept>

#include "tests/support/captured.h"
#include "volume/field_testing.h"

namespace {

// Gives all voxels the class 1. "abort": the user presses the abort key at slice 3; "fail": that one fails.
int set_all(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(abort | fail)");
  call.writes("Class");
  const bool fails = call.word(9, "how") == "fail";
  return call.voxels_changed(call.each_voxel("Set", [=](const voxel_row& at, int x) {
    if (at.z == 3 && fails) throw std::runtime_error("slice 3");
    if (at.z == 3) std::atomic_ref(global_state.escape).store(1);
    at.classes[x] = 1;
    return true;
  }));
}

// Gives class 1 to the voxels of class 0 that touch one of it along x.
int grow_once(cmdentry* row, cmd_context* context, char* args) {
  voxel_call call(row, context, args, "(from to)");
  call.writes("Class");
  const class_change change = call.class_map("No classes.");
  return call.remark_after("Grow", change, [](const voxel_row& at, int x) {
    return (x > 0 && at.classes[x - 1] == 1) || (x + 1 < at.width() && at.classes[x + 1] == 1);
  });
}

}  // namespace

TEST_CASE("what looks at neighbours sees the classes as they were") {
  with_workers([] {
    test_volume volume(100, 1, 2);
    const auto classes = volume.classes();
    classes(50, 0, 0) = classes(99, 0, 1) = 1;
    captured output;
    scoped_context context;
    context.reply = &output;
    cmdentry row;
    std::string args = "0 1";
    grow_once(&row, &context, args.data());
    CHECK(output.take() == "305 O.K. 3 voxels changed\n");
    CHECK(std::count(classes.data, classes.data + 200, 1) == 5);
    CHECK(classes(49, 0, 0) + classes(51, 0, 0) + classes(98, 0, 1) == 3);
  });
}

TEST_CASE("each row is visited once, however few slices there are") {
  for (const int depth : {1, 3, 40}) {
    CAPTURE(depth);
    with_workers([&] {
      test_volume volume(2, 13, depth);
      const std::vector<voxel_block> blocks = {
          {.grey = volume.grey(), .width = 2, .height = 13, .slices = depth}};
      const int64_t rows =
          each_slice("Count", blocks, int64_t{0}, [](const slice_rows& slice, int64_t& mine) {
            for (const voxel_row& at : slice) mine += ++at.grey[0];
          });
      CHECK(rows == 13 * depth);
    });
  }
}

TEST_CASE("what was written is marked as changed, however the command ends") {
  for (const std::string how : {"abort", "fail"}) {
    CAPTURE(how);
    with_workers([&] {
      test_volume volume(4, 3, 20);
      const extrafield* const classes = extrafield_get_byname(&volume.fields, "Class");
      const uint32_t version = classes->version;
      captured output;
      scoped_context context;
      context.reply = &output;
      cmdentry row;
      std::string args = how;
      if (how == "fail") {
        CHECK_THROWS(set_all(&row, &context, args.data()));
      } else {
        set_all(&row, &context, args.data());
        const auto voxels = volume.classes();
        const auto changed = std::count(voxels.data, voxels.data + voxels.size(), 1);
        CHECK(changed >= 4 * 3);  // slice 3 at least; the workers of others may not have begun
        CHECK(output.take() == "305 O.K. " + std::to_string(changed) + " voxels changed\n");
        if (global_config.threads < 2) CHECK(changed == 4 * 3 * 4);  // slices 0 to 3
      }
      CHECK(classes->version != version);
      CHECK(volume.changed == VOLUME_CHANGED);
      waitbar_progress progress;
      char title[64];
      CHECK(!waitbar_state(&progress, title, sizeof title));
    });
  }
  forget_abort();
}
