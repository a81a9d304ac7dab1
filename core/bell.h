// Wakes the threads of connections that wait for news: a new frame, a notice.
//
//   bell_listener listener(&new_frames);
//   while (listener.wait(connection->socket, 1000) != bell_listener::client_gone) ...
#pragma once

#include <mutex>
#include <vector>

class bell {
 public:
  void ring();

 private:
  friend class bell_listener;
  std::mutex mutex_;
  std::vector<int> listeners_;  // event descriptors
};

// Hears every ring from its construction on; those between two waits count once.
class bell_listener {
 public:
  explicit bell_listener(bell* source);
  ~bell_listener();
  bell_listener(const bell_listener&) = delete;
  bell_listener& operator=(const bell_listener&) = delete;

  enum news { rang, silence, client_gone };
  // A socket of -1 stands for no client.
  news wait(int socket, int milliseconds);
  // Waits for a ring, or until one of the sockets takes something. Below 0 milliseconds mean for ever.
  void wait(const std::vector<int>& full_sockets, int milliseconds);

 private:
  bell* source_;
  int event_;
};
