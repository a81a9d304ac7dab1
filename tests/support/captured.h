// A connection that keeps what is written to it.
#pragma once

#include <string>
#include <utility>

#include "language/connection.h"

struct captured : captured_replies {
  captured() { flags |= CONN_KEEP; }

  // The text since the last time.
  std::string take() {
    std::string taken(text());
    capture.length = 0;
    return taken;
  }
};
