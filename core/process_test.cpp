#include "core/process.h"

#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <string>

static std::string read_all(int descriptor) {
  std::string text;
  char buffer[256];
  for (ssize_t n; (n = read(descriptor, buffer, sizeof buffer)) > 0;) text.append(buffer, n);
  return text;
}

TEST_CASE("a child's status is its own") {
  child_process other;
  REQUIRE(spawn_process({"sh", "-c", "exit 5"}, {}, &other));
  CHECK(run_shell("exit 3") == 3 * 256);
  CHECK(run_shell("kill -9 $$") == 9);
  CHECK(wait_process(other) == 5 * 256);
  CHECK(wait_process(other) == -1);
}

// How many descriptors a child finds open.
static std::string count_descriptors() {
  child_process child;
  REQUIRE(spawn_process({"sh", "-c", "ls /proc/self/fd | wc -l"}, {.pipe_out = true}, &child));
  const std::string count = read_all(child.out);
  CHECK(wait_process(child) == 0);
  return count;
}

TEST_CASE("a child talks through pipes and inherits nothing else") {
  const std::string inherited = count_descriptors();
  child_process child;
  REQUIRE(spawn_process({"sh", "-c", "cat; echo \"$1\" >&2", "sh", "a 'b'; c"},
                        {.pipe_in = true, .pipe_out = true, .pipe_err = true}, &child));
  CHECK(count_descriptors() == inherited);
  CHECK(write(child.in, "text\n", 5) == 5);
  close(child.in);
  child.in = -1;
  CHECK(read_all(child.out) == "text\n");
  CHECK(read_all(child.err) == "a 'b'; c\n");
  CHECK(wait_process(child) == 0);
}

TEST_CASE("what cannot start is reported and leaves nothing open") {
  const int before = dup(0);
  close(before);
  child_process child;
  CHECK_FALSE(spawn_process({"/no/such/program"}, {.pipe_in = true, .pipe_out = true}, &child));
  CHECK(child.in == -1);
  const int after = dup(0);
  close(after);
  CHECK(before == after);
}

TEST_CASE("children end on a broken pipe though this program ignores the signal") {
  const auto old = signal(SIGPIPE, SIG_IGN);
  CHECK(run_shell("yes 2>/dev/null | head -n 1 >/dev/null") == 0);
  child_process child;
  REQUIRE(spawn_process({"yes"}, {.pipe_out = true}, &child));
  close(child.out);
  child.out = -1;
  CHECK(WTERMSIG(wait_process(child)) == SIGPIPE);
  signal(SIGPIPE, old);
}

TEST_CASE("forgotten children leave no zombies") {
  child_process child;
  REQUIRE(spawn_process({"true"}, {}, &child));
  forget_process(child);
  for (int i = 0; i < 1000 && kill(child.pid, 0) == 0; ++i) usleep(10000);
  CHECK(kill(child.pid, 0) == -1);
}
