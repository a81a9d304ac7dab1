// The position bus: running copies of the program keep the cameras of views with the same name in step.
//
// Each sends the camera of its current view as a datagram with every frame and keeps what comes in by the
// view's name; a view takes from there what its receive mask asks for. Renderer types name these functions in
// their descriptors.
#pragma once

#include <cstdint>

#include "core/export.h"

struct tcp_connection;
struct view;

// In a view's send and receive masks.
enum bus_parts : uint32_t { BUS_POSITION = 0x1, BUS_DIRECTION = 0x2, BUS_RIGHT = 0x4, BUS_DOWN = 0x8 };

// Without a port the program goes on without the bus.
ZT_API void bus_init();
ZT_API void bus_exit();
// Others to send to. 0, or 1 for an address that is none, or not among them. The command lock is free while
// the name is looked up.
ZT_API int bus_add_peer(const char* host, int port);
ZT_API int bus_remove_peer(const char* host, int port);
// The listener's handler; 1 when a camera came in. Any thread.
ZT_API int bus_haveudp(tcp_connection* listener, uint32_t event);

ZT_API void bus_send_default(view* where);
ZT_API int bus_receive_default(view* where);  // 1 when the camera changed
ZT_API void bus_send_2d(view* where);
ZT_API int bus_receive_2d(view* where);
ZT_API int bus_get_framenum(const char* name);  // of the last camera of that view; -1 without one
