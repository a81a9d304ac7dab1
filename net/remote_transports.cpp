// Browsers get each subpacket as a call of a script function; rectangles are top, left, bottom, right:
//
//   Resize("window",width,height);
//   Fill("window",rectangle,"rrggbb");
//   Pal("window",rectangle,colours,"Base64 of the palette and the pixels");
//   RGB("window",rectangle,"Base64");
//   JPG("window",rectangle,"Base64");
//   Seq("window",number);
//
// By WebSocket each call is a text frame, Seq ends a packet, and the page answers it with
// "Ack(window,number)". A page that gets too far behind is then waited for. Pages without WebSockets get a
// document that never ends, whose calls begin with "parent.mari".
#include "net/remote_transports.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/sha.h>
#include <strings.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "core/character_sets.h"
#include "core/codecs.h"
#include "core/lock.h"
#include "core/log.h"
#include "language/connection.h"
#include "language/session.h"
#include "net/http.h"
#include "net/login_pace.h"
#include "net/remote_packets.h"
#include "net/remote_view.h"
#include "net/server.h"

namespace {

constexpr int log_system = LOG_SYS_MARIGOLD;

std::string base64(std::string_view bytes) {
  std::string text(bytes.size() * 4 / 3 + 4, 0);
  text.resize(base64_encode(bytes.data(), static_cast<int>(bytes.size()), text.data()));
  return text;
}

// ---- Packets as script calls ----

// Calls use(text) for each.
template <class Use>
void each_call(std::string_view packet, const std::string& prefix, const std::string& window, Use&& use) {
  const std::string name = "(\"" + http_script_text(window.empty() ? "default" : window.c_str()) + "\"";
  const auto number = [](std::string_view content, size_t at) {
    return "," + std::to_string(remote::get16(content, at));
  };
  remote::each_subpacket(packet, [&](unsigned type, std::string_view content) {
    if (type == remote::resize) {
      return use(prefix + "Resize" + name + number(content, 0) + number(content, 2) + ");\n");
    }
    if (type < remote::tile_rgb || type > remote::tile_fill) return;
    std::string place = name;
    for (size_t at = 0; at < 8; at += 2) place += number(content, at);
    content.remove_prefix(8);
    if (type == remote::tile_fill) {
      char color[8];
      snprintf(color, sizeof color, "%02x%02x%02x", static_cast<uint8_t>(content[0]),
               static_cast<uint8_t>(content[1]), static_cast<uint8_t>(content[2]));
      return use(prefix + "Fill" + place + ",\"" + color + "\");\r\n");
    }
    const char* function = "RGB";
    if (type == remote::tile_palette) {
      function = "Pal";
      place += "," + std::to_string(content[0]);
      content.remove_prefix(1);
    } else if (type == remote::tile_jpeg) {
      function = "JPG";
      content.remove_prefix(2);
    }
    use(prefix + function + place + ",\"" + base64(content) + "\");\r\n");
  });
}

// ---- Lines over connections ----

class stream_line : public viewer_line {
 public:
  explicit stream_line(int socket) : socket_(socket) {
    // What waits in the kernel would only grow old there.
    const int most_waiting = 1 << 17;
    setsockopt(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &most_waiting, sizeof most_waiting);
  }
  void send(std::string_view packet, const std::string&, size_t) override { write(packet); }
  // Pictures wait for a peer who does not read; what answers his own packets would pile up.
  void write(std::string_view bytes) override {
    constexpr size_t most_unread = 1 << 20;
    if (out_.size() > most_unread && !flush()) return;
    out_ += bytes;
    flush();
  }
  bool flush() override {
    while (sent_ < out_.size()) {
      const ssize_t count =
          ::send(socket_, out_.data() + sent_, out_.size() - sent_, MSG_DONTWAIT | MSG_NOSIGNAL);
      if (count < 0 && errno == EINTR) continue;
      if (count < 0 && (errno == EAGAIN || errno == EWOULDBLOCK)) return false;
      if (count < 0) break;  // the connection's thread learns it, too
      sent_ += count;
    }
    out_.clear();
    sent_ = 0;
    return true;
  }
  int socket() const override { return socket_; }

 private:
  int socket_;  // the connection's, which outlives this
  std::string out_;
  size_t sent_ = 0;
};

class script_page_line : public stream_line {
 public:
  using stream_line::stream_line;
  void send(std::string_view packet, const std::string& window, size_t) override {
    std::string text = "<script language=JavaScript>";
    each_call(packet, "parent.mari", window, [&](const std::string& call) { text += call; });
    write(text + "</script>\r\n");
  }
};

enum frame_kind : uint8_t { frame_text = 0x81, frame_close = 0x88, frame_ping = 0x89, frame_pong = 0x8a };

std::string websocket_frame(frame_kind kind, std::string_view content) {
  std::string frame = {static_cast<char>(kind)};
  if (content.size() < 126) {
    frame += static_cast<char>(content.size());
  } else {
    frame += {126, static_cast<char>(content.size() >> 8), static_cast<char>(content.size())};
  }
  return frame.append(content);
}

class websocket_line : public stream_line {
 public:
  using stream_line::stream_line;
  void send(std::string_view packet, const std::string& window, size_t) override {
    std::string frames;
    const auto add = [&](const std::string& call) { frames += websocket_frame(frame_text, call); };
    each_call(packet, "", window, add);
    add("Seq(\"" + http_script_text(window.c_str()) + "\"," + std::to_string(remote::get16(packet, 6)) +
        ");\r\n");
    write(frames);
  }
};

// Keeps the viewer as long as its connection lives.
struct watching : connection_role {
  viewer_handle who;  // null until it has logged in
  ~watching() override { remote_viewer_remove(who); }
};
watching& role_of(tcp_connection* connection) { return static_cast<watching&>(*connection->role); }

std::string name_of(const sockaddr_storage& peer, socklen_t length) {
  char host[64], port[16];
  const int error = getnameinfo(reinterpret_cast<const sockaddr*>(&peer), length, host, sizeof host, port,
                                sizeof port, NI_NUMERICHOST | NI_NUMERICSERV);
  return error ? "unknown" : std::string(host) + ":" + port;
}

// ---- Viewers that log in with their packets ----

session_ptr session_of(std::string_view packet) {
  return authSessionFindBin(reinterpret_cast<const uint8_t*>(packet.data()) + 8);
}

// A viewer that is not known yet, or asks to log in again. Waits for the command lock.
class arrival {
 public:
  arrival(viewer_handle known, std::string host) : who(std::move(known)), host_(std::move(host)) {}

  // `add` makes a viewer for a session; `reply` is set when the packet asks for one.
  template <class Add>
  void read(std::string_view packet, Add&& add) {
    remote::each_subpacket(packet, [&](unsigned type, std::string_view content) {
      if (type == remote::login && content.size() >= 2 * remote::name_bytes) log_in(content, add);
    });
    if (who || !reply.empty()) return;
    if (const session_ptr session = session_of(packet)) who = add(session, host_);
  }

  void refuse_login() {
    refuse("User not found or password mismatch.", "Marigold: Login: user/pass mismatch.\n");
  }

  viewer_handle who;
  std::string reply;  // a packet
  bool refused = false;

 private:
  template <class Add>
  void log_in(std::string_view content, Add&& add) {
    const auto text = [&](size_t at) {
      const std::string_view field = content.substr(at, remote::name_bytes - 1);
      return std::string(field.substr(0, field.find('\0')));
    };
    const std::string user = text(0);
    if (!authUserPass(user.c_str(), text(remote::name_bytes).c_str())) return refuse_login();
    const session_ptr session = authSessionExtend(user.c_str());
    if (!session) {
      return refuse("User not permitted for session.",
                    "Marigold: Login ok, but not permitted for session.\n");
    }
    if (who) return answer("Re-authentication ok.", session);
    who = add(session, host_);
    if (!who) return refuse("Error adding client.", "Marigold: Cannot add marigold client.\n");
    answer("Authentication ok.", session);
  }

  void refuse(const char* text, const char* log) {
    static once_a_second due;
    if (due()) debug_printf(log_system, LOG_SEV_ERROR, "%s", log);
    refused = true;
    answer(text, nullptr);
  }

  void answer(std::string text, const session_ptr& session) {
    text.resize(remote::text_bytes);
    const std::string nobody(16, '\xaf');
    const std::string_view id =
        session ? std::string_view(reinterpret_cast<const char*>(session->id), sizeof session->id) : nobody;
    reply = remote::packet(1, id, remote::subpacket(remote::login_reply, text));
  }

  std::string host_;
};

bool asks_for_login(std::string_view packet) {
  bool asks = false;
  remote::each_subpacket(packet, [&](unsigned type, std::string_view) { asks |= type == remote::login; });
  return asks;
}

// Calls read(), which lets the visitor say who he is: at once, or when a guess may be looked at.
template <class Read>
void at_its_pace(arrival& visitor, std::string_view packet, const sockaddr_storage& peer, Read&& read) {
  if (!asks_for_login(packet)) return read();
  bool looked_at = false;
  try_login(peer, [&] {
    looked_at = true;
    read();
    return !visitor.refused;
  });
  if (!looked_at) visitor.refuse_login();
}

void take_stream_packet(tcp_connection* connection, std::string_view packet) {
  watching& role = role_of(connection);
  if (!role.who || asks_for_login(packet)) {
    arrival visitor(role.who, name_of(connection->peer, connection->peer_length));
    at_its_pace(visitor, packet, connection->peer, [&] {
      visitor.read(packet, [&](const session_ptr& session, const std::string& host) {
        const command_guard guard(command_lock());
        return remote_viewer_add(session, std::make_unique<stream_line>(connection->socket),
                                 delivery::reliable, host, "");
      });
    });
    role.who = visitor.who;
    if (role.who) {
      connection->type = CONN_REMOTE_VIEW;
      remote_viewer_write(role.who, visitor.reply);
    } else {
      tcp_write(connection, visitor.reply);
    }
  }
  if (role.who) remote_viewer_packet(role.who, packet);
}

int marigold_stream_reader(tcp_connection* connection, uint32_t event) {
  if (event != CONN_DATA || !tcp_receive(connection)) return 0;
  tcp_stringbuffer& input = connection->input;
  for (;;) {
    const std::string_view received(input.data, input.length);
    if (received.size() < remote::header_bytes) return 0;
    const size_t length = remote::get16(received, 4);
    if (!received.starts_with(remote::magic) || length < remote::header_bytes ||
        length > remote::longest_packet) {
      static once_a_second due;
      if (due()) debug_printf(log_system, LOG_SEV_WARNING, "Illegal marigold packet.\n");
      connection->flags |= CONN_CLOSE;
      return 0;
    }
    if (received.size() < length) return 0;
    take_stream_packet(connection, received.substr(0, length));
    input.consumed = static_cast<int>(length);
    tcp_connection_nextdataset(connection);
  }
}

// ---- Datagrams ----

// For all that is sent to viewers: the listener's own may close before the last of them has gone.
class shared_socket {
 public:
  explicit shared_socket(int socket) : socket_(fcntl(socket, F_DUPFD_CLOEXEC, 0)) {}
  ~shared_socket() {
    if (socket_ >= 0) close(socket_);
  }
  shared_socket(const shared_socket&) = delete;
  shared_socket& operator=(const shared_socket&) = delete;
  bool is_open() const { return socket_ >= 0; }
  void send(std::string_view datagram, const sockaddr_storage& peer, socklen_t length) const {
    sendto(socket_, datagram.data(), datagram.size(), MSG_DONTWAIT | MSG_NOSIGNAL,
           reinterpret_cast<const sockaddr*>(&peer), length);
  }

 private:
  int socket_;
};

using socket_handle = std::shared_ptr<const shared_socket>;

struct listening : connection_role {
  socket_handle answers;
};

class datagram_line : public viewer_line {
 public:
  datagram_line(socket_handle socket, const sockaddr_storage& peer, socklen_t length)
      : socket_(std::move(socket)), peer_(peer), length_(length) {}
  void write(std::string_view datagram) override { socket_->send(datagram, peer_, length_); }
  void send(std::string_view packet, const std::string&, size_t longest) override {
    if (packet.size() <= longest) return write(packet);
    const std::string_view session = packet.substr(8, 16);
    for (size_t at = 0; at < packet.size(); at += longest) {
      std::string piece;
      remote::put16(&piece, at);
      remote::put16(&piece, packet.size());
      piece += packet.substr(at, longest);
      write(remote::packet(remote::get16(packet, 6), session, remote::subpacket(remote::fragment, piece)));
    }
  }

 private:
  socket_handle socket_;
  sockaddr_storage peer_;
  socklen_t length_;
};

std::mutex peers_mutex;
std::map<std::string, std::weak_ptr<viewer>> peers;  // by address

std::string address_of(const sockaddr_storage& peer, socklen_t length) {
  return {reinterpret_cast<const char*>(&peer), length};
}

viewer_handle find_peer(const std::string& address) {
  const std::lock_guard guard(peers_mutex);
  const auto found = peers.find(address);
  return found == peers.end() ? nullptr : found->second.lock();
}

void keep_peer(const std::string& address, const viewer_handle& who) {
  const std::lock_guard guard(peers_mutex);
  std::erase_if(peers, [](const auto& each) { return each.second.expired(); });
  if (who) peers[address] = who;
}

void receive_visitor(const socket_handle& socket, const std::string& packet, const sockaddr_storage& peer,
                     socklen_t length) {
  const std::string address = address_of(peer, length);
  arrival visitor(nullptr, name_of(peer, length));
  const sockaddr_storage anybody{};  // can put any address on a datagram, so that all share one pace
  at_its_pace(visitor, packet, anybody, [&] {
    const command_guard guard(command_lock());  // one after the other: the next may come from the same one
    visitor.who = find_peer(address);
    visitor.read(packet, [&](const session_ptr& session, const std::string& host) {
      return remote_viewer_add(session, std::make_unique<datagram_line>(socket, peer, length),
                               delivery::datagrams, host, "");
    });
    keep_peer(address, visitor.who);
  });
  if (!visitor.reply.empty()) socket->send(visitor.reply, peer, length);
  if (visitor.who) remote_viewer_packet(visitor.who, packet);
}

}  // namespace

bool remote_view_datagram(tcp_connection* listener, std::string_view datagram, const sockaddr_storage& peer,
                          socklen_t length) {
  if (datagram.size() < remote::header_bytes || !datagram.starts_with(remote::magic)) return false;
  const viewer_handle known = find_peer(address_of(peer, length));
  const bool guesses = asks_for_login(datagram);
  if (!guesses) {
    if (known) remote_viewer_packet(known, datagram);
    if (known || !session_of(datagram)) return true;
  }
  // Confirmations of others cannot wait until the command lock is free, nor who has a session for those who
  // guess passwords.
  constexpr int most_visitors = 8;
  static std::atomic<int> guessing = 0, admitted = 0;
  std::atomic<int>& visitors = guesses ? guessing : admitted;
  if (visitors >= most_visitors) return true;
  if (!listener->role) {
    auto role = std::make_unique<listening>();
    role->answers = std::make_shared<shared_socket>(listener->socket);
    if (!role->answers->is_open()) return true;  // too many files are open, as yet
    listener->role = std::move(role);
  }
  const socket_handle answers = static_cast<listening&>(*listener->role).answers;
  ++visitors;
  try {
    tcp_spawn(&command_server, [=, &visitors, packet = std::string(datagram)] {
      try {
        receive_visitor(answers, packet, peer, length);
      } catch (const std::exception& problem) {
        debug_printf(log_system, LOG_SEV_ERROR, "Marigold: %s\n", problem.what());
      }
      --visitors;
    });
  } catch (...) {  // no thread to be had
    --visitors;
    throw;
  }
  return true;
}

// ---- Browsers ----

namespace {

// Ends a page as soon as its browser says anything.
int marigold_script_watch(tcp_connection* connection, uint32_t) {
  connection->flags |= CONN_CLOSE;
  return 0;
}

// "Ack(window,number)".
void take_answer(const viewer_handle& who, const std::string& text) {
  const size_t comma = text.find(',');
  if (strncasecmp(text.c_str(), "Ack(", 4) != 0 || comma == std::string::npos) return;
  remote_viewer_confirm(who, static_cast<unsigned>(strtol(text.c_str() + comma + 1, nullptr, 10)) & 0xffff);
}

// The first frame of the input: its length, 0 when it is not complete, or -1 for one that is not allowed.
int read_frame(std::string_view input, frame_kind* kind, std::string* content) {
  constexpr size_t longest = 1019;
  if (input.size() < 2) return 0;
  *kind = static_cast<frame_kind>(input[0]);
  const auto second = static_cast<uint8_t>(input[1]);
  size_t length = second & 127, at = 2;
  if (!(second & 128) || length == 127) return -1;
  if (*kind != frame_text && *kind != frame_ping && *kind != frame_pong) return -1;
  if (length == 126) {
    if (input.size() < 4) return 0;
    length = static_cast<size_t>(static_cast<uint8_t>(input[2])) << 8 | static_cast<uint8_t>(input[3]);
    at = 4;
  }
  if (at + 4 + length > longest) return -1;
  if (input.size() < at + 4 + length) return 0;
  const std::string_view mask = input.substr(at, 4);
  content->assign(input.substr(at + 4, length));
  for (size_t i = 0; i < length; ++i) (*content)[i] ^= mask[i % 4];
  return static_cast<int>(at + 4 + length);
}

int marigold_websocket_reader(tcp_connection* connection, uint32_t event) {
  if (event != CONN_DATA || !tcp_receive(connection)) return 0;
  const viewer_handle& who = role_of(connection).who;
  tcp_stringbuffer& input = connection->input;
  for (;;) {
    frame_kind kind;
    std::string content;
    const int length = read_frame({input.data, static_cast<size_t>(input.length)}, &kind, &content);
    if (length == 0) return 0;
    if (length < 0) {
      remote_viewer_write(who, websocket_frame(frame_close, ""));
      connection->flags |= CONN_CLOSE;
      return 0;
    }
    input.consumed = length;
    tcp_connection_nextdataset(connection);
    if (kind == frame_ping) remote_viewer_write(who, websocket_frame(frame_pong, content));
    if (kind == frame_text) take_answer(who, content);
  }
}

std::string websocket_answer(std::string_view key) {
  const std::string text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  unsigned char digest[SHA_DIGEST_LENGTH];
  SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
  return base64({reinterpret_cast<const char*>(digest), sizeof digest});
}

void become(tcp_connection* connection, connection_handler handler) {
  connection->role = std::make_unique<watching>();
  connection->type = CONN_REMOTE_VIEW;
  connection->handler = handler;
}

// The header has to be out before the viewer's own line writes to the socket.
int watch(tcp_connection* connection, const http_request& request, std::unique_ptr<viewer_line> line,
          const std::string& window, connection_handler handler) {
  if (request.method == HTTP_HEAD || !tcp_flush(connection)) return 0;
  become(connection, handler);
  const command_guard guard(command_lock());
  role_of(connection).who = remote_viewer_add(request.session, std::move(line), delivery::reliable,
                                              name_of(connection->peer, connection->peer_length), window);
  if (!role_of(connection).who) connection->flags |= CONN_CLOSE;
  return 0;
}

int open_script_page(tcp_connection* connection, const http_request& request, const std::string& window) {
  http_start_reply(connection, "200 OK");
  tcp_write(connection, "Content-Type: text/html\r\n");
  tcp_write(connection, http_no_cache);
  tcp_write(connection, "Connection: Close\r\n\r\n");
  if (request.method != HTTP_HEAD) {
    tcp_write(connection,
              "<html><head>\r\n<meta http-equiv=\"Pragma\" content=\"no-cache\">\r\n</head><body "
              "bgcolor=\"#000\"><script type=\"text/javascript\">\r\nvar win='" +
                  http_script_text(window.c_str()) + "';\r\n</script>\r\n");
  }
  return watch(connection, request, std::make_unique<script_page_line>(connection->socket), window,
               marigold_script_watch);
}

int open_websocket(tcp_connection* connection, const http_request& request, const std::string& window) {
  std::string_view key = http_header_value(request.header, "Sec-WebSocket-Key");
  key = key.substr(0, key.find_first_of(" \t"));
  if (key.empty()) return 400;
  tcp_write(connection,
            "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
            "Sec-WebSocket-Accept: " +
                websocket_answer(key) + "\r\n\r\n");
  return watch(connection, request, std::make_unique<websocket_line>(connection->socket), window,
               marigold_websocket_reader);
}

}  // namespace

int httpHandleMarigold(tcp_connection* connection, http_request& request) {
  std::string text(request.rest);
  if (!http_unescape(text, true)) return 400;
  text = utf8_as_text(text);
  debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: httpHandleMarigold: %s\n",
               text.substr(0, text.find('?')).c_str());
  if (text == "stream") {
    tcp_write(connection,
              "HTTP/1.1 101 Switching Protocols\r\nUpgrade: marigold\r\nConnection: Upgrade\r\n\r\n");
    if (request.method == HTTP_HEAD || !tcp_flush(connection)) return 0;
    become(connection, marigold_stream_reader);
    connection->type = CONN_LINE_LOGIN;  // has to say who it is before long
    return 0;
  }
  static constexpr struct {
    std::string_view name;
    int (*open)(tcp_connection* connection, const http_request& request, const std::string& window);
  } kinds[] = {{"script", open_script_page}, {"websocket", open_websocket}};
  const size_t question = text.find('?');
  for (const auto& kind : kinds) {
    if (text.substr(0, question) != kind.name) continue;
    if (!request.session || !(request.session->flags & SESSION_VIEW)) {
      request.error = "This session may not do that.\r\n";
      return 403;
    }
    return kind.open(connection, request,
                     question == std::string::npos ? "default" : text.substr(question + 1));
  }
  return 404;
}
