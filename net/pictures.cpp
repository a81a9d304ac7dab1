// A picture is copied under the command lock, which takes a millisecond or two, and encoded outside of it.
#include "net/pictures.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdio>
#include <memory>
#include <mutex>
#include <optional>

#include "core/bell.h"
#include "core/character_sets.h"
#include "core/global_state.h"
#include "core/lock.h"
#include "core/log.h"
#include "gui/event_loop.h"
#include "gui/widgets/widget.h"
#include "gui/window.h"
#include "images/encode_picture.h"
#include "language/reply.h"
#include "net/http.h"
#include "net/server.h"
#include "view/view.h"

namespace {

constexpr int highest_level = 14;
constexpr int checksum_block = 256;  // pixels

// ---- What is asked for ----

struct area {
  int64_t left = 0, top = 0, right = INT64_MAX, bottom = INT64_MAX;
};

area tile(int64_t x, int64_t y, int64_t side) { return {x * side, y * side, (x + 1) * side, (y + 1) * side}; }

struct picture_address {
  enum { VIEW, WINDOW, WIDGET } kind = VIEW;
  std::string name;
  std::string widget;  // in the window of that name
  area part;
  std::optional<uint32_t> checksum;  // of the block that is wanted instead
};

// From "level/x/y". False for what is no place.
bool read_area(const char* text, area* part) {
  int level, x, y;
  if (sscanf(text, "%d/%d/%d", &level, &x, &y) != 3) return false;
  if (level > highest_level || x < 0 || y < 0) return false;
  if (level < 1) {
    part->left = x;
    part->top = y;
    return true;
  }
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Getting view tile %d %d\n", x, y);
  *part = tile(x, y, int64_t{1} << level);
  return true;
}

bool read_checksum(const char* text, std::optional<uint32_t>* checksum) {
  unsigned value;
  if (sscanf(text, "%x", &value) != 1) return false;
  *checksum = value;
  return true;
}

// "window/widget/"
bool read_widget_address(std::string_view text, picture_address* address) {
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Have GET Widget %s\n", std::string(text).c_str());
  const size_t middle = text.find('/'), end = text.find('/', middle + 1);
  if (middle == text.npos || end == text.npos) return false;
  address->name = text.substr(0, middle);
  address->widget = text.substr(middle + 1, end - middle - 1);
  return true;
}

// "ByPos/name/level/x/y" or, for views, "ByCrc/name/checksum".
bool read_address(std::string_view text, picture_address* address) {
  if (address->kind == picture_address::WIDGET) return read_widget_address(text, address);
  const bool of_window = address->kind == picture_address::WINDOW;
  const char* const kind = of_window ? "GET WindowByPos" : "ViewByPos";
  const bool by_checksum = !of_window && text.starts_with("ByCrc/");
  if (!by_checksum && !text.starts_with("ByPos/")) return false;
  text.remove_prefix(6);
  const std::string rest(text);
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Have %s %s\n", by_checksum ? "GET ViewByCrc" : kind,
               rest.c_str());
  const size_t end = rest.find('/');
  if (end == std::string::npos) return false;
  address->name = rest.substr(0, end);
  const char* const place = rest.c_str() + end + 1;
  return by_checksum ? read_checksum(place, &address->checksum) : read_area(place, &address->part);
}

// ---- Copies. These return 0 or an HTTP status code ----

struct snapshot {
  rgb_picture picture;
  uint32_t version = 0;  // stamp of the picture that was copied
  int coarseness = 1;    // by which the quality is divided while a better picture is about to come
};

// Calls `read_row(x, y, width, samples)` for the rows of the part that lies in the picture.
template <class Reader>
int copy_rows(int width, int height, const area& part, rgb_picture* to, Reader&& read_row) {
  const int64_t right = std::min<int64_t>(part.right, width), bottom = std::min<int64_t>(part.bottom, height);
  if (part.left >= right || part.top >= bottom) return 400;
  to->resize(static_cast<int>(right - part.left), static_cast<int>(bottom - part.top));
  for (int y = 0; y < to->height; ++y) {
    read_row(static_cast<int>(part.left), static_cast<int>(part.top) + y, to->width, to->row(y));
  }
  return 0;
}

int find_block(const view& from, uint32_t checksum, area* part) {
  extrafield* fields = from.fields;
  const extrafield* const field = extrafield_get_byname(&fields, color_checksums);
  if (!field) return 404;
  const picture<uint32_t> blocks(field);
  const auto count = [](int size) { return (size + checksum_block - 1) / checksum_block; };
  if (!blocks.has_size(count(from.width), count(from.height))) return 500;
  uint32_t* const end = blocks.data + blocks.size();
  const auto index = std::find(blocks.data, end, checksum) - blocks.data;
  if (blocks.data + index == end) return 404;
  *part = tile(index % blocks.width, index / blocks.width, checksum_block);
  return 0;
}

// Without a name the current one, for those who may not ask for its name.
const view* view_of(const picture_address& address) {
  return address.name.empty() ? curview : view_find_view_by_name(address.name.c_str());
}

int copy_view(const picture_address& address, snapshot* copy) {
  const view* const from = view_of(address);
  if (!from) return 404;
  area part = address.part;
  if (address.checksum) {
    if (const int code = find_block(*from, *address.checksum, &part)) return code;
  }
  extrafield* fields = from->fields;
  const extrafield* const buffer = extrafield_get_byname(&fields, right_eye.pixels);
  const picture<rpix> pixels(buffer);
  // Until the frame after a change of size the picture is a good one of the old size.
  const bool right_size = pixels.has_size(from->width, from->height) || from->changed & VIEW_WINDOW_RESIZED;
  if (!pixels || !right_size) return 500;
  copy->version = buffer->version;
  copy->coarseness = 1;
  if (from->changed & VIEW_WAITS_FOR_FULL) copy->coarseness = from->fastrender_x ? from->fastrender_x : 2;
  return copy_rows(pixels.width, pixels.height, part, &copy->picture,
                   [&](int x, int y, int width, uint8_t* samples) {
                     const rpix* pixel = pixels.row(y) + x;
                     for (const rpix* const end = pixel + width; pixel != end; ++pixel) {
                       *samples++ = static_cast<uint8_t>(pixel->r >> 8);
                       *samples++ = static_cast<uint8_t>(pixel->g >> 8);
                       *samples++ = static_cast<uint8_t>(pixel->b >> 8);
                     }
                   });
}

const ggi_widget* find_widget(const picture_address& address) {
  const window* const from = window_find_by_name(address.name.c_str());
  return from && !address.widget.empty() ? window_find_widget_by_name(from, address.widget.c_str()) : nullptr;
}

// What is seen of it in its window; one pixel when that is nothing.
area area_of(const ggi_widget& widget, const window& where) {
  const widget_area seen = widget.area() & widget_area{0, 0, where.width, where.height};
  return seen.empty() ? area{0, 0, 1, 1} : area{seen.x, seen.y, seen.right(), seen.bottom()};
}

int copy_window(const picture_address& address, snapshot* copy) {
  const window* const from = window_find_by_name(address.name.c_str());
  if (!from || !from->visual) return 404;
  area part = address.part;
  copy->version = from->version;
  if (address.kind == picture_address::WIDGET) {
    const ggi_widget* const widget = find_widget(address);
    if (!widget) return 404;
    part = area_of(*widget, *from);
    copy->version = widget->stamp();
  }
  copy->coarseness = global_state.pending_work & PENDING_FULL_RENDER ? 2 : 1;
  std::vector<ggi_pixel> row(from->width);
  return copy_rows(from->width, from->height, part, &copy->picture,
                   [&](int x, int y, int width, uint8_t* samples) {
                     ggiGetBox(from->visual, x, y, width, 1, row.data());
                     for (int i = 0; i < width; ++i) {
                       *samples++ = static_cast<uint8_t>(row[i] >> 16);
                       *samples++ = static_cast<uint8_t>(row[i] >> 8);
                       *samples++ = static_cast<uint8_t>(row[i]);
                     }
                   });
}

int take_snapshot(const picture_address& address, snapshot* copy) {
  const command_guard guard(command_lock());
  return address.kind == picture_address::VIEW ? copy_view(address, copy) : copy_window(address, copy);
}

// The stamp of the picture that a snapshot would take; none without a picture. Under the command lock.
std::optional<uint32_t> version_of(const picture_address& address) {
  if (address.kind == picture_address::WIDGET) {
    const ggi_widget* const widget = find_widget(address);
    return widget ? std::optional(widget->stamp()) : std::nullopt;
  }
  if (address.kind == picture_address::WINDOW) {
    const window* const from = window_find_by_name(address.name.c_str());
    return from ? std::optional(from->version) : std::nullopt;
  }
  const view* const from = view_of(address);
  extrafield* fields = from ? from->fields : nullptr;
  const extrafield* const buffer = extrafield_get_byname(&fields, right_eye.pixels);
  return buffer ? std::optional(buffer->version) : std::nullopt;
}

// ---- How it is sent ----

enum class sending { chunked, closing, stream };

struct picture_format {
  bool jpeg = false;
  sending how = sending::chunked;
  int compression = 0;             // of PNG
  int quality = 0, smoothing = 0;  // of JPEG
};

// A number and its "/". What is none stays in the text and counts as 0.
int read_number(std::string_view* text) {
  int value = 0;
  const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), value);
  const size_t length = end - text->data();
  if (error != std::errc() || length == text->size() || *end != '/') return 0;
  text->remove_prefix(length + 1);
  return value;
}

picture_format read_format(std::string_view* text) {
  static const struct {
    std::string_view prefix;
    bool jpeg;
    sending how;
  } formats[] = {
      {"JPG/", true, sending::chunked},   {"PNG/", false, sending::chunked},
      {"PNGC/", false, sending::closing}, {"JPGC/", true, sending::closing},
      {"PNGM/", false, sending::chunked}, {"JPGM/", true, sending::stream},
  };
  picture_format format;
  for (const auto& row : formats) {
    if (!text->starts_with(row.prefix)) continue;
    text->remove_prefix(row.prefix.size());
    format.jpeg = row.jpeg;
    format.how = row.how;
    const int first = read_number(text);
    if (!row.jpeg) {
      format.compression = first;
      break;
    }
    const int second = read_number(text);
    format.quality = first >= 10 && first <= 100 ? first : 60;
    format.smoothing = second >= 0 && second <= 100 ? second : 20;
    break;
  }
  return format;
}

constexpr std::string_view boundary = "\r\n--ws3458rtcfigh\r\n";
constexpr std::string_view part_header = "Content-Type: image/jpeg\r\n\r\n";

void write_header(tcp_connection* connection, const picture_format& format) {
  http_start_reply(connection, "200 OK");
  if (format.how == sending::stream) {
    tcp_write(connection, http_no_cache);
    tcp_write(connection,
              "MIME-Version: 1.0\r\n"
              "Content-Type: multipart/x-mixed-replace; boundary=\"ws3458rtcfigh\"\r\n\r\n");
    return;
  }
  tcp_write(connection, format.jpeg ? "Content-Type: image/jpeg\r\n" : "Content-Type: image/png\r\n");
  tcp_write(connection, format.jpeg ? "Cache-Control: max-age=10\r\n" : http_no_cache);
  tcp_write(connection, format.how == sending::closing ? "Connection: Close\r\n\r\n"
                                                       : "Transfer-Encoding: chunked\r\n\r\n");
}

// The next part of a stream. All who watch a picture in the same quality share it: the first one copies and
// encodes it, the others wait for that.
class stream_part {
 public:
  // Under the command lock. Null when there is no picture.
  static std::shared_ptr<stream_part> find(const picture_address& address, uint32_t version, int quality,
                                           int smoothing) {
    static std::array<std::shared_ptr<stream_part>, 8> recent;
    static size_t next = 0;
    for (const auto& each : recent) {
      if (each && each->from_.version == version && each->quality_ == quality &&
          each->smoothing_ == smoothing) {
        return each;
      }
    }
    auto made = std::make_shared<stream_part>(quality, smoothing);
    if (take_snapshot(address, &made->from_) != 0) return nullptr;
    return recent[next++ % recent.size()] = std::move(made);
  }
  stream_part(int quality, int smoothing) : quality_(quality), smoothing_(smoothing) {}

  // Empty when the encoder gives up.
  const std::string& text() {
    std::call_once(once_, [this] {
      const bool coarse = from_.coarseness > 1;
      const int quality = coarse ? std::max(quality_ / from_.coarseness, 10) : quality_;
      const int smoothing = coarse ? (smoothing_ + 100) / 2 : smoothing_;
      text_ = part_header;
      const bool good = encode_jpeg(from_.picture, quality, smoothing, &text_);
      from_.picture = {};
      text_ = good ? text_ + std::string(boundary) : "";
    });
    return text_;
  }

 private:
  snapshot from_;  // no two pictures have the same version
  const int quality_, smoothing_;
  std::once_flag once_;
  std::string text_;
};

// A stream, whose first frame is on its way.
struct picture_stream : connection_role {
  picture_address address;
  int quality = 0, smoothing = 0;
  uint32_t version = 0;  // of the last picture
};

// Sends the picture if it is a new one. False when the stream ends.
bool send_next(tcp_connection* connection, picture_stream* stream) {
  std::shared_ptr<stream_part> part;
  {
    const command_guard guard(command_lock());
    const std::optional<uint32_t> version = version_of(stream->address);
    if (version == stream->version) return true;
    if (version) part = stream_part::find(stream->address, *version, stream->quality, stream->smoothing);
    if (!part) return false;
    stream->version = *version;
  }
  const std::string& text = part->text();
  if (text.empty()) return false;
  tcp_write(connection, text);
  return tcp_flush(connection);
}

// Stays here as long as the client does.
int serve_stream(tcp_connection* connection, uint32_t) {
  auto* const stream = static_cast<picture_stream*>(connection->role.get());
  bell_listener listener(&frame_drawn);
  while (send_next(connection, stream) &&
         listener.wait(connection->socket, 1000) != bell_listener::client_gone) {
  }
  connection->flags |= CONN_CLOSE;
  return 0;
}

void start_stream(tcp_connection* connection, picture_address address, const picture_format& format,
                  uint32_t version) {
  // Frames that wait in the kernel would only grow old there.
  const int most_waiting = 1 << 14;
  setsockopt(connection->socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &most_waiting, sizeof most_waiting);
  auto stream = std::make_unique<picture_stream>();
  stream->address = std::move(address);
  stream->address.part = {};
  stream->address.checksum.reset();
  stream->quality = format.quality;
  stream->smoothing = format.smoothing;
  stream->version = version;
  connection->role = std::move(stream);
  connection->handler = serve_stream;
  connection->type = CONN_STREAM;
}

int answer(tcp_connection* connection, const http_request& request, picture_address address) {
  std::string text(request.rest.substr(0, request.rest.find('?')));
  if (!http_unescape(text, true)) return 400;
  text = utf8_as_text(text);
  std::string_view rest = text;
  const picture_format format = read_format(&rest);
  if (!read_address(rest, &address)) return 404;
  wait_for_due_frame();
  snapshot copy;
  if (const int code = take_snapshot(address, &copy)) return code;

  std::string picture;
  const bool has_body = request.method != HTTP_HEAD;
  if (has_body && !(format.jpeg ? encode_jpeg(copy.picture, format.quality, format.smoothing, &picture)
                                : encode_png(copy.picture, format.compression, &picture))) {
    return 500;
  }
  write_header(connection, format);
  if (format.how == sending::closing) connection->flags |= CONN_CLOSE;
  if (!has_body) return 0;
  if (format.how == sending::chunked) tcp_printf(connection, "%zx\r\n", picture.size());
  if (format.how == sending::stream) {
    tcp_write(connection, boundary.substr(2));
    tcp_write(connection, part_header);
  }
  tcp_write(connection, picture);
  if (format.how == sending::chunked) tcp_write(connection, "\r\n0\r\n\r\n");
  if (format.how == sending::stream) {
    tcp_write(connection, boundary);
    start_stream(connection, std::move(address), format, copy.version);
  }
  return 0;
}

}  // namespace

int httpHandleView(tcp_connection* connection, http_request& request) {
  return answer(connection, request, {});
}

int httpHandleWindow(tcp_connection* connection, http_request& request) {
  picture_address address;
  address.kind = picture_address::WINDOW;
  return answer(connection, request, std::move(address));
}

int httpHandleWidget(tcp_connection* connection, http_request& request) {
  picture_address address;
  address.kind = picture_address::WIDGET;
  return answer(connection, request, std::move(address));
}
