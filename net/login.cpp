// "/Login/": how browsers get a session.
#include "core/asker.h"
#include "core/log.h"
#include "language/connection.h"
#include "language/reply.h"
#include "language/session.h"
#include "net/http.h"
#include "net/login_pace.h"

namespace {

enum login_result {
  LOGIN_OK = 0,
  LOGIN_UNKNOWN_METHOD = 1,
  LOGIN_WRONG_PASSWORD = 2,
  LOGIN_NO_SESSION = 3,
  LOGIN_NOT_ALLOWED = 4,
  LOGIN_WRONG_TOKEN = 5,
};

void log_failure(login_result result, const std::string& name) {
  constexpr size_t longest_name = 31;
  static once_a_second due;
  if (!due()) return;
  static const char* const messages[] = {
      "",
      "HTTP: Login: unknown method %s.\n",
      "HTTP: Login: user/pass mismatch.\n",
      "HTTP: Login: session not found.\n",
      "HTTP: Login: user %s not allowed in session.\n",
      "HTTP: Login: user/trust mismatch.\n",
  };
  std::string text = messages[result];
  const size_t at = text.find("%s");
  if (at != std::string::npos) text.replace(at, 2, name, 0, longest_name);
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_WARNING, "%s", text.c_str());
}

login_result log_in(const sockaddr_storage& peer, const std::string& method, const std::string& argument,
                    session_ptr* session) {
  if (method == "session") {
    *session = authSessionFind(argument.c_str());
    return *session ? LOGIN_OK : LOGIN_NO_SESSION;
  }
  const bool by_password = method == "userpass";
  if (!by_password && method != "usertrust") return LOGIN_UNKNOWN_METHOD;
  std::string user, proof;
  const size_t slash = argument.find('/');
  if (slash != std::string::npos) {
    user = argument.substr(0, slash);
    proof = argument.substr(slash + 1);
  }
  if (by_password) {
    const auto is_right = [&] { return authUserPass(user.c_str(), proof.c_str()) != 0; };
    if (!try_login(peer, is_right)) return LOGIN_WRONG_PASSWORD;
  } else if (!authUserTrust(user.c_str(), proof.c_str())) {
    return LOGIN_WRONG_TOKEN;
  }
  *session = authSessionExtend(user.c_str());
  return *session ? LOGIN_OK : LOGIN_NOT_ALLOWED;
}

}  // namespace

int httpHandleLogin(tcp_connection* connection, http_request& request) {
  const size_t slash = request.rest.find('/');
  if (slash == std::string_view::npos) {
    request.error = "Login URI invalid.\r\n";
    return 400;
  }
  const std::string method(request.rest.substr(0, slash));
  std::string argument(request.rest.substr(slash + 1));
  if (!http_unescape(argument, true)) {
    request.error = "Error unescaping Login URI.\r\n.";
    return 400;
  }
  session_ptr session;
  const login_result result = [&] {
    const asker client(connection->socket);  // a macro of the site's may wait for other programs
    return log_in(connection->peer, method, argument, &session);
  }();
  if (result != LOGIN_OK) {
    log_failure(result, result == LOGIN_NOT_ALLOWED ? argument.substr(0, argument.find('/')) : method);
  }
  http_start_reply(connection, "200 OK");
  tcp_write(connection, "Content-Type: text/xml\r\nContent-Length: 126\r\n");
  tcp_write(connection, http_no_cache);
  http_set_cookie(connection, session ? session->hexid : "LoginFailed");
  tcp_write(connection, "\r\n");
  if (request.method == HTTP_HEAD) return 0;
  tcp_write(connection, http_xml_declaration);
  tcp_printf(connection, "<response>\n  <result>%d</result>\n<success>1</success>\n</response>\n", result);
  return 0;
}
