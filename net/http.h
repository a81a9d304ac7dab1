// HTTP on the command port: requests, the table of paths, static files, commands for browsers.
//
// Every accepted connection speaks HTTP first. A handler may turn it into something else, such as a line
// connection. Answers are collected like command replies and leave through the connection's thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/export.h"

struct auth_session;
struct tcp_connection;

enum http_method { HTTP_GET = 0, HTTP_POST = 1, HTTP_HEAD = 2 };

// One complete request, as the handler of its path gets it.
struct http_request {
  http_method method = HTTP_GET;
  std::string_view path;                     // as sent, the query included
  std::string_view rest;                     // of the path, behind what the table matched
  std::string_view header;                   // request line and header lines, without the empty line
  std::string_view body;                     // of a POST request
  std::shared_ptr<auth_session> session;     // null for an unknown visitor
  const char* folder = nullptr;              // of the shared data tree, for rows that serve files
  const char* error = "Unknown error.\r\n";  // for the error page when a handler returns a status code
};

// 0 when the request is answered, else an HTTP status code for an error page.
using http_handler = int (*)(tcp_connection* connection, http_request& request);

// The handlers that the table of paths names.
int http_handle_CMD(tcp_connection* connection, http_request& request);       // one command
int http_handle_CMD_list(tcp_connection* connection, http_request& request);  // the lines of a POST body
int http_serve_file(tcp_connection* connection, http_request& request);
int httpHandleLogin(tcp_connection* connection, http_request& request);
int httpHandleMGI(tcp_connection* connection, http_request& request);  // a macro answers
int httpHandleTelnet(tcp_connection* connection, http_request& request);

// The text as it may stand in a string of a script, within a page or not: letters and digits of ASCII only.
std::string http_script_text(const char* text);

// What replies begin with. `status` is such as "200 OK".
void http_start_reply(tcp_connection* connection, const char* status);
constexpr std::string_view http_no_cache = "Cache-Control: no-cache\r\nPragma: no-cache\r\nExpires: 0\r\n";
constexpr std::string_view http_xml_declaration =
    "<?xml version=\"1.0\" encoding=\"ISO-8859-1\" standalone=\"yes\"?>\n";
// The line that gives a browser its session, or a text that is none.
void http_set_cookie(tcp_connection* connection, const char* hexid);
// "session08034=", after the command port.
std::string http_cookie_name();

// The value of the first header line of that name, without regard to case; empty when there is none.
std::string_view http_header_value(std::string_view header, std::string_view name);

// "%41" becomes "A", and "+" a blank when asked for, in place. 0, or 1 for a malformed escape.
ZT_API int http_unescape(char* text, int plus_is_blank);
bool http_unescape(std::string& text, bool plus_is_blank);  // true for success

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
