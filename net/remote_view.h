// Remote view: people elsewhere see a window of the program and work in it.
//
// One thread serves all viewers, and sleeps without any. It keeps for each viewer which tile of the window it
// has or gets; what differs from the picture that was flushed last is sent, next to the pointer first. There
// are no queues: a viewer that is slow skips pictures.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/export.h"
#include "language/session.h"

// How packets reach a viewer. One thread at a time calls these; they never wait.
class viewer_line {
 public:
  virtual ~viewer_line() = default;
  // A packet about that window; `longest` is what fits into a datagram.
  virtual void send(std::string_view packet, const std::string& window, size_t longest) = 0;
  virtual void write(std::string_view) {}  // bytes as they are
  virtual bool flush() { return true; }    // false while something still waits for a slow peer
  virtual int socket() const { return -1; }
};

// By datagrams each packet is sent again until it is confirmed, at a rate that suits the way; whoever says
// nothing for long is gone.
enum class delivery { datagrams, reliable };

class viewer;
using viewer_handle = std::shared_ptr<viewer>;

// Under the command lock. Null for a session that may not watch. Without a window of that name the viewer
// sees the current one.
viewer_handle remote_viewer_add(const session_ptr& session, std::unique_ptr<viewer_line> line, delivery how,
                                const std::string& host, const std::string& window);
// Its line goes, and the keys that it holds are released. Does nothing for one that has gone.
void remote_viewer_remove(const viewer_handle& who);
// What a viewer sent: input, if its session may give any, and confirmations.
void remote_viewer_packet(const viewer_handle& who, std::string_view packet);
void remote_viewer_confirm(const viewer_handle& who, unsigned packet);
void remote_viewer_write(const viewer_handle& who, std::string_view bytes);

// Asks the viewers of a window, or all for "", to show an address in a browser's window of that name. How
// many they are. Viewers in browsers take no notice.
ZT_API int remote_view_call_url(const std::string& window, const std::string& target, const std::string& url);

// Sends a goodbye to all and ends the thread.
void remote_view_exit();
