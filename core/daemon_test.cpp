#include <doctest/doctest.h>
#include <unistd.h>

#include <string>

#include "core/daemon.h"

TEST_CASE("the stamped log prints the levels up to its limit") {
  FILE* file = tmpfile();
  REQUIRE(file);
  CHECK(logprintf(64, file, "hidden\n") == 0);
  logprintf_setmaxlevel(64);
  const int length = logprintf(64, file, "%s\n", "shown");
  logprintf_setmaxlevel(32);
  CHECK(logprintf(64, file, "hidden\n") == 0);
  CHECK(logprintf(1, nullptr, "nowhere\n") == 0);
  rewind(file);
  char text[128] = "";
  const size_t read = fread(text, 1, sizeof text - 1, file);
  fclose(file);
  CHECK(static_cast<int>(read) == length);
  CHECK(std::string(text).ends_with(" [" + std::to_string(getpid()) + "]:shown\n"));
}
