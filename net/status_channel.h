// Programs on one network tell each other in short lines what they do, such as which study has arrived. A
// line is a datagram to a group that all of them listen to: "host process message".
#pragma once

#include <cstdint>

#include "core/export.h"

struct tcp_connection;

constexpr char status_group[] = "224.0.0.1";

// Opens both sockets of the command server. Where they cannot be had, the program goes on without the
// channel; if the command port is for this machine only, so is the channel.
void status_channel_init();

// Sockets, or -1.
ZT_API int multicast_sendsocket(int port, const char* group);
ZT_API int multicast_listen_udp(int port, const char* group);

ZT_API int multicast_send(int socket, const char* message);  // as send()
// The main thread runs this command for each line that comes, the line behind it. Empty for none.
ZT_API int multicastSetHandler(const char* prefix);
ZT_API int multicastHandleData(const char* text);
ZT_API int bus_havemcast(tcp_connection* listener, uint32_t event);
