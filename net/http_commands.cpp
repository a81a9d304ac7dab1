// Commands that come as HTTP requests: one in a path, or the lines of a POST body.
#include <strings.h>

#include <string>

#include "core/character_sets.h"
#include "core/log.h"
#include "language/command.h"
#include "language/connection.h"
#include "language/reply.h"
#include "language/session.h"
#include "net/http.h"
#include "net/run_line.h"

namespace {

// An answer in XML. Browsers, which ask to keep their connection, get it as a whole; to all others it goes
// bit by bit, and the end of the connection ends it.
class xml_reply {
 public:
  xml_reply(tcp_connection* connection, const http_request& request) : connection_(connection) {
    keeps_ =
        strcasecmp(std::string(http_header_value(request.header, "Connection")).c_str(), "keep-alive") == 0;
    if (!keeps_) start("Connection: Close\r\n");
    tcp_write(target(), http_xml_declaration);
    tcp_write(target(), "<response>\n");
  }
  xml_reply(const xml_reply&) = delete;
  xml_reply& operator=(const xml_reply&) = delete;

  tcp_connection* target() { return keeps_ ? &collected_ : connection_; }

  void end(int success) {
    tcp_printf(target(), "<success>%d</success>\n</response>\n", success);
    if (!keeps_) {
      connection_->flags |= CONN_CLOSE;
      return;
    }
    start("Content-Length: " + std::to_string(collected_.text().size()) + "\r\n");
    tcp_write(connection_, collected_.text());
  }

 private:
  void start(std::string_view last_line) {
    http_start_reply(connection_, "200 OK");
    tcp_write(connection_, "Content-Type: text/xml\r\n");
    tcp_write(connection_, http_no_cache);
    tcp_write(connection_, last_line);
    tcp_write(connection_, "\r\n");
  }

  tcp_connection* connection_;
  captured_replies collected_;
  bool keeps_;
};

}  // namespace

int http_handle_CMD_list(tcp_connection* connection, http_request& request) {
  xml_reply reply(connection, request);
  int success = 0;
  {
    command_batch batch(connection, reply.target(), command_batch::TOGETHER);
    scoped_context context;
    context.reply = reply.target();
    context.session = request.session;
    std::string_view rest = request.body;
    for (size_t end; (end = rest.find_first_of("\r\n")) != std::string_view::npos;
         rest.remove_prefix(end + 1)) {
      tcp_write(reply.target(), "<result>");
      success = batch.run(&context, rest.substr(0, end));
      tcp_write(reply.target(), "</result>\n");
    }
  }
  reply.end(success);
  return 0;
}

static int run_command(tcp_connection* connection, const session_ptr& session, tcp_connection* replies,
                       std::string_view command) {
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Executing %.*s\n", static_cast<int>(command.size()),
               command.data());
  command_batch batch(connection, replies);
  scoped_context context;
  context.reply = replies;
  context.session = session;
  return batch.run(&context, command);
}

// A transparent pixel: 1 x 1, one bit, a palette of one colour.
constexpr std::string_view pixel_png(
    "\211PNG\r\n\032\n"
    "\0\0\0\015IHDR\0\0\0\001\0\0\0\001\001\003\0\0\0\045\333V\312"
    "\0\0\0\003PLTE\0\0\0\247\172\075\332"
    "\0\0\0\001tRNS\0\100\346\330\146"
    "\0\0\0\012IDAT\170\332\143\140\0\0\0\002\0\001\345\047\336\374"
    "\0\0\0\0IEND\256B\140\202",
    95);

static int answer_with_pixel(tcp_connection* connection, http_request& request, std::string_view command) {
  tcp_connection sink;
  sink.type = CONN_SINK;
  sink.flags = CONN_DISCARD;
  const int ran = run_command(connection, request.session, &sink, command);
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Result %d\n", ran);
  if (!ran) return 404;
  http_start_reply(connection, "200 OK");
  tcp_printf(connection, "Content-Length: %zu\r\nContent-Type: image/png\r\n", pixel_png.size());
  tcp_write(connection, http_no_cache);
  tcp_write(connection, "\r\n");
  if (request.method != HTTP_HEAD) tcp_write(connection, pixel_png);
  connection->flags |= CONN_CLOSE;
  return 0;
}

int http_handle_CMD(tcp_connection* connection, http_request& request) {
  std::string command(request.rest);
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Have CMD %s\n", command.c_str());
  const bool as_pixel = command.starts_with("PNG/");
  if (!as_pixel && !command.starts_with("XML/")) return 404;
  command.erase(0, 4);
  command.resize(std::min(command.find("?" + http_cookie_name()), command.size()));  // that was for us
  command.erase(0, command.find('/') + 1);  // a word that only keeps caches from answering
  if (!http_unescape(command, true)) return 400;
  command = utf8_as_text(command);  // as browsers write all addresses
  if (as_pixel) return answer_with_pixel(connection, request, command);
  xml_reply reply(connection, request);
  tcp_write(reply.target(), "  <result>");
  const int ran = run_command(connection, request.session, reply.target(), command);
  tcp_write(reply.target(), "</result>\n");
  reply.end(ran);
  return 0;
}
