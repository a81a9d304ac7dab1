// Reads requests and finds the handler of their path.
#include "net/http.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cstring>

#include "core/global_state.h"
#include "core/log.h"
#include "language/reply.h"
#include "language/session.h"
#include "net/notify.h"
#include "net/pictures.h"
#include "net/remote_transports.h"
#include "net/server.h"

constexpr size_t longest_header = 1 << 16;
constexpr int64_t longest_body = 64 << 20;
constexpr int64_t longest_body_of_strangers = longest_header;  // many may send one at once, and never its end

namespace {

// The text between two line ends, without them.
std::string_view next_line(std::string_view& rest) {
  const size_t end = std::min(rest.find("\r\n"), rest.size());
  const std::string_view line = rest.substr(0, end);
  rest.remove_prefix(std::min(end + 2, rest.size()));
  return line;
}

bool starts_with_nocase(std::string_view text, std::string_view start) {
  return text.size() >= start.size() && strncasecmp(text.data(), start.data(), start.size()) == 0;
}

// The value, if the line is a header of that name.
bool is_header(std::string_view line, std::string_view name, std::string_view* value) {
  if (!starts_with_nocase(line, name) || line.size() == name.size() || line[name.size()] != ':') return false;
  line.remove_prefix(name.size() + 1);
  *value = line.substr(std::min(line.find_first_not_of(" \t"), line.size()));
  return true;
}

}  // namespace

std::string_view http_header_value(std::string_view header, std::string_view name) {
  next_line(header);  // the request line
  std::string_view value;
  while (!header.empty()) {
    if (is_header(next_line(header), name, &value)) return value;
  }
  return {};
}

namespace {

// Did one of our own pages ask, or no page at all? Any page may make a browser send something here, and the
// browser adds its cookies.
bool comes_from_here(std::string_view header) {
  const std::string_view site = http_header_value(header, "Sec-Fetch-Site");  // holds behind any proxy
  if (!site.empty()) return site == "same-origin" || site == "none";
  const std::string_view origin = http_header_value(header, "Origin");
  if (origin.empty()) return true;
  const size_t host = origin.find("://");
  return host != std::string_view::npos && origin.substr(host + 3) == http_header_value(header, "Host");
}

constexpr size_t id_length = 32;

// The session whose identifier stands at the start of the text.
session_ptr session_at(std::string_view text) {
  if (text.size() < id_length) return nullptr;
  return authSessionFind(std::string(text.substr(0, id_length)).c_str());
}

// From the first session cookie of our port.
session_ptr session_by_cookie(const http_request& request) {
  const std::string name = http_cookie_name();
  std::string_view lines = request.header;
  next_line(lines);
  while (!lines.empty()) {
    std::string_view cookies;
    if (!is_header(next_line(lines), "cookie", &cookies)) continue;
    while (!cookies.empty()) {
      if (cookies.starts_with(name)) return session_at(cookies.substr(name.size()));
      cookies.remove_prefix(std::min(cookies.find(';'), cookies.size()));
      cookies.remove_prefix(std::min(cookies.find_first_not_of("; \t"), cookies.size()));
    }
  }
  return nullptr;
}

// Only who knows the session can write its address.
session_ptr session_by_query(const http_request& request) {
  const std::string name = http_cookie_name();
  const size_t at = request.path.find(name, std::min(request.path.find('?'), request.path.size()));
  return at == std::string_view::npos ? nullptr : session_at(request.path.substr(at + name.size()));
}

session_ptr request_session(const http_request& request) {
  session_ptr session = session_by_cookie(request);
  return session ? session : session_by_query(request);
}

// A text for the log, without what would admit a reader of the log.
std::string without_secrets(std::string_view text) {
  std::string result(text);
  const auto hide = [&](std::string_view start, std::string_view until) {
    for (size_t at = 0; (at = result.find(start, at)) != std::string::npos;) {
      at += start.size();
      const size_t end = std::min(result.find_first_of(until, at), result.size());
      result.replace(at, end - at, "...");
    }
  };
  hide("/Login/", " \r\n");
  hide(http_cookie_name(), "; &\r\n");
  return result;
}

int serve_start_page(tcp_connection* connection, http_request& request) {
  const std::string name = std::string(global_state.personality) + ".html";
  request.rest = name;
  return http_serve_file(connection, request);
}

int serve_empty_page(tcp_connection* connection, http_request&) {
  http_start_reply(connection, "200 OK");
  tcp_write(connection, "Content-Type: text/html\r\n");
  tcp_write(connection, http_no_cache);
  tcp_write(connection, "Content-Length: 43\r\n\r\n<html><head><title/></head><body/></html>\r\n");
  return 0;
}

enum class match { exact, start };
enum class visitor { anybody, known_or_not, session };

// Later rows are for what earlier ones leave over.
const struct path_row {
  const char* path;
  match how;
  visitor who;
  uint32_t right;  // that the session needs
  http_handler handler;
  const char* error = nullptr;   // text for a status code to which the handler gives none
  const char* folder = nullptr;  // of the shared data tree
  bool post_only = false;
} paths[] = {
    {"/", match::exact, visitor::anybody, 0, serve_start_page, nullptr, "wizards/public/main"},
    {"/help/", match::start, visitor::anybody, 0, http_serve_file, "Public help subdir failure.\r\n", "help"},
    {"/wizards/public/", match::start, visitor::anybody, 0, http_serve_file, "Public subdir failure.\r\n",
     "wizards/public"},
    {"/Login/", match::start, visitor::anybody, 0, httpHandleLogin, "Unspecified Login failure.\r\n"},
    {"/Telnet", match::exact, visitor::known_or_not, 0, httpHandleTelnet, "Telnet setup error.\r\n"},
    {"/NULL", match::exact, visitor::anybody, 0, serve_empty_page},
    {"/CMD/XML", match::exact, visitor::session, SESSION_INPUT, http_handle_CMD_list, nullptr, nullptr, true},
    {"/CMD/XML/", match::exact, visitor::session, SESSION_INPUT, http_handle_CMD_list, nullptr, nullptr,
     true},
    {"/CMD/", match::start, visitor::session, SESSION_INPUT, http_handle_CMD},
    {"/MGI/public/", match::start, visitor::anybody, 0, httpHandleMGI},
    {"/MGI/", match::start, visitor::session, SESSION_INPUT, httpHandleMGI},
    {"/wizards/", match::start, visitor::session, 0, http_serve_file, nullptr, "wizards"},
    {"/worklist/", match::start, visitor::session, 0, http_serve_file, nullptr, "worklist"},
    {"/View/", match::start, visitor::session, SESSION_VIEW, httpHandleView},
    {"/Window/", match::start, visitor::session, SESSION_VIEW, httpHandleWindow},
    {"/Widget/", match::start, visitor::session, SESSION_VIEW, httpHandleWidget},
    {"/Marigold/", match::start, visitor::known_or_not, 0, httpHandleMarigold},
    {"/Notify/", match::start, visitor::session, SESSION_VIEW, httpHandleNotify},
};

const path_row* find_path(const http_request& request) {
  const std::string_view place = request.path.substr(0, request.path.find('?'));
  for (const path_row& row : paths) {
    if (row.post_only && request.method != HTTP_POST) continue;
    if (row.how == match::exact ? place == row.path : place.starts_with(row.path)) return &row;
  }
  return nullptr;
}

// 0, or the status code of an error page.
int http_dispatch(tcp_connection* connection, http_request& request) {
  if (debug_wanted(LOG_SYS_NETWORK, LOG_SEV_DEBUG)) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Have method %d: %s\n", request.method,
                 without_secrets(request.path).c_str());
  }
  const path_row* row = find_path(request);
  if (!row || row->who != visitor::anybody) {
    const bool only_shows = !row || (row->who == visitor::session && !(row->right & SESSION_INPUT));
    request.session =
        only_shows || comes_from_here(request.header) ? request_session(request) : session_by_query(request);
  }
  if ((!row || row->who == visitor::session) && !request.session) {
    request.error = "Authentication cookies not found.\r\n";
    return 403;
  }
  if (!row) {
    request.error = "File not found \r\n";
    return 404;
  }
  if (row->right && !(request.session->flags & row->right)) {
    request.error = "This session may not do that.\r\n";
    return 403;
  }
  if (row->error) request.error = row->error;
  request.folder = row->folder;
  request.rest = request.path.substr(strlen(row->path));
  return row->handler(connection, request);
}

void refuse(tcp_connection* connection, int code, const char* text) {
  http_error(connection, code, text, "");
  connection->flags |= CONN_CLOSE;
}

const struct {
  std::string_view start;
  http_method method;
  const char* error;
} methods[] = {
    {"GET /", HTTP_GET, "Bad GET request.\r\n"},
    {"HEAD /", HTTP_HEAD, "Bad HEAD request.\r\n"},
    {"POST /", HTTP_POST, "Bad POST request.\r\n"},
};

// Method and path of the request line. False after an error page.
bool read_request_line(tcp_connection* connection, http_request& request) {
  std::string_view header = request.header;
  const std::string_view line = next_line(header);
  for (const auto& row : methods) {
    if (!line.starts_with(row.start)) continue;
    const size_t path = row.start.size() - 1;
    const size_t end = line.find(' ', path);
    if (end == std::string_view::npos) {
      refuse(connection, 400, row.error);
      return false;
    }
    request.method = row.method;
    request.path = line.substr(path, end - path);
    return true;
  }
  refuse(connection, 405, "Only GET, HEAD and POST are served.\r\n");
  return false;
}

// The length of the body, or -1 after an error page. Also that of requests which should have none: behind a
// proxy the next bytes may be somebody else's request.
int64_t read_body_length(tcp_connection* connection, const http_request& request) {
  const std::string_view text = http_header_value(request.header, "content-length");
  const bool in_chunks = !http_header_value(request.header, "transfer-encoding").empty();
  if (request.method != HTTP_POST && !in_chunks && (text.empty() || text == "0")) return 0;
  int64_t length = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), length);
  const bool too_long = error == std::errc::result_out_of_range;
  if (!too_long &&
      (in_chunks || error != std::errc() || length <= 0 ||
       std::string_view(end, text.data() + text.size()).find_first_not_of(" \t") != std::string_view::npos)) {
    refuse(connection, 400, "Error parsing POST style command.\r\n");
    return -1;
  }
  const session_ptr session = request_session(request);
  const bool may_act = session && session->flags & SESSION_INPUT;
  if (too_long || length > (may_act ? longest_body : longest_body_of_strangers)) {
    refuse(connection, 413, "Request too long.\r\n");
    return -1;
  }
  return length;
}

// Answers the first request of the input buffer. False when it is not complete yet or was refused.
bool answer_request(tcp_connection* connection) {
  tcp_stringbuffer& input = connection->input;
  const std::string_view received(input.data, input.length);
  const size_t start = std::min(received.find_first_not_of("\r\n"), received.size());  // some end bodies so
  http_request request;
  const size_t header_end = received.find("\r\n\r\n", start);
  if (std::min(header_end, received.size()) - start > longest_header) {
    refuse(connection, 413, "Request header too long.\r\n");
    return false;
  }
  if (header_end == std::string_view::npos) return false;
  request.header = received.substr(start, header_end - start);
  if (!read_request_line(connection, request)) return false;
  size_t end = header_end + 4;
  const int64_t length = read_body_length(connection, request);
  if (length < 0) return false;
  if (received.size() - end < static_cast<size_t>(length)) {
    if (length > longest_body_of_strangers) connection->last_request = std::chrono::steady_clock::now();
    return false;
  }
  request.body = received.substr(end, length);
  end += length;
  if (debug_wanted(LOG_SYS_NETWORK, LOG_SEV_JUNK)) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_JUNK, "HTTP: %s\n", without_secrets(request.header).c_str());
  }
  input.consumed = static_cast<int>(end);
  const int code = http_dispatch(connection, request);
  if (code && http_error(connection, code, request.error, std::string(request.path).c_str())) {
    connection->flags |= CONN_CLOSE;
  }
  tcp_connection_nextdataset(connection);
  return true;
}

}  // namespace

int http_handle(tcp_connection* connection, uint32_t event) {
  if (event != CONN_DATA || !tcp_receive(connection)) return 0;
  while (connection->handler == http_handle) {
    if (!connection->input.length || !answer_request(connection)) return 0;
    if (!tcp_flush(connection) || (connection->flags & CONN_CLOSE)) return 0;
    connection->last_request = std::chrono::steady_clock::now();
  }
  if (connection->input.length && (connection->type & CONN_DATA)) {
    connection->input_for_new_handler = true;
    connection->handler(connection, CONN_DATA);
  }
  return 0;
}
