// The line protocol: an HTTP connection that was upgraded by a request for "/Telnet". One command per line
// in, its coded reply lines out; before that, a login line unless the request came with a session.
#include <strings.h>

#include <cstdio>
#include <cstring>

#include "core/asker.h"
#include "core/log.h"
#include "core/tokenise.h"
#include "language/command.h"
#include "language/command_line.h"
#include "language/reply.h"
#include "language/session.h"
#include "net/http.h"
#include "net/login_pace.h"
#include "net/run_line.h"
#include "net/server.h"

static const char welcome[] = "200 Welcome to Mirel. Authentication ok.\n";

namespace {

// How far the input has been read.
struct line_position : connection_role {
  size_t examined = 0;    // bytes of the input buffer without a line end
  bool too_long = false;  // the line's start was dropped already
};

bool is_line_end(char c) { return c == '\n' || c == '\r'; }

size_t find_line_end(std::string_view text, size_t from) {
  while (from < text.size() && !is_line_end(text[from])) ++from;
  return from;
}

void run_line(command_batch& batch, cmd_context* context, std::string_view line) {
  if (batch.run(context, line)) return;
  tcp_sayerror(context, REPLY_UNKNOWN, std::string(line).c_str());
}

// QUIT or RETURN outside of any script is meant for the connection.
bool ended_by_command(tcp_connection* connection) {
  if (!(connection->flags & (CONN_STOP_SCRIPT | CONN_CLOSE))) return false;
  connection->flags |= CONN_CLOSE;
  return true;
}

// The variables of a line come with its first command, since they need the lock: a new line does not wait for
// somebody's long command.
void prepare_context(cmd_context& context) {
  if (context.scope) return;
  tcp_connection* const reply = context.reply;
  const session_ptr session = context.session;
  cmdContextInit(&context, nullptr);
  context.reply = reply;
  context.session = session;
}

// Runs all complete lines of the input and keeps the rest.
void run_lines(tcp_connection* connection) {
  auto& position = static_cast<line_position&>(*connection->role);
  tcp_stringbuffer& input = connection->input;
  const std::string_view text(input.data, input.length);
  size_t end = find_line_end(text, position.examined);
  size_t start = 0;
  if (end < text.size()) {
    command_batch batch(connection, connection);
    prepare_context(*connection->context);
    for (; end < text.size() && !ended_by_command(connection); end = find_line_end(text, start)) {
      if (position.too_long) {
        tcp_sayerror(connection->context, REPLY_ERROR, "Oversized command. Ignoring.");
        position.too_long = false;
      } else if (end > start) {
        run_line(batch, connection->context, text.substr(start, end - start));
      }
      start = end + 1;
    }
    ended_by_command(connection);
  }
  if (text.size() - start >= longest_command_line) {  // it is refused anyway: no need to keep it
    position.too_long = true;
    start = text.size();
  }
  input.consumed = static_cast<int>(start);
  tcp_connection_nextdataset(connection);
  position.examined = input.length;
}

int http_telnet_command_reader(tcp_connection* connection, uint32_t event) {
  if (event != CONN_DATA) return 0;
  if (tcp_receive(connection)) {
    run_lines(connection);
  } else {
    fputs("Telnet Conn close.\n", stderr);
  }
  return 0;
}

void accept_commands(tcp_connection* connection) {
  connection->role = std::make_unique<line_position>();
  connection->type = CONN_LINE;
  connection->handler = http_telnet_command_reader;
  tcp_write(connection, welcome);
}

// 0, or the code of the reply that refuses the client.
int check_login(const tcp_connection& connection, std::string line) {
  const asker client(connection.socket);  // a macro of the site's may wait for other programs
  char* cursor = line.data();
  char words[3][100] = {};
  int count = 0;
  while (count < 3 && parse_getstring(&cursor, words[count], sizeof words[count], nullptr) == 0) ++count;
  if (strcasecmp(words[0], "COOKIE") == 0) {
    char secret[100];
    return count >= 2 && getcookie(secret, sizeof secret) == 0 && strcmp(words[1], secret) == 0
               ? 0
               : REPLY_AUTH_FAILED;
  }
  if (strcasecmp(words[0], "USER") == 0) {
    const bool right =
        count == 3 && try_login(connection.peer, [&] { return authUserPass(words[1], words[2]) != 0; });
    return right ? 0 : REPLY_AUTH_FAILED;
  }
  return REPLY_AUTH_UNKNOWN;
}

void refuse(tcp_connection* connection, int code) {
  static once_a_second due;
  if (code == REPLY_AUTH_FAILED && due())
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_ERROR, "Authentication failed.\n");
  tcp_sayerror(connection->context, code);
  tcp_cb_connection_dead(connection);
  connection->flags |= CONN_CLOSE;
}

int http_telnet_login_reader(tcp_connection* connection, uint32_t event) {
  if (event != CONN_DATA || !tcp_receive(connection)) return 0;
  tcp_stringbuffer& input = connection->input;
  const std::string_view text(input.data, input.length);
  size_t start = 0;
  while (start < text.size() && is_line_end(text[start])) ++start;
  const size_t end = find_line_end(text, start);
  if (end == text.size()) {
    if (text.size() >= longest_command_line) refuse(connection, REPLY_AUTH_UNKNOWN);
    return 0;
  }
  const int refusal = check_login(*connection, std::string(text.substr(start, end - start)));
  if (refusal) {
    refuse(connection, refusal);
    return 0;
  }
  input.consumed = static_cast<int>(end + 1);
  tcp_connection_nextdataset(connection);
  accept_commands(connection);
  run_lines(connection);
  return 0;
}

}  // namespace

int httpHandleTelnet(tcp_connection* connection, http_request& request) {
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: httpHandleTelnet: %.*s\n",
               static_cast<int>(request.rest.size()), request.rest.data());
  tcp_write(connection, "HTTP/1.1 101 Switching Protocols\r\nUpgrade: telnet\r\nConnection: Upgrade\r\n\r\n");
  if (request.method == HTTP_HEAD) return 0;
  // Who may only watch has to log in as somebody who may do more.
  const bool admitted = request.session && (request.session->flags & SESSION_INPUT);
  connection->context = new cmd_context;
  connection->context->reply = connection;
  if (admitted) {
    connection->context->session = request.session;
    accept_commands(connection);
    return 0;
  }
  connection->type = CONN_LINE_LOGIN;
  connection->handler = http_telnet_login_reader;
  tcp_write(connection, "200 Welcome to Mirel. Please authenticate.\n");
  return 0;
}
