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

}  // namespace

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
