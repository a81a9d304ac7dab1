// Command handlers that show or change one value, which the row of the command table names.
//
// With offset -1 the row's value is the value's address. Otherwise it is the address of a pointer to an
// object, read at each call, and the value lies that many bytes into the object: a row bound to `curview`
// always edits the view that is current.
#pragma once

#include "language/command.h"

ZT_API int tcp_cmd_bool(cmdentry* row, cmd_context* context, char* args);     // int32_t, 0 or 1
ZT_API int tcp_cmd_integer(cmdentry* row, cmd_context* context, char* args);  // int32_t
ZT_API int tcp_cmd_bits(cmdentry* row, cmd_context* context, char* args);     // int32_t, a mask
ZT_API int tcp_cmd_double(cmdentry* row, cmd_context* context, char* args);
ZT_API int tcp_cmd_color(cmdentry* row, cmd_context* context, char* args);    // ggi_color without its alpha
ZT_API int tcp_cmd_color_a(cmdentry* row, cmd_context* context, char* args);  // ggi_color
ZT_API int tcp_cmd_vector(cmdentry* row, cmd_context* context, char* args);   // three doubles
