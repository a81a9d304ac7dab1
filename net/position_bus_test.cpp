#include "net/position_bus.h"

#include <doctest/doctest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cmath>
#include <cstring>
#include <string>

#include "core/global_state.h"
#include "net/server.h"
#include "view/view.h"

namespace {

// Two sockets that talk to each other: what one sends the other receives.
struct socket_pair {
  int ends[2];
  socket_pair() { REQUIRE(socketpair(AF_UNIX, SOCK_DGRAM, 0, ends) == 0); }
  ~socket_pair() {
    close(ends[0]);
    close(ends[1]);
  }
  socket_pair(const socket_pair&) = delete;
  socket_pair& operator=(const socket_pair&) = delete;

  int receive(const std::string& datagram) {
    tcp_connection listener;
    listener.socket = ends[1];
    REQUIRE(send(ends[0], datagram.data(), datagram.size(), 0) == static_cast<ssize_t>(datagram.size()));
    return bus_haveudp(&listener, CONN_DATA);
  }
};

std::string datagram(const std::string& name, int32_t frame, double first = 0) {
  std::string bytes = "BVBA" + name;
  bytes.resize(136);
  memcpy(&bytes[36], &frame, 4);
  for (int i = 0; i < 12; ++i) {
    const double value = first + i;
    memcpy(&bytes[40 + 8 * i], &value, 8);
  }
  return bytes;
}

view named(const char* name) {
  view made;
  strcpy(made.name, name);
  return made;
}

}  // namespace

TEST_CASE("a view takes the camera that a peer sent for its name") {
  socket_pair line;
  view where = named("bus test");
  where.bus_receive = BUS_POSITION | BUS_RIGHT;
  CHECK(bus_receive_default(&where) == 0);
  CHECK(line.receive(datagram("bus test", 77, 5)) == 1);
  CHECK(bus_get_framenum("bus test") == 77);
  const int before = global_state.framenum;
  CHECK(bus_receive_default(&where) == 1);
  CHECK(where.camera.pos.z == 7);
  CHECK(where.camera.dir.x == 0);  // not asked for
  CHECK(where.camera.right.x == 11);
  CHECK(global_state.framenum == 77);
  CHECK(bus_receive_default(&where) == 0);  // nothing new
  global_state.framenum = before;

  std::string unterminated = datagram(std::string(32, 'x'), 1);
  const std::string refused[] = {unterminated,
                                 datagram("", 1),
                                 datagram("bus test", 1, NAN),
                                 std::string(136, ' '),
                                 datagram("bus test", 1) + "x",
                                 "BVBA"};
  for (const std::string& bytes : refused) CHECK(line.receive(bytes) == 0);
  CHECK(bus_get_framenum("bus test") == 77);
  CHECK(bus_get_framenum("") == -1);
}

TEST_CASE("cameras go to all peers; the slot used longest ago makes room") {
  socket_pair line;
  tcp_connection peer;
  peer.type = CONN_BUS_PEER;
  peer.socket = line.ends[0];
  peer.next = command_server.first;
  command_server.first = &peer;

  view where = named("sender");
  where.camera = {{1, 2, 3}, {4, 5, 6}, {}, {}};
  where.bus_send = BUS_POSITION;
  global_state.framenum += 5;
  renderer_type type;
  renderer instance;
  instance.type = &type;
  where.current_renderer = &instance;
  bus_send_view(&where);  // the type has no way to send
  type.bus_send = bus_send_default;
  bus_send_view(&where);
  where.bus_send = 0;
  bus_send_view(&where);
  char received[200];
  REQUIRE(recv(line.ends[1], received, sizeof received, MSG_DONTWAIT) == 136);
  CHECK(recv(line.ends[1], received + 136, 1, MSG_DONTWAIT) == -1);
  CHECK(received + 4 == std::string("sender"));
  double position[4];
  memcpy(position, received + 40, sizeof position);
  CHECK(position[2] == 3);
  CHECK(position[3] == 1);  // the direction was not sent
  CHECK(bus_get_framenum("sender") == global_state.framenum);

  for (int i = 0; i < 32; ++i) {
    view other = named(("other " + std::to_string(i)).c_str());
    bus_send_default(&other);
  }
  CHECK(bus_get_framenum("sender") == -1);
  CHECK(bus_get_framenum("other 0") == global_state.framenum);
  CHECK(socket_pair().receive(datagram("one too many", 1)) == 0);
  command_server.first = peer.next;
  peer.socket = -1;
}
