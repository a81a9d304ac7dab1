// A connection that keeps what is written to it.
#pragma once

#include <string>
#include <utility>

#include "language/connection.h"

struct captured : tcp_connection {
  captured() { flags = CONN_CAPTURE | CONN_KEEP; }
  ~captured() { tcp_stringbuffer_free(&capture); }

  // The text since the last time.
  std::string take() {
    std::string text(capture.data ? capture.data : "", capture.length);
    capture.length = 0;
    return text;
  }
};
