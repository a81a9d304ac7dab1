// Where the replies of commands go: to a client of the command server, into a file, or into memory.
//
// A client's connection has a thread, which hands events to the record's handler; a handler may change type
// and handler at any time. Replies are collected in `out` and sent by that thread outside all locks.
#pragma once

#include <sys/socket.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "language/reply.h"

struct cmd_context;
struct tcp_connection;
struct tcp_server;

enum connection_type : uint32_t {
  CONN_TICKS = 0x1000000,  // bit: the handler gets a tick at least once a second
  CONN_DATA = 0x2000000,   // bit: the handler is called when there is something to read
  CONN_HTTP = 0x2000002,
  CONN_REMOTE_VIEW = 0x2000004,
  CONN_LINE_LOGIN = 0x2000100,
  CONN_LINE = 0x2000000,
  CONN_DATAGRAM = 0x2010000,
  CONN_STREAM = 0x1000002,
  CONN_BUS_PEER = 0x8010001,
  CONN_SINK = 0x200,
  CONN_TASK_OUT = 0x2001001,  // standard output of a background task
  CONN_TASK_ERR = 0x2001002,
};

enum connection_flags : uint32_t {
  CONN_CLOSE = 0x1,         // close requested (a network connection), stop the script (script output)
  CONN_DISCARD = 0x2,       // drop all replies
  CONN_CAPTURE = 0x4,       // append replies to `capture`
  CONN_KEEP = 0x8,          // stays the reply target while a script runs
  CONN_STOP_SCRIPT = 0x10,  // QUIT or RETURN ended the script that runs in a context of this connection
};

// What the holder of a role keeps with its connection: a POST body's length, a stream's quality, a task's
// title.
struct connection_role {
  virtual ~connection_role() = default;
};

// A file in the middle of the output, sent once everything before `at` is out.
struct reply_file {
  size_t at;
  int file;
  int64_t bytes;
};

using connection_handler = int (*)(tcp_connection* connection, uint32_t event);

constexpr size_t tcp_relieve_step = 1 << 18;

struct tcp_connection {
  tcp_connection* next = nullptr;
  tcp_server* server = nullptr;
  char user[32] = "";  // also the title of a background task
  int socket = -1;
  sockaddr_storage peer = {};
  socklen_t peer_length = 0;
  tcp_stringbuffer input = {};
  bool input_for_new_handler = false;  // bytes behind an upgrade, which count as just received
  tcp_stringbuffer capture = {};
  std::string out;  // replies on their way to the client; only the thread that runs its commands appends
  size_t sent = 0;  // of `out`
  size_t relieve_at = tcp_relieve_step;
  std::vector<reply_file> files;
  std::atomic<uint32_t> type{0};
  std::atomic<uint32_t> flags{0};
  connection_handler handler = nullptr;
  cmd_context* context = nullptr;  // owned by line connections
  std::unique_ptr<connection_role> role;
  void (*relieve)(tcp_connection*) = nullptr;  // called when `out` has reached `relieve_at`
  std::chrono::steady_clock::time_point last_request = std::chrono::steady_clock::now();
  bool has_thread = false;  // a thread serves the socket, sends `out` and frees the record
};

// Keeps what is written to it.
struct captured_replies : tcp_connection {
  captured_replies() { flags = CONN_CAPTURE; }
  ~captured_replies() { tcp_stringbuffer_free(&capture); }
  std::string_view text() const { return {capture.data, static_cast<size_t>(capture.length)}; }
};
