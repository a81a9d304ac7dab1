// "/MGI/": macros that answer browsers with the command MGI. They find the request in the arrays _GET, _POST
// and _SERVER.
#include <strings.h>

#include <algorithm>

#include "core/global_state.h"
#include "core/log.h"
#include "language/command.h"
#include "language/connection.h"
#include "language/script.h"
#include "language/session.h"
#include "language/vars.h"
#include "net/http.h"
#include "net/run_line.h"
#include "view/turns.h"

namespace {

// A name comes from outside, and must not lead out of its folder: nor when its escapes are read.
bool is_macro_name(const std::string& name) {
  return !name.empty() && name.find("..") == std::string::npos &&
         name.find_first_of("\"'\\") == std::string::npos;
}

bool is_form(std::string_view type) {
  constexpr std::string_view form = "application/x-www-form-urlencoded";
  type = type.substr(0, type.find_first_of("; \t"));
  return type.size() == form.size() && strncasecmp(type.data(), form.data(), form.size()) == 0;
}

void add_text(var_scope* scope, std::string_view name, std::string_view value) {
  if (!name.empty()) var_add_string(scope, std::string(name).c_str(), std::string(value).c_str());
}

// The pairs of a query or a form.
void add_fields(var_scope* scope, std::string_view text) {
  while (!text.empty()) {
    const std::string_view pair = text.substr(0, text.find('&'));
    text.remove_prefix(std::min(pair.size() + 1, text.size()));
    const size_t equals = pair.find('=');
    if (equals == std::string_view::npos) continue;
    std::string name(pair.substr(0, equals)), value(pair.substr(equals + 1));
    http_unescape(name, true);  // what cannot be read stays as it is
    http_unescape(value, true);
    add_text(scope, name, value);
  }
}

// What the server itself says about a request cannot be said by a header.
void add_headers(var_scope* scope, const http_request& request) {
  static const char* const methods[] = {"GET", "POST", "HEAD"};
  add_text(scope, "REQUEST_METHOD", methods[request.method]);
  if (request.session) add_text(scope, "REMOTE_USER", request.session->user);
  std::string_view rest = request.header;
  while (!rest.empty()) {
    rest.remove_prefix(std::min(rest.find("\r\n"), rest.size()));
    rest.remove_prefix(std::min<size_t>(2, rest.size()));
    const std::string_view line = rest.substr(0, rest.find("\r\n"));
    const size_t colon = line.find(':');
    const std::string_view name = line.substr(0, colon);
    if (colon == std::string_view::npos || name == "REQUEST_METHOD" || name == "REMOTE_USER") continue;
    const size_t value = line.find_first_not_of(" \t", colon + 1);
    add_text(scope, name, value == std::string_view::npos ? "" : line.substr(value));
  }
}

void add_request(var_scope* scope, const http_request& request, std::string_view query) {
  add_fields(var_add_array(scope, "_GET")->as_scope(), query);
  add_headers(var_add_array(scope, "_SERVER")->as_scope(), request);
  if (request.method != HTTP_POST) return;
  var_scope* const post = var_add_array(scope, "_POST")->as_scope();
  add_text(post, "_body", request.body);
  if (is_form(http_header_value(request.header, "Content-Type"))) add_fields(post, request.body);
}

// 0, or a status code with its text.
int judge(int result, http_request* request) {
  switch (result) {
    case SCRIPT_NOT_FOUND:
      request->error = "Script not found.\r\n";
      return 404;
    case -1100:
    case -1002:
      request->error = "Script permission error.\r\n";
      return 403;
    case -1500:
    case -1103:
      return 400;
    default:
      return 0;
  }
}

}  // namespace

int httpHandleMGI(tcp_connection* connection, http_request& request) {
  const std::string_view text = request.path.substr(std::string_view("/MGI/").size());
  const size_t question = text.find('?');
  const std::string_view query = question == std::string_view::npos ? "" : text.substr(question + 1);
  std::string command(text.substr(0, question));
  if (!http_unescape(command, true) || !is_macro_name(command)) return 400;
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: httpHandleMGI: %s\n", command.c_str());
  if (!query.empty()) command.append(" ").append(query);

  captured_replies replies;
  replies.flags |= CONN_DISCARD | CONN_KEEP;  // but for what MGI writes
  int result = 0;
  {
    const command_batch batch(connection, &replies);
    const command_turn turn;
    scoped_context context;
    context.reply = &replies;
    context.session = request.session ? request.session : authStranger();
    activeuser_set(request.session);
    add_request(context.scope, request, query);
    constexpr char result_name[] = "_status";
    std::copy_n(result_name, sizeof result_name, context.result_name);
    command_do_action(&global_state.command, "MACRO", command.data(), &context);  // the text stays as it is
    if (const varentry* const status = var_var_find_inscope(context.scope, result_name)) {
      result = status->as_int();
    }
  }
  if (const int code = judge(result, &request)) return code;
  std::string_view answer = replies.text();
  if (answer.empty()) {
    request.error = "The script gave no answer.\r\n";
    return 500;
  }
  const size_t header_end = answer.find("\r\n\r\n");
  if (request.method == HTTP_HEAD && header_end != std::string_view::npos) {
    answer = answer.substr(0, header_end + 4);
  }
  tcp_write(connection, answer);
  connection->flags |= CONN_CLOSE;
  return 0;
}
