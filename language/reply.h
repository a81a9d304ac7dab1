// Replies: free text with tcp_printf, coded lines with tcp_sayerror.
//
// Both append to a connection. What goes to a network client is collected in the connection's output buffer
// and sent by its own thread once the command lock is free, so a client that does not read holds up nobody.
#pragma once

#include <cstdarg>
#include <string_view>

#include "core/export.h"
#include "core/log.h"

struct cmd_context;
struct tcp_connection;

struct tcp_stringbuffer {
  char* data;
  int capacity;
  int length;
  int consumed;  // prefix that the owner has finished with
};

ZT_API int tcp_stringbuffer_alloc(tcp_stringbuffer* buffer);
ZT_API int tcp_stringbuffer_alloc_null(tcp_stringbuffer* buffer);
ZT_API void tcp_stringbuffer_free(tcp_stringbuffer* buffer);
ZT_API int tcp_stringbuffer_enlarge_to_hold(tcp_stringbuffer* buffer, int more);
ZT_API int tcp_stringbuffer_enlarge_if_full(tcp_stringbuffer* buffer);
ZT_API int tcp_stringbuffer_nextdataset(tcp_stringbuffer* buffer);

// The length that the text has before it is cut to 4095 characters; -1 when the connection is null or
// discards.
ZT_API int tcp_vprintf(tcp_connection* connection, const char* format, va_list arguments);
ZT_API int tcp_printf(tcp_connection* connection, const char* format, ...) ZT_PRINTF(2, 3);
// Text or bytes as they are, of any length.
int tcp_write(tcp_connection* connection, std::string_view text);

enum reply_code {
  REPLY_OK = 301,
  REPLY_OK_TEXT = 303,        // text
  REPLY_ELEMENTS = 304,       // int
  REPLY_VOXELS = 305,         // int
  REPLY_COLOR = 306,          // pointer to three uint16_t
  REPLY_NEW_INT = 307,        // int
  REPLY_NEW_DOUBLE = 308,     // double
  REPLY_NEW_VECTOR = 309,     // pointer to three doubles
  REPLY_FORBIDDEN = 403,      // text
  REPLY_USAGE = 501,          // command name, synopsis
  REPLY_NO_PARAMETERS = 502,  // command name
  REPLY_ILLEGAL = 503,
  REPLY_ERROR = 504,      // text
  REPLY_UNKNOWN = 505,    // command line
  REPLY_PARAMETER = 506,  // int number, text
  REPLY_BITS = 507,       // int number, text, table of bit names
  REPLY_NEED_CLASS = 550,
  REPLY_NEED_DEPTH = 551,
  REPLY_NEED_GREY = 552,
  REPLY_NEED_VIEW = 555,
  REPLY_NEED_RENDERER = 560,
  REPLY_NEED_VOLUME = 570,
  REPLY_NEED_ANY_VOLUME = 571,
  REPLY_AUTH_UNKNOWN = 590,
  REPLY_AUTH_FAILED = 591,
};
ZT_API int tcp_sayerror(cmd_context* context, int code, ...);
