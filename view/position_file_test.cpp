#include "view/position_file.h"

#include <doctest/doctest.h>

#include <string>

#include "view/view.h"

namespace {

// A view that plays a file of ten records; the camera of record n stands at x = n.
struct playing_view : view {
  renderer instance;

  playing_view() {
    position_file = tmpfile();
    REQUIRE(position_file);
    fputs("Zemtal position file\n", position_file);
    current_renderer = &instance;
    for (int i = 0; i < 10; ++i) {
      camera.pos.x = zoom = instance.maxdepth = i;
      posfile_save(this, position_file);
    }
    CHECK(ftell(position_file) == 21 + 10 * 120);
    fseek(position_file, 21, SEEK_SET);
    changed = 0;
    instance.changed = 0;
  }
  ~playing_view() { posfile_stop(this); }

  // The records that show in so many frames; "-" where nothing new does.
  std::string play(int direction, int frames) {
    playdir = direction;
    std::string shown;
    for (int i = 0; i < frames; ++i) {
      changed = 0;
      posfile_doplay(this);
      shown += changed & VIEW_RERENDER ? std::to_string(static_cast<int>(camera.pos.x)) : "-";
    }
    return shown;
  }
};

}  // namespace

TEST_CASE("position files play in both directions") {
  playing_view where;
  CHECK(where.play(PLAY_FORWARD, 3) == "012");
  CHECK(where.playpos == 3);
  CHECK(where.zoom == 2);
  CHECK(where.instance.maxdepth == 2);
  CHECK(where.instance.changed == RENDERER_CHANGED);
  CHECK(where.play(PLAY_SHOW, 2) == "3-");
  CHECK(where.play(PLAY_SHOW, 1) == "3");
  CHECK(where.play(PLAY_STEP_FORWARD, 2) == "3-");
  CHECK(where.play(PLAY_STEP_BACKWARD, 2) == "2-");
  CHECK(where.playpos == 3);
  CHECK(where.play(PLAY_BACKWARD, 4) == "10--");
  CHECK(where.playdir == PLAY_STOPPED);
  CHECK(where.play(PLAY_FAST_FORWARD, 2) == "5-");
  CHECK(where.playdir == PLAY_STOPPED);
  where.play(PLAY_STEP_BACKWARD, 1);
  CHECK(posfile_stop(&where) == 0);
  CHECK(posfile_stop(&where) == 1);
  CHECK_FALSE(posfile_isplaying(&where));
}

TEST_CASE("fast backward slows down near the start") {
  playing_view where;
  where.play(PLAY_FORWARD, 8);
  CHECK(where.play(PLAY_FAST_BACKWARD, 5) == "2-10-");
  CHECK(where.playdir == PLAY_STOPPED);
}
