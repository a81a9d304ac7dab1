// Names and ports to socket addresses.
#pragma once

#include <netdb.h>

#include <string>

// What getaddrinfo finds, for a range-based loop. A null host is any address with AI_PASSIVE.
class resolved_addresses {
 public:
  resolved_addresses(const char* host, int port, int socket_type, int flags = 0, int family = AF_UNSPEC) {
    addrinfo hints = {};
    hints.ai_family = family;
    hints.ai_socktype = socket_type;
    hints.ai_flags = flags;
    if (getaddrinfo(host, std::to_string(port).c_str(), &hints, &first_) != 0) first_ = nullptr;
  }
  ~resolved_addresses() {
    if (first_) freeaddrinfo(first_);
  }
  resolved_addresses(const resolved_addresses&) = delete;
  resolved_addresses& operator=(const resolved_addresses&) = delete;

  struct iterator {
    const addrinfo* at;
    const addrinfo& operator*() const { return *at; }
    iterator& operator++() {
      at = at->ai_next;
      return *this;
    }
    bool operator!=(const iterator& other) const { return at != other.at; }
  };
  iterator begin() const { return {first_}; }
  iterator end() const { return {nullptr}; }
  bool empty() const { return !first_; }

 private:
  addrinfo* first_ = nullptr;
};
