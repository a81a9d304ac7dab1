#include "core/waitbar.h"

#include <doctest/doctest.h>

#include <string>

TEST_CASE("progress adds up over the workers and maps into the open level") {
  waitbar_progress progress;
  char title[64];
  CHECK_FALSE(waitbar_state(&progress, title, sizeof title));
  waitbarInit("Filter", 100);
  waitbarUpdate(0, 20, 0);
  waitbarUpdate(31, 30, 0);
  waitbarUpdate(32, 50, 0);  // no such worker
  REQUIRE(waitbar_state(&progress, title, sizeof title));
  CHECK(std::string(title) == "Filter");
  CHECK(progress.done == 50);
  waitbarstatic_nesting = 1;
  waitbarstatic[0] = {"Pipeline", 0.25, 0.75};
  REQUIRE(waitbar_state(&progress, title, sizeof title));
  waitbarstatic_nesting = 0;
  CHECK(std::string(title) == "Pipeline");
  CHECK(progress.done == 50);  // 25 + half of 50
  CHECK(progress.total == 100);
  waitbarExit();
  CHECK_FALSE(waitbar_state(&progress, title, sizeof title));
}

TEST_CASE("slices are counted once each, until the abort key") {
  CHECK(count_slices("Count", 10, [](int z) { return z; }) == 45);
  const int64_t done = count_slices("Abort", 1000, [](int) {
    std::atomic_ref(global_state.escape).store(1);
    return 1;
  });
  CHECK(done >= 1);
  CHECK(done < 1000);
  global_state.escape = 0;
}

TEST_CASE("what runs beside the commands has a bar of its own") {
  waitbar_progress progress;
  char title[64];
  waitbarInit("Filter", 100);
  waitbarTextUpdate("upload", "Sending");
  waitbarSetExtended("upload", 3, 1, 2, 0);
  REQUIRE(waitbar_state_tagged("upload", &progress, title, sizeof title));
  CHECK(std::string(title) == "Sending");
  CHECK(progress.done == 3);
  CHECK(progress.total == 1000);
  REQUIRE(waitbar_state(&progress, title, sizeof title));
  CHECK(progress.done == 0);
  waitbarExit();
  waitbarExitTagged("upload");
  CHECK_FALSE(waitbar_state_tagged("upload", &progress, title, sizeof title));
}
