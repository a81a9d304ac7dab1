// Notices for browser pages: the program posts them on channels, and a hidden frame of each page gets them as
// script calls.
#pragma once

#include "core/export.h"

struct http_request;
struct tcp_connection;

enum notify_channel : int { NOTIFY_WIDGETS = 0x1, NOTIFY_WINDOWS = 0x2 };

// From any thread. Names are cut to 63 characters, values to 127.
ZT_API int httpNotify(int channels, const char* name, const char* value);

int httpHandleNotify(tcp_connection* connection, http_request& request);
