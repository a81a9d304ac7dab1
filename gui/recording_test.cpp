#include "gui/recording.h"

#include <doctest/doctest.h>

#include <vector>

TEST_CASE("pictures that real time asks for") {
  double owed = 0;
  std::vector<int> counts;
  for (int i = 0; i < 6; ++i) counts.push_back(recorded_frames(1, 0.75, &owed));
  CHECK(counts == std::vector<int>{2, 1, 1, 2, 1, 1});
  owed = 0;
  CHECK(recorded_frames(2.5, 1, &owed) == 3);
  CHECK(recorded_frames(0.25, 1, &owed) == 0);
  CHECK(recorded_frames(60, 1e-9, &owed) < 61000);
  CHECK(recorded_frames(60, 0, &owed) == 1);
  CHECK(owed == 0);
}
