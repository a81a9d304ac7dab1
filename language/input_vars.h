// What scripts read below $root.global about input: the pointer, the current input event, and the event that
// runs a row of an event table.
//
// The event loop, the mouse bindings, the input devices and the timers fill these records under the command
// lock; the variables show them as they are.
#pragma once

#include <cstdint>

#include "core/export.h"

struct window;

constexpr int32_t pointer_unknown = INT32_MIN + 1;

struct input_point {
  int32_t x = 0, y = 0;
};

// Where the pointer is, as the event loop keeps it.
struct input_mouse_state {
  window* within = nullptr;  // of the last pointer event
  input_point relative;
  input_point absolute = {pointer_unknown, pointer_unknown};  // in the window
  input_point view = {pointer_unknown, pointer_unknown};      // in the view's picture
  input_point wheel;
};
ZT_API input_mouse_state input_mousestate;

// What is under the pointer: $root.global.pointer. -1 means none or unknown.
struct pointer_vars {
  struct {
    int32_t x = -1, y = -1, z = -1;
    char name[32] = "";  // the volume
    int32_t norm = -1, class_value = -1, depth = -1;
  } voxel;
  double basecoord[3] = {}, midcoord[3] = {}, coord[3] = {}, glob01[3] = {};
  struct {
    int32_t x = 0, y = 0;
    double depth = -1;
    int32_t r = 0, g = 0, b = 0;  // 16 bits a channel
  } pixel;
  // The mouse event that was saved last; its view position is the pixel.
  int32_t met = 0, buttonnum = 0, buttonstate = 0, modstate = 0;
  input_point window, absolute, relative, wheel;
};
ZT_API pointer_vars global_pointer;

// The current input event: $root.global.event.
struct event_vars {
  char type[32] = "";
  int32_t modifiers = 0;
  char cbtype[32] = "";  // of a widget's callback
  struct {
    char name[128] = "";
    int32_t vendor_id = 0, product_id = 0, num_registers = 0, num_valuators = 0, num_buttons = 0;
  } device;
  struct {
    int32_t sym = 0, label = 0, button = 0, modifiers = 0;
  } key;
  struct {
    int32_t x = 0, y = 0, z = 0, wheel = 0;
  } pmove;
  int32_t pbutton = 0;
  struct {
    int32_t number = 0, value = 0;
    double SI_value = 0;
    char name[128] = "", shortname[32] = "", phystype[32] = "";
    int32_t min = 0, max = 0, center = 0;
  } valuator;
  struct {
    int32_t id = 0, actnum = 0;
    double sincelast = 0, interval = 0;  // seconds
  } timer;
  struct {
    char type[32] = "", oid[64] = "", name[32] = "", content[1024] = "";
  } drag;
};
ZT_API event_vars global_event;

// What ran a row of an event table: $root.global.evdata. Filled before the row's command runs.
struct evdata_vars {
  char scope[32] = "";  // "WINDOW", "GLOBAL"
  char name[32] = "";   // of the window or user
  char type[32] = "";   // "RESIZE", "LOGIN"
  char parameters[1024] = "";
};
ZT_API evdata_vars global_evdata;
ZT_API void evdata_set(const char* scope, const char* name, const char* type, const char* parameters);
