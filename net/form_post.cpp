#include "net/form_post.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "core/descriptor.h"
#include "core/dicom_uid.h"

// Names stand between double quotes in a header line.
static std::string quoted(std::string_view name) {
  std::string text = "\"";
  for (const char c : name) {
    switch (c) {
      case '"':
        text += "%22";
        break;
      case '\r':
        text += "%0D";
        break;
      case '\n':
        text += "%0A";
        break;
      default:
        text += c;
    }
  }
  return text + "\"";
}

static std::string part_header(const http_form_part& part, const std::string& boundary) {
  std::string header = "\r\n--" + boundary + "\r\nContent-Disposition: form-data; name=" + quoted(part.name);
  if (part.is_file) {
    const size_t slash = part.value.rfind('/');
    const std::string file = slash == std::string::npos ? "unknown.txt" : part.value.substr(slash + 1);
    header += "; filename=" + quoted(file) + "\r\nContent-Type: application/octet-stream";
  }
  return header + "\r\n\r\n";
}

// Exactly `length` bytes, as announced: what the file no longer has is sent as zeros.
static void send_file(int socket, const char* path, int64_t length) {
  const int file = open_path(path);
  char block[65536];
  while (length > 0) {
    const auto wanted = static_cast<size_t>(std::min<int64_t>(length, sizeof block));
    const ssize_t got = file < 0 ? 0 : read(file, block, wanted);
    const size_t count = got > 0 ? static_cast<size_t>(got) : wanted;
    if (got <= 0) std::fill_n(block, wanted, 0);
    if (write_descriptor(socket, {block, count}) < count) break;
    length -= static_cast<int64_t>(count);
  }
  if (file >= 0) close(file);
}

int MirelHttpSendPostBody(int socket, int count, http_form_part* parts) {
  const std::string boundary = std::string("I-Mirel-") + oid_get_new_instance_id() + "-Mirel-I";
  const std::string end = "\r\n--" + boundary + "--\r\n";
  std::vector<std::string> headers;
  // The first line end closes the header block and does not count.
  int64_t length = static_cast<int64_t>(end.size()) - 2;
  for (int i = 0; i < count; ++i) {
    http_form_part& part = parts[i];
    part.length = static_cast<int64_t>(part.value.size());
    if (part.is_file) {
      struct stat status;
      if (stat(part.value.c_str(), &status) != 0) return 1;
      part.length = status.st_size;
    }
    headers.push_back(part_header(part, boundary));
    length += static_cast<int64_t>(headers.back().size()) + part.length;
  }
  write_descriptor(socket, "Content-Type: multipart/form-data; boundary=" + boundary +
                               "\r\nContent-Length: " + std::to_string(length) + "\r\n");
  for (int i = 0; i < count; ++i) {
    write_descriptor(socket, headers[i]);
    if (parts[i].is_file) {
      send_file(socket, parts[i].value.c_str(), parts[i].length);
    } else {
      write_descriptor(socket, parts[i].value);
    }
  }
  write_descriptor(socket, end);
  return 0;
}
