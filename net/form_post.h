// The other direction of HTTP: a form sent to another server.
#pragma once

#include <cstdint>
#include <string>

#include "core/export.h"

struct http_form_part {
  bool is_file;
  std::string name;
  std::string value;   // the text, or the path of the file to send
  int64_t length = 0;  // filled in by the writer
};

// Writes the content headers and the multipart body; the caller has written the request line and its other
// headers. 0, or 1 when a file cannot be examined: nothing is written then.
ZT_API int MirelHttpSendPostBody(int socket, int count, http_form_part* parts);
