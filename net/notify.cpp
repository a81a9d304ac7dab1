#include "net/notify.h"

#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>

#include "core/bell.h"
#include "core/log.h"
#include "core/paths.h"
#include "gui/widgets/widget.h"
#include "gui/window.h"
#include "language/reply.h"
#include "net/http.h"
#include "net/server.h"
#include "volume/extrafield.h"

namespace {

using std::chrono::steady_clock;
constexpr std::chrono::seconds longest_silence{3};

struct notice {
  uint32_t stamp = 0;
  int channels = 0;
  char name[64] = "";
  char value[128] = "";
};

struct {
  std::mutex mutex;
  std::array<notice, 256> ring;
  size_t newest = 0;
  uint32_t newest_stamp = 0;
  bell posted;
} notices;

std::string push_call(const char* name, const char* value) {
  return "<script language=\"JavaScript\" >parent.push('" + http_script_text(name) + "','" +
         http_script_text(value) + "')</script>\r\n";
}

struct notice_stream : connection_role {
  int channels = 0;
  uint32_t seen = 0;
  steady_clock::time_point last_write{};  // long ago
};

// What is new on the stream's channels, the newest first.
std::string new_calls(const notice_stream& stream) {
  std::string calls;
  for (size_t i = 0; i < notices.ring.size(); ++i) {
    const notice& next = notices.ring[(notices.newest + notices.ring.size() - i) % notices.ring.size()];
    if (static_cast<int32_t>(next.stamp - stream.seen) <= 0) break;
    if (next.channels & stream.channels) calls += push_call(next.name, next.value);
  }
  return calls;
}

// Stays here as long as the client does.
int serve_notices(tcp_connection* connection, uint32_t) {
  auto* const stream = static_cast<notice_stream*>(connection->role.get());
  bell_listener listener(&notices.posted);
  while (tcp_flush(connection)) {
    const auto news = listener.wait(connection->socket, std::chrono::milliseconds(longest_silence).count());
    if (news == bell_listener::client_gone) {
      debug_printf(LOG_SYS_NETWORK, LOG_SEV_INFO, "Notify connection died.\n");
      break;
    }
    std::string calls;
    {
      const std::lock_guard guard(notices.mutex);
      if (news == bell_listener::rang) calls = new_calls(*stream);
      stream->seen = notices.newest_stamp;
    }
    const auto now = steady_clock::now();
    if (calls.empty() && now - stream->last_write >= longest_silence) calls = push_call("KeepAlive", "");
    if (!calls.empty()) stream->last_write = now;
    tcp_write(connection, calls);
  }
  connection->flags |= CONN_CLOSE;
  return 0;
}

// What the widgets and windows of the program show goes to the pages that mirror them.
[[gnu::constructor]] void watch_windows() {
  window_watcher.resized = [](const window* which) {
    const std::string size =
        std::string(which->name) + " " + std::to_string(which->width) + " " + std::to_string(which->height);
    httpNotify(NOTIFY_WINDOWS, "WinResize", size.c_str());
  };
  window_watcher.widget_painted = [](const ggi_widget* widget) {
    const widget_area& area = widget->area();
    const std::string place = widget->name + " " + std::to_string(area.x) + " " + std::to_string(area.y);
    httpNotify(NOTIFY_WIDGETS, "WidgetRedraw", place.c_str());
  };
}

}  // namespace

int httpNotify(int channels, const char* name, const char* value) {
  {
    const std::lock_guard guard(notices.mutex);
    notices.newest = (notices.newest + 1) % notices.ring.size();
    notice& slot = notices.ring[notices.newest];
    slot.stamp = notices.newest_stamp = eversion_current++;
    slot.channels = channels;
    zt_strncpy(slot.name, name, sizeof slot.name);
    zt_strncpy(slot.value, value, sizeof slot.value);
  }
  notices.posted.ring();
  return 0;
}

int httpHandleNotify(tcp_connection* connection, http_request& request) {
  std::string text(request.rest);
  if (!http_unescape(text, true)) return 400;
  if (!text.starts_with("ByNum/")) return 404;
  char* rest;
  const auto channels = static_cast<int>(strtol(text.c_str() + 6, &rest, 10));
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Have GET Notify %s\n", rest);
  http_start_reply(connection, "200 OK");
  tcp_write(connection, "Content-Type: text/html\r\n");
  tcp_write(connection, http_no_cache);
  tcp_write(connection, "Connection: Close\r\n\r\n");
  if (request.method == HTTP_HEAD) {
    connection->flags |= CONN_CLOSE;
    return 0;
  }
  tcp_write(connection,
            "<html><head>\r\n<meta http-equiv=\"Content-Type\" content=\"text/html; charset=iso-8859-1\">\r\n"
            "<meta http-equiv=\"Pragma\" content=\"no-cache\">\r\n</head><body bgcolor=\"#0ff\">");
  auto stream = std::make_unique<notice_stream>();
  stream->channels = channels;
  connection->role = std::move(stream);
  connection->handler = serve_notices;
  connection->type = CONN_STREAM;
  return 0;
}
