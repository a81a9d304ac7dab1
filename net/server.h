// The command server: every socket that the program serves has a connection record and a thread of its own.
//
// A connection's thread waits on the socket and hands events to the record's handler; a handler may change
// type and handler at any time, which is how an HTTP connection turns into a line connection or a stream.
// Replies are collected in `out` and sent by the connection's thread outside all locks; a client that stays
// stuck is dropped.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "core/export.h"
#include "language/connection.h"

struct tcp_server {
  std::mutex mutex;  // guards the list and the ports
  tcp_connection* first = nullptr;
  int listen_socket = -1;
  int port = -1;
  int multicast_send = -1;
  int multicast_listen = -1;  // its connection closes it
  int multicast_port = 1104;
  std::thread acceptor;
  int threads = 0;  // that serve somebody
  // Who asks for nothing goes: descriptors are few. Those that have logged in to a line may be silent.
  std::chrono::milliseconds longest_silence{60000};
  std::atomic<bool> crowded = false;  // clients wait for the descriptors of others
  std::condition_variable thread_ended;

  ~tcp_server() {
    if (acceptor.joinable()) acceptor.detach();  // the program ends without tcp_exit
  }
};

ZT_API tcp_server command_server;  // the program's own

ZT_API int tcp_init(tcp_server* server, const char* bind_host, int first_port, int count);
ZT_API int tcp_exit(tcp_server* server);
ZT_API tcp_connection* tcp_newconnection(tcp_server* server, int socket, uint32_t type);
ZT_API int tcp_close(tcp_server* server, tcp_connection* connection);
ZT_API int tcp_spawn_handler(tcp_connection* connection);
// Serves somebody without a connection on a thread, for which tcp_exit waits, too. Throws when there is none.
void tcp_spawn(tcp_server* server, std::function<void()> work);
ZT_API int tcp_connection_enlarge_if_full(tcp_connection* connection);
ZT_API int tcp_connection_nextdataset(tcp_connection* connection);
ZT_API void tcp_cb_connection_dead(tcp_connection* connection);

// Reads what has come into the input buffer, without waiting. False when the peer has gone; the connection is
// then marked for closing.
bool tcp_receive(tcp_connection* connection);
// Sends `out`, waiting for a slow client; not to be called with the command lock held. False when the client
// is gone or has been stuck too long; the connection is then marked for closing.
bool tcp_flush(tcp_connection* connection);
// Sends what the client takes at once, so that a command may write a lot. A client that lets too much pile up
// is dropped.
void tcp_relieve(tcp_connection* connection);

// The connections of one type, for types that only commands close, such as the peers of the position bus:
// their records stay while the caller holds the command lock.
ZT_API tcp_connection* tcp_findfirstIBC(tcp_server* server, uint32_t type);
ZT_API tcp_connection* tcp_findnextIBC(tcp_connection* connection);
ZT_API int tcp_getpeer(tcp_connection* connection, sockaddr* address, socklen_t* length);

ZT_API int tcp_make_connection(const char* host, int port);
ZT_API int udp_make_listener(int first_port, int count, int* port);
ZT_API int udp_make_connection(const char* host, int port);
ZT_API int udp_make_connection_onsock(const char* host, int port, int socket);

ZT_API int extapp_handle_out(tcp_connection* connection, uint32_t event);
ZT_API int extapp_handle_err(tcp_connection* connection, uint32_t event);
