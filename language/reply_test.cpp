#include "language/reply.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <unistd.h>

#include <functional>
#include <string>

#include "language/command.h"
#include "net/server.h"
#include "tests/support/captured.h"

TEST_CASE("every code has its line") {
  const uint16_t orange[] = {65535, 0, 4096};
  const double vector[] = {1, -2.5, 0.126};
  const bitname bits[] = {{"one", 1}, {"high", INT32_MIN}, {nullptr, 0}};
  const struct {
    std::function<void(cmd_context*)> say;
    std::string line;
  } cases[] = {
      {[](auto* c) { tcp_sayerror(c, 301); }, "301 O.K.\n"},
      {[](auto* c) { tcp_sayerror(c, 303, "Done"); }, "303 O.K. Done\n"},
      {[](auto* c) { tcp_sayerror(c, 304, -7); }, "304 O.K. -7 elements affected\n"},
      {[](auto* c) { tcp_sayerror(c, 305, 12); }, "305 O.K. 12 voxels changed\n"},
      {[&](auto* c) { tcp_sayerror(c, 306, orange); }, "306 O.K. Color is ffff 0000 1000\n"},
      {[](auto* c) { tcp_sayerror(c, 307, INT32_MIN); }, "307 O.K. New value is -2147483648\n"},
      {[](auto* c) { tcp_sayerror(c, 308, 1.5); }, "308 O.K. New value is 1.500000\n"},
      {[&](auto* c) { tcp_sayerror(c, 309, vector); }, "309 O.K. New value is 1.00 -2.50 0.13\n"},
      {[](auto* c) { tcp_sayerror(c, 403, "No %s"); }, "403 Error: No %s\n"},
      {[](auto* c) { tcp_sayerror(c, 501, "MAN", "(cmd)"); }, "501 Usage: MAN (cmd)\n"},
      {[](auto* c) { tcp_sayerror(c, 502, "MAN"); }, "502 Command MAN takes no parameters\n"},
      {[](auto* c) { tcp_sayerror(c, 504, "x"); }, "504 Error: x\n"},
      {[](auto* c) { tcp_sayerror(c, 505, "x y"); }, "505 Command not found:x y\n"},
      {[](auto* c) { tcp_sayerror(c, 506, 2, "to"); }, "506 Parameter 2 (to) invalid\n"},
      {[&](auto* c) { tcp_sayerror(c, 507, 3, "flags", bits); },
       "506- Bitfield value at 3 (flags) invalid. Possible values:\n"
       "300-one                  (00000001)\n300-high                 (80000000)\n300 End of flag list.\n"},
      {[](auto* c) { tcp_sayerror(c, 591); }, "590 Authentication failed\n"},
      {[](auto* c) { tcp_sayerror(c, 400); }, "500 Unspecified error\n"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.line);
    captured output;
    scoped_context context;
    context.reply = &output;
    c.say(&context);
    CHECK(output.take() == c.line);
  }
}

TEST_CASE("a long reply is cut and tells its whole length") {
  const std::string text(5000, 'x');
  captured output;
  CHECK(tcp_printf(&output, "%s", text.c_str()) == 5000);
  CHECK(output.take() == text.substr(0, 4095));
  scoped_context context;
  context.reply = &output;
  CHECK(tcp_sayerror(&context, 303, text.c_str()) == 5010);
  CHECK(output.take() == "303 O.K. " + text.substr(0, 4085) + "\n");
  CHECK(tcp_printf(&output, "%s\n", text.c_str()) == 5001);
  CHECK(output.take() == text.substr(0, 4094) + "\n");
  CHECK(tcp_write(&output, text) == 5000);
  CHECK(output.take() == text);
}

TEST_CASE("replies go where the connection says") {
  tcp_connection client;
  client.type = CONN_LINE;
  tcp_printf(&client, "%d", 1);
  CHECK(client.out == "1");
  client.flags = CONN_DISCARD;
  CHECK(tcp_printf(&client, "%d", 2) == -1);
  CHECK(client.out == "1");
  CHECK(tcp_printf(nullptr, "3") == -1);

  int ends[2];
  REQUIRE(pipe2(ends, O_CLOEXEC) == 0);
  tcp_connection sink;
  sink.type = CONN_SINK;
  sink.socket = ends[1];
  tcp_write(&sink, "now");
  char text[8] = "";
  CHECK(read(ends[0], text, sizeof text) == 3);
  CHECK(std::string(text) == "now");
  close(ends[0]);
  close(ends[1]);
}

TEST_CASE("a string buffer drops what its owner has finished with") {
  captured output;
  tcp_write(&output, "abcdef");
  output.capture.consumed = 7;
  CHECK(tcp_stringbuffer_nextdataset(&output.capture) == 1);
  output.capture.consumed = 3;
  CHECK(tcp_stringbuffer_nextdataset(&output.capture) == 0);
  CHECK(output.take() == "def");
}

TEST_CASE("connections are found by type") {
  tcp_server server;
  tcp_connection peers[4];
  for (int i = 0; i < 4; ++i) {
    peers[i].server = &server;
    peers[i].type = i % 2 ? CONN_BUS_PEER : CONN_LINE;
    peers[i].next = i < 3 ? &peers[i + 1] : nullptr;
  }
  server.first = &peers[0];
  CHECK(tcp_findfirstIBC(&server, CONN_BUS_PEER) == &peers[1]);
  CHECK(tcp_findnextIBC(&peers[1]) == &peers[3]);
  CHECK(tcp_findnextIBC(&peers[3]) == nullptr);
  CHECK(tcp_findfirstIBC(&server, CONN_SINK) == nullptr);
  CHECK(tcp_findnextIBC(nullptr) == nullptr);
}
