// How remote viewers come: by datagrams, and by requests for "/Marigold/...".
#pragma once

#include <sys/socket.h>

#include <string_view>

struct http_request;
struct tcp_connection;

// "stream" carries packets; "websocket" and "script", which may be followed by "?" and the name of a window,
// carry script calls.
int httpHandleMarigold(tcp_connection* connection, http_request& request);

// False for a datagram that is no packet of a viewer. Never waits. All viewers are answered by one socket,
// which the listener's role keeps.
bool remote_view_datagram(tcp_connection* listener, std::string_view datagram, const sockaddr_storage& peer,
                          socklen_t length);
