// Reads what background tasks print and logs it line by line.
#include <string_view>

#include "core/log.h"
#include "net/server.h"

constexpr size_t longest_line = 10239;

// Calls `log` for every complete line, its end included, and for what cannot become one.
static int log_lines(tcp_connection* connection, void (*log)(const char* title, std::string_view line)) {
  const bool more_to_come = tcp_receive(connection);
  tcp_stringbuffer& input = connection->input;
  const std::string_view text(input.data, input.length);
  size_t used = 0;
  for (size_t end; (end = text.find('\n', used)) != std::string_view::npos; used = end + 1) {
    log(connection->user, text.substr(used, end + 1 - used));
  }
  if (used < text.size() && (!more_to_come || text.size() - used > longest_line)) {
    log(connection->user, text.substr(used));
    used = text.size();
  }
  input.consumed = static_cast<int>(used);
  return tcp_connection_nextdataset(connection);
}

int extapp_handle_out(tcp_connection* connection, uint32_t) {
  return log_lines(connection, [](const char*, std::string_view line) {
    debug_printf(LOG_SYS_EXTAPP, LOG_SEV_INFO, "%.*s", static_cast<int>(line.size()), line.data());
  });
}

int extapp_handle_err(tcp_connection* connection, uint32_t) {
  return log_lines(connection, [](const char* title, std::string_view line) {
    debug_printf(LOG_SYS_EXTAPP, LOG_SEV_ERROR, "%s error: %.*s", title, static_cast<int>(line.size()),
                 line.data());
  });
}
