// What HTTP replies are made of: their first lines, cookies, escapes, files and error pages.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core/global_state.h"
#include "core/numbers.h"
#include "language/reply.h"
#include "net/http.h"
#include "net/server.h"

static const char server_line[] = "Server: MirelProxy/0.00.00 (Mirel) None\r\n";

void http_start_reply(tcp_connection* connection, const char* status) {
  tcp_printf(connection, "HTTP/1.1 %s\r\n%s", status, server_line);
}

std::string http_cookie_name() {
  char name[32];
  snprintf(name, sizeof name, "session%05d=", command_server.port);
  return name;
}

void http_set_cookie(tcp_connection* connection, const char* hexid) {
  tcp_printf(connection, "Set-Cookie: %s%s; path=/; SameSite=Strict\r\n", http_cookie_name().c_str(), hexid);
}

std::string http_script_text(const char* text) {
  std::string result;
  for (; *text; ++text) {
    const auto c = static_cast<unsigned char>(*text);
    if (c >= ' ' && c < 127 && !strchr("'\"\\<>&", c)) {
      result += *text;
      continue;
    }
    char code[8];
    snprintf(code, sizeof code, "\\x%02x", c);
    result += code;
  }
  return result;
}

int http_unescape(char* text, int plus_is_blank) {
  char* to = text;
  for (const char* from = text; *from; ++from) {
    if (*from == '%') {
      const int high = hex_digit(from[1]);
      const int low = high < 0 ? -1 : hex_digit(from[2]);
      if (low < 0) {
        memmove(to, from, strlen(from) + 1);  // the rest stays as it is
        return 1;
      }
      *to++ = static_cast<char>(high * 16 + low);
      from += 2;
    } else {
      *to++ = plus_is_blank && *from == '+' ? ' ' : *from;
    }
  }
  *to = 0;
  return 0;
}

bool http_unescape(std::string& text, bool plus_is_blank) {
  const bool good = http_unescape(text.data(), static_cast<int>(plus_is_blank)) == 0;
  text.resize(strlen(text.c_str()));
  return good;
}

static const char* reason_phrase(int code) {
  static const struct {
    int code;
    const char* phrase;
  } reasons[] = {
      {400, "Bad Request"},
      {402, "Payment Required"},
      {404, "Not Found"},
      {405, "Method Not Allowed"},
      {406, "Not Acceptable"},
      {407, "Proxy Authentication Required"},
      {408, "Request Timeout"},
      {409, "Conflict"},
      {410, "Gone"},
      {411, "Length Required"},
      {412, "Precondition Failed"},
      {413, "Request Entity Too Large"},
      {414, "Request-URI Too Long"},
      {415, "Unsupported Media Type"},
      {416, "Requested Range Not Satisfiable"},
      {417, "Expectation Failed"},
      {500, "Internal Server Error"},
      {501, "Not Implemented"},
      {502, "Bad Gateway"},
      {503, "Service Unavailable"},
      {504, "Gateway Timeout"},
      {505, "HTTP Version Not Supported"},
  };
  for (const auto& reason : reasons) {
    if (reason.code == code) return reason.phrase;
  }
  return "Server error";
}

// For a query within an attribute and a script: only letters and digits stand for themselves.
static std::string escape_path(const char* path) {
  constexpr size_t longest = 1020;
  static const char digits[] = "0123456789abcdef";
  std::string result;
  for (; *path && result.size() < longest; ++path) {
    const auto c = static_cast<unsigned char>(*path);
    if ((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z')) {
      result += *path;
    } else {
      result += {'%', digits[c >> 4], digits[c & 15]};
    }
  }
  return result;
}

int http_error(tcp_connection* connection, int code, const char* text, const char* path) {
  if (!text) text = "";
  std::string status, more_headers, body;
  switch (code) {
    case 401:
      status = "HTTP/1.0 401 Authorization Required";
      more_headers = "WWW-Authenticate: Basic realm=\"Mirel HTTP access\"\r\n";
      body = std::string("<h1>401 Unauthorised.</h1>\r\n") + text;
      break;
    case 403: {
      const std::string login = "/wizards/public/login.html?forward=" + escape_path(path);
      status = "HTTP/1.0 403 Forbidden";
      body =
          std::string("<h1>403 Forbidden.</h1>\r\n") + text + "<p/>\r\nGo to <a href=\"" + login +
          "\">Login page</a>.<p/>\r\n<script type=\"text/javascript\">\r\n setTimeout('document.location=\"" +
          login + "\";',5000);\r\n</script>\r\n";
      break;
    }
    default:
      status = "HTTP/1.1 " + std::to_string(code) + " " + reason_phrase(code);
      body = std::string("<h1>Server error</h1>\r\n<h2>") + reason_phrase(code) + "</h2>\r\n" + text;
  }
  const bool closes = code != 401 && code != 403;
  tcp_write(connection, status + "\r\n" + server_line + more_headers + "Content-Type: text/html\r\n" +
                            "Content-Length: " + std::to_string(body.size()) + "\r\n" +
                            (closes ? "Connection: Close\r\n" : "") + "\r\n" + body);
  return closes;
}

int http_copy_file(const http_copy* copy) {
  tcp_connection* connection = copy->connection;
  const bool to_client =
      connection && connection->has_thread && !(connection->flags & (CONN_CAPTURE | CONN_DISCARD));
  if (to_client && copy->bytes > 0) {
    connection->files.push_back({connection->out.size(), copy->file, copy->bytes});
    return 0;
  }
  char block[1 << 16];
  for (int64_t left = copy->bytes; left > 0;) {
    const ssize_t count = read(copy->file, block, std::min<int64_t>(left, sizeof block));
    if (count <= 0 || tcp_write(connection, {block, static_cast<size_t>(count)}) < 0) break;
    left -= count;
  }
  close(copy->file);
  return 0;
}
