// How long a new picture of 1920 x 1080 takes until the last of it has come to a remote viewer over a local
// connection: ours, and by TigerVNC (Debian packages tigervnc-standalone-server, libx11-dev) in the same run.
// Neither viewer decodes anything; both send JPEG of much the same quality.
//
//   bench_remote_view [ROUNDS]
#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "core/lock.h"
#include "gui/input_events.h"
#include "gui/window.h"
#include "language/session.h"
#include "net/remote_packets.h"
#include "net/server.h"

#ifdef HAVE_X11
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#endif

using steady = std::chrono::steady_clock;

namespace {

constexpr int width = 1920, height = 1080;
using picture = std::vector<uint32_t>;

// Shades with some texture, as a lit body has; each number another one.
picture make_picture(int number) {
  picture pixels(size_t{width} * height);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const int a = x + number, b = y + number;
      pixels[x + size_t(y) * width] = (a * 255 / 2000) << 16 | (b * 255 / 1100) << 8 | (a * b >> 8 & 0xff);
    }
  }
  return pixels;
}

class client {
 public:
  explicit client(int port) : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in server = {};
    server.sin_family = AF_INET;
    server.sin_port = htons(static_cast<uint16_t>(port));
    server.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    for (int tries = 0; connect(socket_, reinterpret_cast<const sockaddr*>(&server), sizeof server) != 0;) {
      if (++tries == 100) fail("nobody listens");
      usleep(100000);
    }
  }
  ~client() { close(socket_); }
  client(const client&) = delete;
  client& operator=(const client&) = delete;

  void send(std::string_view bytes) const {
    if (write(socket_, bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size())) fail("write");
  }
  // Reads until nothing has come for a while. When the last of it came, and how much it was.
  std::pair<steady::time_point, size_t> read_all(int patience_ms) {
    steady::time_point last = steady::now();
    size_t bytes = 0;
    pollfd waiting = {socket_, POLLIN, 0};
    while (poll(&waiting, 1, patience_ms) > 0) {
      const ssize_t count = read(socket_, buffer_.data(), buffer_.size());
      if (count <= 0) fail("the server has gone");
      last = steady::now();
      bytes += count;
    }
    return {last, bytes};
  }

 private:
  [[noreturn]] static void fail(const char* what) {
    fprintf(stderr, "%s\n", what);
    _exit(1);
  }
  int socket_;
  std::vector<char> buffer_ = std::vector<char>(1 << 20);
};

struct contender {
  std::function<void()> prepare;
  std::function<void(const picture&)> draw;
  client* viewer;
  double best = 1e9;
  size_t bytes = 0;

  // One picture right after the other: TigerVNC uses longer pauses to send the last one again without loss.
  void run(const std::vector<picture>& pictures) {
    for (const picture& next : pictures) {
      prepare();
      const auto start = steady::now();
      draw(next);
      const auto [end, count] = viewer->read_all(60);
      if (count > 1.1 * bytes) best = 1e9;  // until now these were parts
      bytes = std::max(bytes, count);
      if (count < 0.9 * bytes) continue;
      best = std::min(best, std::chrono::duration<double, std::milli>(end - start).count());
    }
  }
};

}  // namespace

int main(int argc, char** argv) {
  const int rounds = argc > 1 ? atoi(argv[1]) : 5;
  if (tcp_init(&command_server, "127.0.0.1", 8150, 50) != 0) return 1;
  const session_ptr session = authSessionAdd("somebody", "", SESSION_VIEW);
  window* shown;
  {
    const command_guard guard(command_lock());
    input_open(session);
    shown = window_allocate("main");
    if (window_create_visual(shown) != 0 || window_resize(shown, width, height) != 0) return 1;
  }
  client viewer(command_server.port);
  viewer.send("GET /Marigold/stream HTTP/1.1\r\n\r\n");
  viewer.send(remote::packet(1, {reinterpret_cast<const char*>(session->id), sizeof session->id},
                             remote::subpacket(remote::confirmation, {"\0", 2})));
  contender ours = {[] {},
                    [&](const picture& next) {
                      const command_guard guard(command_lock());
                      ggiPutBox(shown->visual, 0, 0, width, height, next.data());
                      ggiFlush(shown->visual);
                    },
                    &viewer};
#ifdef HAVE_X11
  const std::string display = ":" + std::to_string(command_server.port),
                    port = std::to_string(command_server.port + 100);
  const pid_t server = fork();
  if (server == 0) {
    execlp("Xtigervnc", "Xtigervnc", display.c_str(), "-geometry", "1920x1080", "-depth", "24", "-rfbport",
           port.c_str(), "-localhost", "-SecurityTypes", "None", "-Log", "*:stderr:0", nullptr);
    _exit(1);
  }
  client vnc(atoi(port.c_str()));
  vnc.send("RFB 003.008\n");
  vnc.read_all(300);
  vnc.send("\1");  // no login
  vnc.read_all(300);
  vnc.send("\1");  // shared
  vnc.read_all(300);
  // Tight, JPEG of quality 77.
  vnc.send({"\2\0\0\2\0\0\0\7\377\377\377\345", 12});
  Display* const screen = XOpenDisplay(display.c_str());
  if (!screen) return 1;
  const Window root = DefaultRootWindow(screen);
  const GC context = XCreateGC(screen, root, 0, nullptr);
  contender theirs = {[&] {
                        vnc.send({"\3\1\0\0\0\0\7\200\4\70", 10});
                      },
                      [&](const picture& next) {
                        XImage* const image =
                            XCreateImage(screen, DefaultVisual(screen, 0), 24, ZPixmap, 0,
                                         reinterpret_cast<char*>(const_cast<uint32_t*>(next.data())), width,
                                         height, 32, 0);
                        XPutImage(screen, root, context, image, 0, 0, 0, 0, width, height);
                        XFlush(screen);
                        image->data = nullptr;
                        XDestroyImage(image);
                      },
                      &vnc};
#endif
  std::vector<picture> pictures;
  for (int i = 0; i < 10; ++i) pictures.push_back(make_picture(i));
  for (int i = 0; i < rounds; ++i) {
    ours.run(pictures);
#ifdef HAVE_X11
    theirs.run(pictures);
#endif
  }
  printf("ours %.1f ms, %zu bytes\n", ours.best, ours.bytes);
#ifdef HAVE_X11
  printf("TigerVNC %.1f ms, %zu bytes: ratio %.2f\n", theirs.best, theirs.bytes, ours.best / theirs.best);
  XCloseDisplay(screen);
  kill(server, SIGTERM);
  waitpid(server, nullptr, 0);
#endif
  fflush(stdout);
  _exit(0);
}
