// Pictures of views and windows for HTTP clients, as files and as endless streams.
#pragma once

struct http_request;
struct tcp_connection;

int httpHandleView(tcp_connection* connection, http_request& request);
int httpHandleWindow(tcp_connection* connection, http_request& request);

// The main thread has finished a frame: streams look for pictures that changed.
void http_frame_drawn();
// For other threads: lets the frame begin that shows what earlier commands changed. Takes the command lock.
void wait_for_due_frame();
