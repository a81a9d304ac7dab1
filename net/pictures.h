// Pictures of views, windows and widgets for HTTP clients, as files and as endless streams.
#pragma once

struct http_request;
struct tcp_connection;

int httpHandleView(tcp_connection* connection, http_request& request);
int httpHandleWindow(tcp_connection* connection, http_request& request);
int httpHandleWidget(tcp_connection* connection, http_request& request);
