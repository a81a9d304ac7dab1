// Static files of the shared data tree.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "core/descriptor.h"
#include "core/log.h"
#include "core/paths.h"
#include "language/reply.h"
#include "language/session.h"
#include "net/http.h"

static const char* mime_type(const std::string& path, std::string_view header) {
  static const struct {
    std::string_view ending;
    const char* type;
  } types[] = {
      {".html", "text/html"},
      {".htm", "text/html"},
      {".css", "text/css"},
      {".xhtml", "application/xhtml+xml"},
      {".png", "image/png"},
      {".gif", "image/gif"},
      {".jpeg", "image/jpeg"},
      {".jpg", "image/jpeg"},
      {".ogv", "video/ogg"},
      {".mpg", "video/mpeg"},
      {".mp4", "video/mp4"},
      {".marigold", "application/x-marigold-link"},
      {".tarigold", "application/x-tarigold-link"},
      {".js", "application/javascript"},
  };
  for (const auto& row : types) {
    if (!path.ends_with(row.ending)) continue;
    const std::string accepted(http_header_value(header, "Accept"));
    const bool too_new = row.ending == ".xhtml" && !zt_strcasestr(accepted.c_str(), row.type);
    return too_new ? "text/html" : row.type;
  }
  return "application/octet-stream";
}

// The open file, or -1 with the status code and text of the failure.
static int open_for_reading(std::string& path, struct stat* status, int* code, const char** error) {
  int file = open_path(path.c_str());
  if (file < 0) {
    debug_printf(LOG_SYS_NETWORK, LOG_SEV_DEBUG, "HTTP: Not found: '%s'\n", path.c_str());
    *code = 404;
    *error = "File not found.\r\n";
    return -1;
  }
  *code = 403;
  *error = "File not a regular file.\r\n";
  if (fstat(file, status) != 0) {
    *error = "File cannot be stat()ed.\r\n";
  } else if (S_ISREG(status->st_mode)) {
    return file;
  } else if (S_ISDIR(status->st_mode) && path.ends_with('/')) {
    close(file);
    path += "index.html";
    file = open_path(path.c_str());
    if (file < 0) {
      *code = 404;
      *error = "No index file found.\r\n";
      return -1;
    }
    if (fstat(file, status) == 0 && S_ISREG(status->st_mode)) return file;
    *error = "Index File cannot be stat()ed or not regular file.\r\n";
  }
  close(file);
  return -1;
}

// A site's own folder hides no pages but those that it holds.
static std::string find_page(const std::string& folder, const std::string& rest) {
  const std::string name = folder + "/" + rest;
  std::string path;
  if (name.ends_with('/')) path = find_installed_file(name + "index.html");
  if (path.empty()) path = find_installed_file(name);
  return path.empty() ? find_installed_file(folder) + "/" + rest : path;
}

int http_serve_file(tcp_connection* connection, http_request& request) {
  if (find_installed_file(request.folder).empty()) return 404;
  std::string path(request.rest.substr(0, request.rest.find('?')));
  if (!http_unescape(path, true)) {
    request.error = "Unable to unescape URI.\r\n";
    return 400;
  }
  if (path.find("..") != std::string::npos) {
    request.error = "Relative path in URI. Cracking attempt?\r\n";
    return 400;
  }
  path = find_page(request.folder, path);
  struct stat status;
  int code;
  const int file = open_for_reading(path, &status, &code, &request.error);
  if (file < 0) return code;
  http_start_reply(connection, "200 OK");
  if (request.session) http_set_cookie(connection, request.session->hexid);
  tcp_printf(connection, "Content-Length: %lld\r\nContent-Type: %s\r\n\r\n",
             static_cast<long long>(status.st_size), mime_type(path, request.header));
  const http_copy copy = {request.method == HTTP_HEAD ? 0 : status.st_size, file, connection};
  return http_copy_file(&copy);
}
