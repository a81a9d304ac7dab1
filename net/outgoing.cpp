// Sockets that the program opens to others.
#include <netinet/in.h>
#include <unistd.h>

#include "core/log.h"
#include "net/resolve.h"
#include "net/server.h"

int tcp_make_connection(const char* host, int port) {
  const resolved_addresses addresses(host, port, SOCK_STREAM);
  if (addresses.empty()) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "tcp_make_connection: Cannot resolve host %s:%d.\n", host,
                 port);
    return -1;
  }
  for (const addrinfo& address : addresses) {
    const int socket = ::socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC, address.ai_protocol);
    if (socket < 0) continue;
    if (connect(socket, address.ai_addr, address.ai_addrlen) == 0) return socket;
    close(socket);
  }
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "tcp_make_connection: Cannot connect to %s:%d.\n", host, port);
  return -1;
}

// The command port's own address, as far as datagrams can have it: who keeps that port to this machine means
// the other one, too.
static in_addr datagram_address() {
  const in_addr any = {htonl(INADDR_ANY)}, here = {htonl(INADDR_LOOPBACK)};
  sockaddr_storage bound = {};
  socklen_t length = sizeof bound;
  if (getsockname(command_server.listen_socket, reinterpret_cast<sockaddr*>(&bound), &length) != 0)
    return any;
  if (bound.ss_family == AF_INET) return reinterpret_cast<const sockaddr_in&>(bound).sin_addr;
  const in6_addr& wide = reinterpret_cast<const sockaddr_in6&>(bound).sin6_addr;
  return IN6_IS_ADDR_UNSPECIFIED(&wide) ? any : here;
}

int udp_make_listener(int first_port, int count, int* port) {
  if (port) *port = -1;
  const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  for (int candidate = first_port; socket >= 0 && candidate < first_port + count; ++candidate) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr = datagram_address();
    address.sin_port = htons(static_cast<uint16_t>(candidate));
    if (bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) continue;
    if (port) *port = candidate;
    return socket;
  }
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "UDP Bind failed for 100 adresses !\n");
  if (socket >= 0) close(socket);
  return -1;
}

int udp_make_connection(const char* host, int port) {
  const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (socket < 0) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "tcp_make_connection: Cannot create socket.\n");
    return -1;
  }
  if (udp_make_connection_onsock(host, port, socket) == 0) return socket;
  close(socket);
  return -1;
}

int udp_make_connection_onsock(const char* host, int port, int socket) {
  const resolved_addresses addresses(host, port, SOCK_DGRAM, 0, AF_INET);
  if (addresses.empty()) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "udp_make_connection: Cannot resolve host %s.\n", host);
    return -1;
  }
  if (socket == -1) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "udp_make_connection: socket invalid.\n");
    return -1;
  }
  const addrinfo& address = *addresses.begin();
  if (connect(socket, address.ai_addr, address.ai_addrlen) == 0) return 0;
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "tcp_make_connection: Cannot connect to %s:%d.\n", host, port);
  return -1;
}
