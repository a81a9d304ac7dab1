// HTTP on the command port: requests, the table of paths, static files, commands for browsers.
//
// Every accepted connection speaks HTTP first. A handler may turn it into something else, such as a line
// connection. Answers are collected like command replies and leave through the connection's thread.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/export.h"

struct auth_session;
struct tcp_connection;

enum http_method { HTTP_GET = 0, HTTP_POST = 1, HTTP_HEAD = 2 };

// One complete request, as the dispatcher hands it to the handler of its path.
struct http_request {
  http_method method;
  std::string_view path;    // as sent, the query included
  std::string_view rest;    // of the path, behind what the table matched
  std::string_view header;  // request line and header lines, without the empty line
  std::string_view body;
  auth_session* session;        // null for an unknown visitor
  const char* error = nullptr;  // text for the error page, when the handler returns a status code
};

// 0 when the request is answered, else an HTTP status code for an error page.
using http_handler = int (*)(tcp_connection* connection, http_request& request);

// The value of a header line, without regard to the case of its name; empty when there is none.
std::string_view http_header_value(std::string_view header, std::string_view name);

// "%41" becomes "A", with `plus_is_blank` "+" a blank, in place. 0, or 1 for a malformed escape.
ZT_API int http_unescape(char* text, int plus_is_blank);
bool http_unescape(std::string& text, bool plus_is_blank);

// Sends an error page. 1 when the connection must be closed afterwards.
ZT_API int http_error(tcp_connection* connection, int code, const char* text, const char* path);

// A part of a reply that comes from an open file.
struct http_copy {
  int64_t bytes;  // to send, from the file's current position
  int file;       // closed when sent
  tcp_connection* connection;
};
// Sends it in its place between the texts written before and after, without holding up the caller.
ZT_API int http_copy_file(const http_copy* copy);

ZT_API int http_handle(tcp_connection* connection, uint32_t event);
