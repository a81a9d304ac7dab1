#include "core/bell.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <system_error>

void bell::ring() {
  const std::lock_guard guard(mutex_);
  for (const int listener : listeners_) eventfd_write(listener, 1);
}

bell_listener::bell_listener(bell* source) : source_(source), event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (event_ < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
  const std::lock_guard guard(source->mutex_);
  source->listeners_.push_back(event_);
}

bell_listener::~bell_listener() {
  {
    const std::lock_guard guard(source_->mutex_);
    std::erase(source_->listeners_, event_);
  }
  close(event_);
}

void bell_listener::wait(const std::vector<int>& full_sockets, int milliseconds) {
  std::vector<pollfd> waiting = {{event_, POLLIN, 0}};
  for (const int socket : full_sockets) waiting.push_back({socket, POLLOUT, 0});
  poll(waiting.data(), waiting.size(), milliseconds);
  eventfd_t count;
  eventfd_read(event_, &count);
}

bell_listener::news bell_listener::wait(int socket, int milliseconds) {
  pollfd waiting[] = {{event_, POLLIN, 0}, {socket, POLLRDHUP, 0}};
  poll(waiting, 2, milliseconds);
  if (waiting[1].revents) return client_gone;
  eventfd_t count;
  return eventfd_read(event_, &count) == 0 ? rang : silence;
}
