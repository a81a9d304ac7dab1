#include "net/status_channel.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>

#include "core/global_state.h"
#include "core/log.h"
#include "gui/event_loop.h"
#include "net/server.h"

namespace {

constexpr size_t longest_line = 1023, longest_datagram = 4095, longest_command = 10239;
constexpr size_t most_waiting = 100;  // commands

std::mutex mutex;  // guards both below
std::string handler;
int dropped = 0;  // lines since the last one that was handled

// Where datagrams leave and come in: this machine alone, if the command port is only for it.
in_addr own_interface() {
  sockaddr_in bound = {};
  socklen_t length = sizeof bound;
  getsockname(command_server.listen_socket, reinterpret_cast<sockaddr*>(&bound), &length);
  const bool local = bound.sin_family == AF_INET && ntohl(bound.sin_addr.s_addr) >> 24 == IN_LOOPBACKNET;
  return {htonl(local ? INADDR_LOOPBACK : INADDR_ANY)};
}

// A socket that `prepare` made ready for the group's address, or -1.
template <class Prepare>
int open_socket(int port, const char* group, Prepare&& prepare) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<uint16_t>(port));
  if (inet_pton(AF_INET, group, &address.sin_addr) != 1) return -1;
  const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (socket < 0 || prepare(socket, address)) return socket;
  close(socket);
  return -1;
}

template <class Value>
bool set_option(int socket, int level, int option, const Value& value) {
  return setsockopt(socket, level, option, &value, sizeof value) == 0;
}

}  // namespace

int multicast_sendsocket(int port, const char* group) {
  return open_socket(port, group, [](int socket, const sockaddr_in& address) {
    return set_option(socket, IPPROTO_IP, IP_MULTICAST_IF, own_interface()) &&
           connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  });
}

// Bound to the group, or everybody could send lines straight to this machine.
int multicast_listen_udp(int port, const char* group) {
  return open_socket(port, group, [](int socket, const sockaddr_in& address) {
    const ip_mreq membership = {address.sin_addr, own_interface()};
    return set_option(socket, SOL_SOCKET, SO_REUSEADDR, 1) &&
           bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
           set_option(socket, IPPROTO_IP, IP_MULTICAST_LOOP, 1) &&
           set_option(socket, IPPROTO_IP, IP_ADD_MEMBERSHIP, membership);
  });
}

void status_channel_init() {
  tcp_server& server = command_server;
  server.multicast_send = multicast_sendsocket(server.multicast_port, status_group);
  server.multicast_listen = multicast_listen_udp(server.multicast_port, status_group);
  if (server.multicast_listen < 0) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_INFO, "The status channel cannot be heard here.\n");
    return;
  }
  tcp_connection* const listener = tcp_newconnection(&server, server.multicast_listen, CONN_DATAGRAM);
  if (!listener) {
    close(std::exchange(server.multicast_listen, -1));
    return;
  }
  listener->handler = bus_havemcast;
  tcp_spawn_handler(listener);
}

int multicast_send(int socket, const char* message) {
  if (socket < 0) return -1;
  std::string line = std::string(global_state.hostname) + " " + std::to_string(getpid()) + " " + message;
  line.resize(std::min(line.size(), longest_line - 1));
  line += '\n';
  return static_cast<int>(send(socket, line.data(), line.size(), MSG_DONTWAIT | MSG_NOSIGNAL));
}

int multicastSetHandler(const char* prefix) {
  const std::lock_guard guard(mutex);
  handler = prefix;
  return 0;
}

int multicastHandleData(const char* text) {
  std::string command;
  int missed = 0;
  {
    const std::lock_guard guard(mutex);
    if (handler.empty()) return 0;
    if (accept_input_scheduled() >= most_waiting) {
      ++dropped;
      return 0;
    }
    command = handler + " " + text;
    missed = std::exchange(dropped, 0);
  }
  if (missed) debug_printf(LOG_SYS_BUS, LOG_SEV_WARNING, "%d status lines came too fast.\n", missed);
  command.resize(std::min(command.size(), longest_command));
  const size_t end = std::min(command.find(' '), command.size());
  const size_t rest = std::min(command.find_first_not_of(' ', end), command.size());
  accept_input_schedule_command(command.substr(0, end).c_str(), command.c_str() + rest, 0, 0, nullptr,
                                nullptr, nullptr, nullptr);
  return 0;
}

int bus_havemcast(tcp_connection* listener, uint32_t event) {
  if (event != CONN_DATA) return 0;
  char text[longest_datagram + 1];
  const ssize_t length = recv(listener->socket, text, sizeof text, MSG_DONTWAIT);
  if (length < 0) return 0;
  if (static_cast<size_t>(length) > longest_datagram) {
    debug_printf(LOG_SYS_BUS, LOG_SEV_INFO, "bus_havemcast: Invalid packet ignored.\n");
    return 0;
  }
  text[length] = 0;
  return multicastHandleData(text);
}
