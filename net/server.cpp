#include "net/server.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/sendfile.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <system_error>

#include "core/global_state.h"
#include "core/lock.h"
#include "core/log.h"
#include "language/command.h"
#include "net/http.h"
#include "net/resolve.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

tcp_server command_server;

namespace {

constexpr int tick_ms = 1000;
constexpr auto silence_in_a_crowd = 2s;
constexpr int patience_ms = 20000;              // for a client that takes nothing
constexpr size_t most_unsent = 256 << 20;       // that one command may leave behind for a slow client
constexpr size_t most_kept_capacity = 1 << 20;  // of an empty output buffer
constexpr auto linger = 1s;                     // for what a client still sends when its connection is closed
constexpr auto reply_patience = 2s;             // at exit, for the last replies
constexpr auto longest_watch = 50us;
constexpr int spare_descriptors = 64;  // for files, pipes and programs
constexpr int own_threads = 2;         // of the server, which read datagrams
constexpr auto stop_patience = 5s;     // then for connections that are busy

void close_socket(int& socket) {
  if (socket >= 0) close(socket);
  socket = -1;
}

// Ends the output so that the client still gets all of it: closing a socket with unread input would reset the
// connection and may discard what is on its way.
void close_after_last_reply(int& socket) {
  const auto deadline = std::chrono::steady_clock::now() + linger;
  char unread[4096];
  pollfd waiting = {socket, POLLIN, 0};
  if (shutdown(socket, SHUT_WR) == 0) {
    while (std::chrono::steady_clock::now() < deadline && poll(&waiting, 1, 100) > 0 &&
           read(socket, unread, sizeof unread) > 0) {
    }
  }
  close_socket(socket);
}

bool wait_writable(int socket, int milliseconds) {
  pollfd waiting = {socket, POLLOUT, 0};
  return poll(&waiting, 1, milliseconds) > 0 && !(waiting.revents & (POLLERR | POLLHUP));
}

// Sends as much as the client takes of the text up to the next file, or of that file. As send().
ssize_t send_piece(tcp_connection& connection) {
  const std::string& out = connection.out;
  std::vector<reply_file>& files = connection.files;
  const size_t text_end = files.empty() ? out.size() : files.front().at;
  if (connection.sent < text_end) {
    const ssize_t count =
        send(connection.socket, out.data() + connection.sent, text_end - connection.sent, MSG_NOSIGNAL);
    if (count > 0) connection.sent += count;
    return count;
  }
  reply_file& next = files.front();
  const ssize_t count = sendfile(connection.socket, next.file, nullptr, next.bytes);
  if (count > 0) next.bytes -= count;
  if (next.bytes == 0) {
    close(next.file);
    files.erase(files.begin());
  }
  return count;
}

enum class output { sent, waiting, broken };

// Sends everything, unless the client takes nothing for that long.
output send_output(tcp_connection& connection, int patience) {
  while (connection.sent < connection.out.size() || !connection.files.empty()) {
    const ssize_t count = send_piece(connection);
    if (count > 0 || (count < 0 && errno == EINTR)) continue;
    // A file that has become shorter breaks the length that was announced: only closing tells the client.
    const bool full = count < 0 && (errno == EAGAIN || errno == EWOULDBLOCK);
    if (full && patience == 0) return output::waiting;
    if (!full || !wait_writable(connection.socket, patience)) return output::broken;
  }
  connection.out.clear();
  connection.sent = 0;
  return output::sent;
}

void drop_output(tcp_connection& connection) {
  for (const reply_file& file : connection.files) close(file.file);
  connection.files.clear();
  connection.out.clear();
  connection.sent = 0;
}

// The record and all it owns. Its context holds variables, so that goes under the command lock.
void free_connection(tcp_connection* connection) {
  if (connection->context && connection->context->scope) {
    const command_guard guard(command_lock());
    cmdContextExit(connection->context);
  }
  delete connection->context;
  drop_output(*connection);
  close_socket(connection->socket);
  tcp_stringbuffer_free(&connection->input);
  tcp_stringbuffer_free(&connection->capture);
  delete connection;
}

bool unlink_connection(tcp_server& server, const tcp_connection* connection) {
  for (tcp_connection** link = &server.first; *link; link = &(*link)->next) {
    if (*link != connection) continue;
    *link = connection->next;
    return true;
  }
  return false;
}

// Going to sleep and being woken takes longer than a short command. So one connection at a time watches for a
// moment whether its client goes on at once.
class input_watch {
 public:
  // Is there input within a second?
  bool wait(pollfd& waiting) {
    if (sees_input(waiting)) return true;
    const auto start = steady_clock::now();
    const bool found = poll(&waiting, 1, tick_ms) > 0;
    quick_ = found && steady_clock::now() - start < longest_watch;
    return found;
  }

 private:
  bool sees_input(pollfd& waiting) {
    static std::atomic<bool> taken = false;
    if (!quick_ || taken.exchange(true)) return false;
    const auto start = steady_clock::now();
    do {
      std::this_thread::yield();  // the client may need this processor
      quick_ = poll(&waiting, 1, 0) > 0;
    } while (!quick_ && steady_clock::now() - start < longest_watch);
    taken = false;
    return quick_;
  }

  bool quick_ = false;
};

// One round of a connection: a tick, then what has come within a second.
void serve_once(tcp_connection* connection, input_watch& watch) {
  if (connection->type & CONN_TICKS) connection->handler(connection, CONN_TICKS);
  if (!tcp_flush(connection)) return;
  const bool wants_data = connection->type & CONN_DATA;
  pollfd waiting = {connection->socket, static_cast<short>(wants_data ? POLLIN : 0), 0};
  if (!watch.wait(waiting)) return;
  if (wants_data) {
    connection->handler(connection, CONN_DATA);
    tcp_flush(connection);
  } else {
    connection->flags |= CONN_CLOSE;  // without data to wait for, only the peer's end wakes us
  }
}

bool is_silent(const tcp_connection& connection) {
  const uint32_t type = connection.type;
  const tcp_server& server = *connection.server;
  const auto silence = steady_clock::now() - connection.last_request;
  return (type == CONN_HTTP || type == CONN_LINE_LOGIN) &&
         (silence > server.longest_silence || (server.crowded && silence > silence_in_a_crowd));
}

void serve(tcp_connection* connection) {
  input_watch watch;
  while (!(connection->flags & CONN_CLOSE) && !is_silent(*connection)) {
    try {
      serve_once(connection, watch);
    } catch (const std::exception& error) {
      if (connection->type == CONN_DATAGRAM) continue;  // as if it had got lost on its way
      debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "Net: Connection on fd %d ended: %s.\n",
                   connection->socket, error.what());
      connection->flags |= CONN_CLOSE;
    }
  }
  tcp_server& server = *connection->server;
  {
    const std::lock_guard guard(server.mutex);
    unlink_connection(server, connection);
  }
  connection->role.reset();  // others may use the socket as long as it is there
  close_after_last_reply(connection->socket);
  free_connection(connection);
}

// With the server's lock held.
void start_thread(tcp_server* server, std::function<void()> work) {
  std::thread([server, work = std::move(work)] {
    work();
    const std::lock_guard guard(server->mutex);
    --server->threads;
    server->thread_ended.notify_all();  // within the lock: the server may go as soon as it is free
  }).detach();
  ++server->threads;
}

void log_new_connection(const tcp_connection& connection) {
  if (!debug_wanted(LOG_SYS_NETWORK, LOG_SEV_DEBUG)) return;
  char host[256], port[256];
  const bool known = getnameinfo(reinterpret_cast<const sockaddr*>(&connection.peer), connection.peer_length,
                                 host, sizeof host, port, sizeof port, NI_NUMERICHOST | NI_NUMERICSERV) == 0;
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "Net: New connection from %s:%s on fd %d.\n",
               known ? host : "Error", known ? port : "getnameinfo", connection.socket);
}

rlim_t most_descriptors() {
  rlimit descriptors = {};
  getrlimit(RLIMIT_NOFILE, &descriptors);
  return descriptors.rlim_cur;
}

// Whoever connects, commands must still be able to open files.
bool has_room(tcp_server& server) {
  const std::lock_guard guard(server.mutex);
  return static_cast<rlim_t>(server.threads) + spare_descriptors < most_descriptors();
}

// The next client's socket, or -1. Takes nobody while there is no room: they wait in the queue.
int accept_client(tcp_server& server, int listen_socket, sockaddr* peer, socklen_t* length) {
  pollfd waiting = {listen_socket, POLLIN, 0};
  poll(&waiting, 1, -1);
  server.crowded = !(waiting.revents & POLLHUP) && !has_room(server);
  if (server.crowded) {
    errno = EMFILE;
    return -1;
  }
  return accept4(listen_socket, peer, length, SOCK_CLOEXEC | SOCK_NONBLOCK);
}

void accept_connections(tcp_server* server, int listen_socket) {
  auto quiet_until = steady_clock::time_point();
  while (true) {
    sockaddr_storage peer = {};
    socklen_t length = sizeof peer;
    int socket = accept_client(*server, listen_socket, reinterpret_cast<sockaddr*>(&peer), &length);
    if (socket < 0) {
      const int error = errno;
      if (error == EINVAL || error == EBADF) return;  // shut down by tcp_exit
      if (error == EINTR || error == ECONNABORTED) continue;
      if (steady_clock::now() >= quiet_until) {
        debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "Net: Error accepting connection on fd %d - error %d.\n",
                     listen_socket, error);
      }
      quiet_until = steady_clock::now() + 1min;
      std::this_thread::sleep_for(100ms);  // out of descriptors or memory: others have to end first
      continue;
    }
    const int on = 1, idle = 60, interval = 10;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);  // some clients vanish without a word
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &idle, sizeof idle);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &interval, sizeof interval);
    tcp_connection* connection = nullptr;
    try {
      connection = tcp_newconnection(server, socket, CONN_HTTP);
    } catch (const std::bad_alloc&) {  // as without descriptors
    }
    if (!connection) {
      close_socket(socket);
      continue;
    }
    connection->peer = peer;
    connection->peer_length = length;
    connection->handler = http_handle;
    log_new_connection(*connection);
    if (tcp_spawn_handler(connection) != 0) tcp_close(server, connection);
  }
}

// Which one the system chose.
int bound_port(int socket) {
  sockaddr_storage address = {};
  socklen_t length = sizeof address;
  if (getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length) != 0) return 0;
  return ntohs(address.ss_family == AF_INET6 ? reinterpret_cast<sockaddr_in6&>(address).sin6_port
                                             : reinterpret_cast<sockaddr_in&>(address).sin_port);
}

// The first of the ports that can be bound, on the first address that allows it.
int bind_command_port(const char* host, int first_port, int count, int* port) {
  for (int candidate = first_port; candidate < first_port + count; ++candidate) {
    for (const addrinfo& address : resolved_addresses(host, candidate, SOCK_STREAM, AI_PASSIVE)) {
      const int socket = ::socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC, address.ai_protocol);
      if (socket < 0) continue;
      const int on = 1;
      if (setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0) {
        fprintf(stderr, "Failed to set socket REUSEADDR option.\n");
      }
      if (bind(socket, address.ai_addr, address.ai_addrlen) == 0) {
        *port = candidate ? candidate : bound_port(socket);
        return socket;
      }
      close(socket);
    }
  }
  return -1;
}

}  // namespace

int tcp_init(tcp_server* server, const char* bind_host, int first_port, int count) {
  if (most_descriptors() <= spare_descriptors + own_threads) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR,
                 "Net: Nobody can connect: the program may have only %d files open, and keeps %d for its own "
                 "work. \"ulimit -n\" sets the limit.\n",
                 static_cast<int>(most_descriptors()), spare_descriptors + own_threads);
  }
  const std::lock_guard guard(server->mutex);
  server->first = nullptr;
  server->port = server->multicast_send = server->multicast_listen = -1;
  server->listen_socket = bind_command_port(bind_host, first_port, count, &server->port);
  if (server->listen_socket < 0) {
    fprintf(stderr, "Bind failed for %d adresses (start at %d)!\n", count, first_port);
    return 1;
  }
  // A short queue would make a client in a burst of them try again only after a second.
  if (listen(server->listen_socket, SOMAXCONN) != 0) {
    close_socket(server->listen_socket);
    server->port = -1;
    return 1;
  }
  server->acceptor = std::thread(accept_connections, server, server->listen_socket);
  return 0;
}

// Asks the threads of all connections to end and lets them do so. What they would still run is dropped.
static bool stop_connections(tcp_server* server, int direction, std::chrono::seconds patience) {
  {
    const std::lock_guard guard(server->mutex);
    for (tcp_connection* connection = server->first; connection; connection = connection->next) {
      if (!connection->has_thread) continue;
      connection->flags |= CONN_CLOSE;
      shutdown(connection->socket, direction);
    }
  }
  const command_lock_break for_their_contexts;
  std::unique_lock guard(server->mutex);
  return server->thread_ended.wait_for(guard, patience, [&] { return server->threads == 0; });
}

int tcp_exit(tcp_server* server) {
  if (server->acceptor.joinable()) {
    shutdown(server->listen_socket, SHUT_RDWR);
    server->acceptor.join();
  }
  // First only their input, so that the last replies get out.
  if (!stop_connections(server, SHUT_RD, reply_patience) &&
      !stop_connections(server, SHUT_RDWR, stop_patience)) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "Net: Some connections are still busy at exit.\n");
  }
  const std::lock_guard guard(server->mutex);
  close_socket(server->listen_socket);
  close_socket(server->multicast_send);
  server->port = -1;
  for (tcp_connection** link = &server->first; *link;) {
    tcp_connection* connection = *link;
    if (connection->has_thread) {  // a busy one keeps its record
      link = &connection->next;
      continue;
    }
    *link = connection->next;
    free_connection(connection);
  }
  return 0;
}

tcp_connection* tcp_newconnection(tcp_server* server, int socket, uint32_t type) {
  auto connection = std::make_unique<tcp_connection>();
  if (tcp_stringbuffer_alloc(&connection->input) != 0) return nullptr;
  fcntl(socket, F_SETFD, FD_CLOEXEC);
  connection->server = server;
  connection->socket = socket;
  connection->type = type;
  connection->relieve = tcp_relieve;
  const std::lock_guard guard(server->mutex);
  connection->next = server->first;
  return server->first = connection.release();
}

int tcp_close(tcp_server* server, tcp_connection* connection) {
  {
    const std::lock_guard guard(server->mutex);
    tcp_connection* found = server->first;
    while (found && found != connection) found = found->next;
    if (!found) return 1;
    if (connection->has_thread) {  // which alone may free the record
      connection->flags |= CONN_CLOSE;
      shutdown(connection->socket, SHUT_RDWR);
      return 0;
    }
    unlink_connection(*server, connection);
  }
  free_connection(connection);
  return 0;
}

int tcp_spawn_handler(tcp_connection* connection) {
  tcp_server& server = *connection->server;
  const std::lock_guard guard(server.mutex);
  try {
    connection->has_thread = true;
    start_thread(&server, [connection] { serve(connection); });
    return 0;
  } catch (const std::exception& error) {
    connection->has_thread = false;
    static once_a_second due;
    if (due()) {
      debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "Net: No thread for fd %d: %s.\n", connection->socket,
                   error.what());
    }
    return 1;
  }
}

void tcp_spawn(tcp_server* server, std::function<void()> work) {
  const std::lock_guard guard(server->mutex);
  start_thread(server, std::move(work));
}

int tcp_connection_enlarge_if_full(tcp_connection* connection) {
  return tcp_stringbuffer_enlarge_if_full(&connection->input);
}

int tcp_connection_nextdataset(tcp_connection* connection) {
  return tcp_stringbuffer_nextdataset(&connection->input);
}

bool tcp_receive(tcp_connection* connection) {
  tcp_stringbuffer& input = connection->input;
  if (connection->input_for_new_handler) {
    connection->input_for_new_handler = false;
    return true;
  }
  // A full buffer means that there is more to come: doubling keeps the number of reads small. One byte stays
  // free for a terminator.
  if (input.length + 1 >= input.capacity) tcp_stringbuffer_enlarge_to_hold(&input, input.capacity);
  const int room = input.capacity - input.length - 1;
  if (room <= 0) {
    connection->flags |= CONN_CLOSE;
    return false;
  }
  const ssize_t count = read(connection->socket, input.data + input.length, room);
  if (count > 0) {
    input.length += static_cast<int>(count);
    input.data[input.length] = 0;
    return true;
  }
  if (count < 0 && (errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR)) return true;
  tcp_cb_connection_dead(connection);
  connection->flags |= CONN_CLOSE;
  return false;
}

bool tcp_flush(tcp_connection* connection) {
  if (connection->out.empty() && connection->files.empty()) return true;
  const bool sent = send_output(*connection, patience_ms) == output::sent;
  connection->relieve_at = tcp_relieve_step;
  if (connection->out.capacity() > most_kept_capacity) std::string().swap(connection->out);
  if (sent) return true;
  drop_output(*connection);
  connection->flags |= CONN_CLOSE;
  return false;
}

void tcp_relieve(tcp_connection* connection) {
  const output result = send_output(*connection, 0);
  std::string& out = connection->out;
  size_t& sent = connection->sent;
  if (sent > out.size() / 2) {  // so that no byte is moved more than once
    out.erase(0, sent);
    for (reply_file& file : connection->files) file.at -= sent;
    sent = 0;
  }
  connection->relieve_at = out.size() + tcp_relieve_step;
  if (result != output::broken && out.size() - sent < most_unsent) return;
  drop_output(*connection);
  connection->flags |= CONN_CLOSE | CONN_DISCARD;
}

void tcp_cb_connection_dead(tcp_connection* connection) {
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "Killing socket %d.\n", connection->socket);
}

static tcp_connection* first_of_type(tcp_connection* from, uint32_t type) {
  while (from && from->type != type) from = from->next;
  return from;
}

tcp_connection* tcp_findfirstIBC(tcp_server* server, uint32_t type) {
  const std::lock_guard guard(server->mutex);
  return first_of_type(server->first, type);
}

tcp_connection* tcp_findnextIBC(tcp_connection* connection) {
  if (!connection) return nullptr;
  const std::lock_guard guard(connection->server->mutex);
  return first_of_type(connection->next, connection->type);
}

int tcp_getpeer(tcp_connection* connection, sockaddr* address, socklen_t* length) {
  return getpeername(connection->socket, address, length);
}
