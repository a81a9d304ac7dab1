// Pictures of views and windows for HTTP clients, as files and as endless streams.
#pragma once

struct http_request;
struct tcp_connection;

int httpHandleView(tcp_connection* connection, http_request& request);
int httpHandleWindow(tcp_connection* connection, http_request& request);
