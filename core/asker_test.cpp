#include "core/asker.h"

#include <doctest/doctest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "core/parallel.h"
#include "core/process.h"

TEST_CASE("who hangs up stops what runs for him, and nothing else") {
  int ends[2];
  REQUIRE(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0);
  {
    const asker client(ends[0]);
    CHECK_FALSE(nobody_waits());
    child_process other;
    std::thread([&] { spawn_process({"sleep", "1000"}, {}, &other); }).join();
    close(ends[1]);
    CHECK(run_shell("sleep 1000") == SIGTERM);
    CHECK(run_shell("sleep 1000") == -1);
    parallel_slabs(4, 4, [](int64_t, int64_t, int) { CHECK(nobody_waits()); });
    std::thread([] { CHECK_FALSE(nobody_waits()); }).join();
    CHECK(kill(other.pid, SIGKILL) == 0);
    CHECK(wait_process(other) == SIGKILL);
  }
  CHECK_FALSE(nobody_waits());
  parallel_slabs(4, 4, [](int64_t, int64_t, int) { CHECK_FALSE(nobody_waits()); });
  close(ends[0]);
}
