// Input: events, the devices that send them, and the stems in which they wait to be read.
//
// A stem collects the events of its sources. A source is one device; its origin is a number that tells its
// events apart and is never used again. Any thread may send, wait, read and wake.
#pragma once

#include <sys/time.h>

#include <cstdint>

#include "core/export.h"

enum gii_event_type : uint8_t {
  evNothing,
  evCommand,
  evInformation,
  evKeyPress = 5,
  evKeyRelease,
  evKeyRepeat,
  evPtrRelative,
  evPtrAbsolute,
  evPtrButtonPress,
  evPtrButtonRelease,
  evValRelative,
  evValAbsolute,
  evLibrary,  // from the window manager
};
constexpr uint32_t gii_mask(gii_event_type type) { return 1u << type; }

// The layouts below are those in which events travel to and from remote viewers.
struct gii_any_event {
  uint8_t size;
  gii_event_type type;
  int16_t error;
  uint32_t origin, target;
  uint32_t seconds, microseconds;  // time of day
};

enum gii_command_code : uint32_t {
  GII_MODE_REQUEST = 4,  // the user changed the size of a window
  GII_TIMER = 0x80000001,
  GII_POINTER_RESTS = 0x80776901,  // for half a second
  GII_POINTER_LEFT,                // the window
};
struct gii_command_event {
  gii_any_event any;
  uint32_t code;
  union {
    struct {
      uint32_t zero;
      int32_t id;
      double time;  // seconds since program start
    } timer;
    struct {
      int32_t width, height;
    } mode;
  };
};

constexpr uint32_t gii_no_key = 0xe000;
constexpr uint32_t gii_escape = 27;
enum gii_symbol : uint32_t {
  GII_BACKSPACE = 8,
  GII_TAB = 9,
  GII_ENTER = 13,
  GII_DELETE = 127,
  GII_INSERT = 0xe022,
  GII_UP = 0xe032,
  GII_DOWN,
  GII_LEFT,
  GII_RIGHT,
  GII_PAGE_UP,
  GII_PAGE_DOWN,
  GII_HOME,
  GII_END,
};
struct gii_key_event {
  gii_any_event any;
  uint32_t modifiers;
  uint32_t symbol;  // what the key means now: a character or a function
  uint32_t label;   // what is printed on it; 0xe300 on: a modifier key
  uint32_t button;
};
struct gii_pointer_event {
  gii_any_event any;
  int32_t x, y, z, wheel;
};
struct gii_button_event {
  gii_any_event any;
  uint32_t button;  // 1 left, 2 right, 3 middle
};
struct gii_valuator_event {
  gii_any_event any;
  uint32_t first, count;
  int32_t value[32];
};

enum gii_window_event : uint32_t {
  GII_CLOSE_REQUEST = 1,
  GII_CLIPBOARD_LOST = 3,
  GII_CLIPBOARD_CHANGED,
  GII_SELECTION_LOST,
  GII_SELECTION_CHANGED,
};
struct gii_library_event {
  gii_any_event any;
  uint32_t code;
};

union gii_event {
  gii_any_event any;
  gii_command_event command;
  gii_key_event key;
  gii_pointer_event pointer;
  gii_button_event button;
  gii_valuator_event valuator;
  gii_library_event library;
  uint8_t bytes[248];
};
static_assert(sizeof(gii_any_event) == 20 && sizeof(gii_command_event) == 40 && sizeof(gii_key_event) == 36 &&
              sizeof(gii_pointer_event) == 36 && sizeof(gii_button_event) == 24 && sizeof(gii_event) == 248);

// An event of that type that happens now, all else zero.
ZT_API gii_event gii_new_event(gii_event_type type, uint32_t origin);

struct gii_valuator_info {
  uint32_t number;
  char longname[75];
  char shortname[5];
  int32_t minimum, center, maximum;
  uint32_t physical_type;
  int32_t add, multiply, divide, shift;  // to SI units
};
struct gii_device_info {
  char name[32];
  uint32_t vendor_id, product_id;
  uint32_t event_mask;
  uint32_t registers, valuators, buttons;
};

struct gg_stem;
struct gii_source;

ZT_API gg_stem* ggNewStem();
ZT_API void ggDelStem(gg_stem* stem);  // ends its sources, too

// A device of the kernel by its path, such as "/dev/input/event7", or "test:N": one with N valuators, for
// giiSend. Null for what is unknown.
ZT_API gii_source* giiOpen(gg_stem* stem, const char* specification);
ZT_API void giiClose(gii_source* source);
ZT_API uint32_t giiGetOrigin(const gii_source* source);
ZT_API const gii_device_info* giiQueryDeviceInfo(const gii_source* source);
ZT_API const gii_valuator_info* giiQueryValInfo(const gii_source* source, uint32_t number);

// Puts an event of this source into its stem. Pointer moves are dropped when too much waits.
ZT_API void giiSend(gii_source* source, const gii_event* event);
// Waits until an event of the mask is there, at most that long (null: for ever). The types that wait; 0 after
// the time or a wake-up.
ZT_API uint32_t giiEventPoll(gg_stem* stem, uint32_t mask, const timeval* timeout);
// Takes the oldest event of the mask: its size, or 0 when there is none. Never waits.
ZT_API int giiEventRead(gg_stem* stem, gii_event* event, uint32_t mask);
// Ends the wait that goes on, or else the next one.
ZT_API void giiWake(gg_stem* stem);
