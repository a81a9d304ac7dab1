#include "net/server.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <string>

#include "core/log.h"
#include "core/waitbar.h"

using namespace std::chrono_literals;

static bool comes_true(const auto& condition) {
  for (int i = 0; i < 1000 && !condition(); ++i) std::this_thread::sleep_for(10ms);
  return condition();
}

static int connection_count(tcp_server& server) {
  const std::lock_guard guard(server.mutex);
  int count = 0;
  for (const tcp_connection* it = server.first; it; it = it->next) ++count;
  return count;
}

TEST_CASE("the command port is the first free one of its range") {
  tcp_server first, second, third;
  int base = 20000;
  while (tcp_init(&first, "127.0.0.1", base, 1) != 0) ++base;
  CHECK(first.port == base);
  REQUIRE(tcp_init(&second, "127.0.0.1", base, 100) == 0);
  CHECK(second.port > base);
  CHECK(tcp_init(&third, "127.0.0.1", base, 1) == 1);
  CHECK(third.port == -1);

  const int client = tcp_make_connection("127.0.0.1", first.port);
  REQUIRE(client >= 0);
  CHECK(comes_true([&] { return connection_count(first) == 1; }));
  close(client);
  CHECK(comes_true([&] { return connection_count(first) == 0; }));

  // Accepted, since the kernel resets those that still queue when the port closes.
  const int open_client = tcp_make_connection("127.0.0.1", second.port);
  CHECK(comes_true([&] { return connection_count(second) == 1; }));
  tcp_exit(&first);
  tcp_exit(&second);
  CHECK(connection_count(second) == 0);
  char byte;
  CHECK(read(open_client, &byte, 1) == 0);
  close(open_client);
}

TEST_CASE("who asks for nothing is let go") {
  tcp_server server;
  const struct {
    uint32_t type;
    std::chrono::milliseconds longest_silence;
    bool crowded;
    bool stays;
  } cases[] = {{CONN_HTTP, 10ms, false, false},
               {CONN_LINE_LOGIN, 10ms, false, false},
               {CONN_LINE, 10ms, false, true},
               {CONN_HTTP, 24h, true, false},
               {CONN_LINE, 24h, true, true}};
  for (const auto& c : cases) {
    CAPTURE(c.type);
    server.longest_silence = c.longest_silence;
    server.crowded = c.crowded;
    int ends[2];
    REQUIRE(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) == 0);
    tcp_connection* connection = tcp_newconnection(&server, ends[0], c.type);
    connection->handler = [](tcp_connection* it, uint32_t) -> int { return tcp_receive(it); };
    REQUIRE(tcp_spawn_handler(connection) == 0);
    REQUIRE(write(ends[1], "GET /NU", 7) == 7);
    pollfd client = {ends[1], POLLIN, 0};
    CHECK(poll(&client, 1, c.stays ? 1500 : 60000) == (c.stays ? 0 : 1));
    close(ends[1]);
  }
  tcp_exit(&server);
}

TEST_CASE("a connection's type decides which events its handler gets") {
  static std::atomic<int> ticks, data;
  ticks = data = 0;
  int ends[2];
  REQUIRE(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) == 0);
  tcp_server server;
  tcp_connection* connection = tcp_newconnection(&server, ends[0], CONN_DATA);
  connection->handler = [](tcp_connection* it, uint32_t event) {
    if (event == CONN_TICKS) return ++ticks;
    tcp_receive(it);
    it->type = CONN_TICKS;
    return ++data;
  };
  REQUIRE(tcp_spawn_handler(connection) == 0);
  REQUIRE(write(ends[1], "a", 1) == 1);
  CHECK(comes_true([] { return data == 1; }));
  REQUIRE(write(ends[1], "b", 1) == 1);
  CHECK(comes_true([] { return ticks >= 2; }));
  CHECK(data == 1);
  CHECK(tcp_close(&server, connection) == 0);
  CHECK(comes_true([&] { return connection_count(server) == 0; }));
  CHECK(tcp_close(&server, connection) == 1);
  tcp_exit(&server);
  close(ends[1]);
}

TEST_CASE("replies and files leave in their order") {
  int ends[2];
  REQUIRE(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) == 0);
  char name[] = "/tmp/zemtal-test-XXXXXX";
  const int file = mkstemp(name);
  unlink(name);
  REQUIRE(write(file, "file", 4) == 4);
  lseek(file, 0, SEEK_SET);
  tcp_connection connection;
  connection.socket = ends[0];
  connection.out = "before, after";
  connection.files.push_back({8, file, 4});
  CHECK(tcp_flush(&connection));
  char text[100] = "";
  CHECK(read(ends[1], text, sizeof text) == 17);
  CHECK(std::string(text) == "before, fileafter");
  close(ends[0]);
  close(ends[1]);
}

namespace {

// A server that reads what the task "Task" prints.
struct task_reader {
  tcp_server server;
  int output;

  task_reader(uint32_t type, connection_handler handler) {
    int ends[2];
    REQUIRE(pipe2(ends, O_CLOEXEC | O_NONBLOCK) == 0);
    output = ends[1];
    tcp_connection* connection = tcp_newconnection(&server, ends[0], type);
    strcpy(connection->user, "Task");
    connection->handler = handler;
    REQUIRE(tcp_spawn_handler(connection) == 0);
  }
  ~task_reader() { tcp_exit(&server); }
  task_reader(const task_reader&) = delete;
  task_reader& operator=(const task_reader&) = delete;

  void print(const std::string& text) const {
    REQUIRE(write(output, text.data(), text.size()) == static_cast<ssize_t>(text.size()));
  }
  void end() {
    close(output);
    CHECK(comes_true([&] { return connection_count(server) == 0; }));
  }
};

}  // namespace

TEST_CASE("what a background task prints is logged line by line") {
  debug_init();
  task_reader task(CONN_TASK_ERR, extapp_handle_err);
  task.print("one\ntwo\nthr");
  task.print("ee");
  task.end();
  char* log = MRDebugGetstrInmem(0, -1, LOG_SYS_EXTAPP, LOG_SEV_ERROR, nullptr, nullptr);
  REQUIRE(log);
  const std::string text = log;
  free(log);
  for (const std::string line : {"Task error: one\n", "Task error: two\n", "Task error: three"}) {
    CAPTURE(line);
    CHECK(text.find(line) != std::string::npos);
  }
  debug_exit();
}

TEST_CASE("a background task reports its progress") {
  task_reader task(CONN_TASK_OUT, extapp_handle_out);
  waitbar_progress progress;
  char title[64] = "";
  const auto shown = [&] { return waitbar_state_tagged("extapp", &progress, title, sizeof title); };
  task.print("progress:3/10 1\n");
  CHECK(comes_true([&] { return shown() && progress.total == 10; }));
  CHECK(std::string(title) == "Task");
  CHECK(progress.done == 3);
  CHECK(progress.mark1 == 1);
  CHECK(progress.mark2 == 0);
  task.end();
  CHECK_FALSE(shown());
}
