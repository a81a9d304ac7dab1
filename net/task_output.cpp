// Reads what background tasks print: lines for the log, and their progress.
#include <cstdio>
#include <string>
#include <string_view>

#include "core/log.h"
#include "core/waitbar.h"
#include "net/server.h"

constexpr size_t longest_line = 10239;
constexpr const char* progress_tag = "extapp";

// Calls `take` for every complete line, its end included, and for what cannot become one.
static int read_lines(tcp_connection* connection, void (*take)(const char* title, std::string_view line)) {
  const bool more_to_come = tcp_receive(connection);
  tcp_stringbuffer& input = connection->input;
  const std::string_view text(input.data, input.length);
  size_t used = 0;
  for (size_t end; (end = text.find('\n', used)) != std::string_view::npos; used = end + 1) {
    take(connection->user, text.substr(used, end + 1 - used));
  }
  if (used < text.size() && (!more_to_come || text.size() - used > longest_line)) {
    take(connection->user, text.substr(used));
    used = text.size();
  }
  if (!more_to_come) waitbarExitTagged(progress_tag);
  input.consumed = static_cast<int>(used);
  return tcp_connection_nextdataset(connection);
}

// "progress:3/10 1 2": done, total and two marks.
static void show_progress(const char* title, const std::string& numbers) {
  int done = 0, total = 0, mark1 = 0, mark2 = 0;
  sscanf(numbers.c_str(), "%d/%d %d %d", &done, &total, &mark1, &mark2);
  waitbarTextUpdate(progress_tag, title);
  waitbarSetExtended(progress_tag, done, mark1, mark2, total);
}

int extapp_handle_out(tcp_connection* connection, uint32_t) {
  return read_lines(connection, [](const char* title, std::string_view line) {
    constexpr std::string_view progress = "progress:";
    if (line.starts_with(progress)) return show_progress(title, std::string(line.substr(progress.size())));
    debug_printf(LOG_SYS_EXTAPP, LOG_SEV_INFO, "%.*s", static_cast<int>(line.size()), line.data());
  });
}

int extapp_handle_err(tcp_connection* connection, uint32_t) {
  return read_lines(connection, [](const char* title, std::string_view line) {
    debug_printf(LOG_SYS_EXTAPP, LOG_SEV_ERROR, "%s error: %.*s", title, static_cast<int>(line.size()),
                 line.data());
  });
}
