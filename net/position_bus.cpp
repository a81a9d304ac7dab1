#include "net/position_bus.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <mutex>
#include <utility>

#include "core/global_state.h"
#include "core/lock.h"
#include "core/log.h"
#include "core/main_thread.h"
#include "core/paths.h"
#include "core/timer.h"
#include "net/remote_transports.h"
#include "net/server.h"
#include "view/turns.h"
#include "view/view.h"

namespace {

// As it travels.
struct bus_record {
  char magic[4] = {'B', 'V', 'B', 'A'};
  char name[32] = "";
  int32_t frame = 0;
  view_camera camera = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};
static_assert(sizeof(bus_record) == 136 && std::endian::native == std::endian::little);

struct slot {
  bus_record record;
  double used = timerSecsSinceStart();
};

std::mutex slots_mutex;
std::array<slot, 32> slots;
tcp_connection* listener = nullptr;

// The slot of that name; null when there is none. An empty name finds an unused slot.
slot* find_slot(const char* name) {
  const auto found =
      std::ranges::find_if(slots, [name](const slot& each) { return strcmp(each.record.name, name) == 0; });
  return found == slots.end() ? nullptr : &*found;
}

constexpr struct {
  uint32_t bit;
  vector3 view_camera::*vector;
} parts[] = {{BUS_POSITION, &view_camera::pos},
             {BUS_DIRECTION, &view_camera::dir},
             {BUS_RIGHT, &view_camera::right},
             {BUS_DOWN, &view_camera::down}};

// Anybody may send datagrams.
bool is_valid(const bus_record& record) {
  const auto finite = [&](const auto& part) {
    const vector3& vector = record.camera.*part.vector;
    return std::isfinite(vector.x) && std::isfinite(vector.y) && std::isfinite(vector.z);
  };
  return memcmp(record.magic, bus_record().magic, sizeof record.magic) == 0 && *record.name &&
         memchr(record.name, 0, sizeof record.name) && std::ranges::all_of(parts, finite);
}

void send_to_peers(const bus_record& record) {
  const std::lock_guard guard(command_server.mutex);
  for (const tcp_connection* peer = command_server.first; peer; peer = peer->next) {
    if (peer->type != CONN_BUS_PEER) continue;
    const ssize_t sent = send(peer->socket, &record, sizeof record, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent == sizeof record) continue;
    debug_printf(LOG_SYS_BUS, LOG_SEV_ERROR,
                 sent < 0 ? "sendbus_udp: Error writing bus.\n" : "sendbus_udp: Short write on bus.\n");
  }
}

void report_read_error(tcp_connection* connection, int error) {
  if (error == EINTR || error == EAGAIN || error == ENOMEM) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_DEBUG, "bus_haveudp: Expected error reading bus listener %d.\n", error);
  } else if (error == EBADF || error == EFAULT || error == EINVAL || error == ENOTSOCK) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_ERROR, "bus_haveudp: Shutting down bus listener due to error %d.\n",
                 error);
    connection->flags |= CONN_CLOSE;
  } else {
    debug_printf(LOG_SYS_BUS, LOG_SEV_ERROR, "bus_haveudp: Unexpected error reading bus listener %d.\n",
                 error);
  }
}

}  // namespace

void bus_init() {
  slots.fill({});
  int port;
  int socket = udp_make_listener(command_server.port, 1, &port);
  if (socket < 0) socket = udp_make_listener(8034, 100, &port);
  if (socket < 0) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_WARNING,
                 "bus_init: Cannot bind to UDP listener, no position bus will be available.\n");
    return;
  }
  debug_printf(LOG_SYS_BUS, LOG_SEV_INFO, "bus_init: UDP listener for position bus bound to port %d.\n",
               port);
  listener = tcp_newconnection(&command_server, socket, CONN_DATAGRAM);
  if (!listener) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_ERROR, "bus_init: Couldn't register UDP listner.\n");
    close(socket);
    return;
  }
  listener->handler = bus_haveudp;
  global_state.bus_port = port;
  tcp_spawn_handler(listener);
}

// Does nothing when an error has closed the listener before.
void bus_exit() {
  if (listener) tcp_close(&command_server, std::exchange(listener, nullptr));
}

// The peer that has the address of a connected socket, or null.
static tcp_connection* find_peer(int socket) {
  sockaddr_in wanted = {}, address = {};
  socklen_t length = sizeof wanted;
  getpeername(socket, reinterpret_cast<sockaddr*>(&wanted), &length);
  tcp_connection* peer = tcp_findfirstIBC(&command_server, CONN_BUS_PEER);
  for (; peer; peer = tcp_findnextIBC(peer)) {
    length = sizeof address;
    if (tcp_getpeer(peer, reinterpret_cast<sockaddr*>(&address), &length) == 0 &&
        address.sin_addr.s_addr == wanted.sin_addr.s_addr && address.sin_port == wanted.sin_port) {
      break;
    }
  }
  return peer;
}

static int connect_to(const char* host, int port) {
  const kept_choice ours;
  const command_lock_break others_run;
  return udp_make_connection(host, port);
}

int bus_add_peer(const char* host, int port) {
  const int socket = connect_to(host, port);
  if (socket < 0) return 1;
  if (!find_peer(socket) && tcp_newconnection(&command_server, socket, CONN_BUS_PEER)) return 0;
  close(socket);  // it is known already
  return 0;
}

int bus_remove_peer(const char* host, int port) {
  const int socket = connect_to(host, port);
  if (socket < 0) return 1;
  tcp_connection* const peer = find_peer(socket);
  close(socket);
  return peer ? tcp_close(&command_server, peer) : 1;
}

int bus_haveudp(tcp_connection* connection, uint32_t event) {
  if (event != CONN_DATA) return 0;
  alignas(bus_record) char datagram[16384];
  sockaddr_storage peer = {};
  socklen_t peer_length = sizeof peer;
  const ssize_t length = recvfrom(connection->socket, datagram, sizeof datagram, MSG_DONTWAIT,
                                  reinterpret_cast<sockaddr*>(&peer), &peer_length);
  if (length < 0) {
    report_read_error(connection, errno);
    return 0;
  }
  if (remote_view_datagram(connection, {datagram, static_cast<size_t>(length)}, peer, peer_length)) {
    return 0;
  }
  if (length != sizeof(bus_record)) {
    static once_a_second due;
    if (due()) {
      debug_printf(LOG_SYS_BUS, LOG_SEV_WARNING, "bus_haveudp: Strange packet len = %d %d.\n",
                   static_cast<int>(length), 4);
    }
    return 0;
  }
  bus_record record;
  memcpy(&record, datagram, sizeof record);
  if (!is_valid(record)) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_INFO, "bus_haveudp: Invalid packet ignored.\n");
    return 0;
  }
  const std::lock_guard guard(slots_mutex);
  slot* target = find_slot(record.name);
  if (!target) target = find_slot("");
  if (!target) return 0;
  *target = {record};
  wake_event_loop();
  return 1;
}

void bus_send_default(view* where) {
  bus_record record;
  {
    const std::lock_guard guard(slots_mutex);
    slot* target = find_slot(where->name);
    if (!target) target = find_slot("");
    if (!target) {
      target = &*std::ranges::min_element(slots, {}, &slot::used);
      *target = {};  // or its old camera would go out under the new name
    }
    zt_strncpy(target->record.name, where->name, sizeof target->record.name);
    for (const auto& part : parts) {
      if (where->bus_send & part.bit) target->record.camera.*part.vector = where->camera.*part.vector;
    }
    target->record.frame = global_state.framenum;
    target->used = timerSecsSinceStart();
    record = target->record;
  }
  send_to_peers(record);
}

int bus_receive_default(view* where) {
  const std::lock_guard guard(slots_mutex);
  slot* const source = find_slot(where->name);
  if (!source || !*where->name) return 0;
  bool changed = false;
  for (const auto& part : parts) {
    const vector3& sent = source->record.camera.*part.vector;
    vector3& own = where->camera.*part.vector;
    if (!(where->bus_receive & part.bit) || sent == own) continue;
    own = sent;
    changed = true;
  }
  source->used = timerSecsSinceStart();
  if (changed) global_state.framenum = source->record.frame;
  return changed ? 1 : 0;
}

// A slice has no more to say than a camera.
static bool is_strange(uint32_t mask) { return mask > (BUS_POSITION | BUS_DIRECTION | BUS_RIGHT | BUS_DOWN); }

void bus_send_2d(view* where) {
  if (is_strange(where->bus_send)) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_WARNING, "bus_send_2d: 2d view sends strange bus data ...\n");
  }
  bus_send_default(where);
}

int bus_receive_2d(view* where) {
  if (is_strange(where->bus_receive)) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_WARNING, "bus_receive_2d: 2d view receives strange bus data ...\n");
  }
  return bus_receive_default(where);
}

int bus_get_framenum(const char* name) {
  const std::lock_guard guard(slots_mutex);
  const slot* const found = find_slot(name);
  return found && *name ? found->record.frame : -1;
}
