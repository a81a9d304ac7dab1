// Input for the event loop: devices, events that scripts make, texts for other programs, fonts.
#include <strings.h>

#include <iterator>

#include "commands/command_call.h"
#include "commands/handlers.h"
#include "commands/object_references.h"
#include "core/global_state.h"
#include "core/tokenise.h"
#include "gui/event_loop.h"
#include "gui/font.h"
#include "gui/input_events.h"
#include "gui/input_sources.h"
#include "gui/window.h"
#include "language/bindings.h"
#include "language/results.h"
#include "platform/ggiwmh.h"
#include "view/view.h"

namespace {

int refuse(command_call& call, int parameter, const char* what) {
  call.number_from(parameter + 1);
  return call.invalid(what);
}

// ---- EVENT_INJECT ----

enum class values { key, button, position, motion, release_all, map };

// A word is the first type with which it shares that many letters.
const struct injected {
  const char* name;
  size_t letters;
  values follow;
  gii_event_type first;
  gii_event_type second = evNothing;
} injections[] = {
    {"KPRESS", 2, values::key, evKeyPress},
    {"KRELEASE", 4, values::key, evKeyRelease},
    {"KREPEAT", 4, values::key, evKeyRepeat},
    {"KCLICK", 2, values::key, evKeyPress, evKeyRelease},
    {"MPRESS", 2, values::button, evPtrButtonPress},
    {"MCLICK", 2, values::button, evPtrButtonPress, evPtrButtonRelease},
    {"MRELEASE", 5, values::button, evPtrButtonRelease},
    {"MMOVE", 3, values::position, evPtrAbsolute},
    {"MABS", 2, values::position, evPtrAbsolute},
    {"MRELATIVE", 5, values::motion, evPtrRelative},
    {"MRESET", 4, values::release_all, evPtrButtonRelease},
    {"MMAP", 3, values::map, evPtrButtonRelease},
};

// Where the event comes from, and what to add to positions.
struct event_place {
  uint32_t origin = 0;
  int32_t x = 0, y = 0;
};

event_place read_place(command_call& call) {
  event_place place;
  while (const char option = call.option("vw")) {
    const window* from = nullptr;
    if (option == 'v') {
      view* shown = nullptr;
      if (parse_getview(call.cursor(), &shown) != 0 || !shown)
        return refuse(call, 1, "View not found"), place;
      if (!shown->window) return refuse(call, 1, "View not mapped to a window"), place;
      place.x = shown->x;
      place.y = shown->y;
      from = shown->window;
    } else {
      window* given = nullptr;
      if (parse_getwindow(call.cursor(), &given) != 0 || !given)
        return refuse(call, 1, "Window not found"), place;
      place.x = place.y = 0;
      from = given;
    }
    place.origin = window_get_origin(from);
  }
  return place;
}

// The numbers that follow, as many as there are.
template <class Number>
void read_numbers(command_call& call, std::initializer_list<Number*> to) {
  for (Number* each : to) {
    int32_t number;
    if (parse_getsint(call.cursor(), &number) != 0) return;
    *each = static_cast<Number>(number);
  }
}

// 1 for left, 2 for right, 3 for middle; 0 for another word.
uint32_t read_button(command_call& call) {
  const std::string word = call.next_word(127).value_or("");
  switch (word.empty() ? 0 : word[0] | 0x20) {
    case 'l':
      return 1;
    case 'r':
      return 2;
    case 'm':
      return 3;
    default:
      return 0;
  }
}

bool read_button_map(command_call& call) {
  static const char* const problems[] = {"map-l=l/m/r", "map-m=l/m/r", "map-r=l/m/r"};
  uint32_t map[3];
  for (size_t i = 0; i < std::size(map); ++i) {
    map[i] = read_button(call);
    if (!map[i]) return refuse(call, 2, problems[i]), false;
  }
  std::copy(std::begin(map), std::end(map), input_mouse_buttonmap);
  return true;
}

}  // namespace

int tcp_cmd_event_inject(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([opts] type [typeopts])");
  const event_place place = read_place(call);
  call.number_from(1);
  const std::string word = call.word(127, "type");
  if (call.answered()) return 0;
  const auto* const type = std::find_if(
      std::begin(injections), std::end(injections),
      [&](const injected& each) { return strncasecmp(word.c_str(), each.name, each.letters) == 0; });
  if (type == std::end(injections)) return call.invalid("type");

  queued_event queued = {gii_new_event(type->first, place.origin), context->session};
  gii_event& event = queued.event;
  switch (type->follow) {
    case values::key:
      event.key.symbol = event.key.label = event.key.button = any_key;
      read_numbers(call, {&event.key.symbol, &event.key.label, &event.key.button});
      break;
    case values::button:
      event.button.button = read_button(call);
      if (!event.button.button) return refuse(call, 2, "button=l/m/r");
      break;
    case values::position:
    case values::motion:
      read_numbers(call, {&event.pointer.x, &event.pointer.y, &event.pointer.z, &event.pointer.wheel});
      if (type->follow == values::motion) break;
      event.pointer.x = static_cast<int32_t>(int64_t{event.pointer.x} + place.x);
      event.pointer.y = static_cast<int32_t>(int64_t{event.pointer.y} + place.y);
      break;
    case values::map:
      if (!read_button_map(call)) return 0;
      [[fallthrough]];
    case values::release_all:
      for (const uint32_t button : {1, 3, 2}) {
        event.button.button = button;
        accept_input_enqueue_event(&queued);
      }
      return call.ok();
  }
  if (accept_input_enqueue_event(&queued) != 0) return call.fail("Event queue full.");
  if (type->second != evNothing) {
    event.any.type = type->second;
    if (accept_input_enqueue_event(&queued) != 0) return call.fail("Event queue full.");
  }
  return call.ok();
}

int tcp_cmd_getinput(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "([wait])", command_call::optional);
  if (call.answered()) return 0;
  uint32_t wait = 0;
  if (args) parse_getuint(call.cursor(), &wait);
  rc_set_int(context, -1);
  rc_set_int(context, run_input_pass(wait != 0) != 0);
  return call.ok();
}

// ---- Devices ----

int tcp_cmd_input_add(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name helptext inputspec)");
  const std::string name = call.word(127, "name");
  const auto help = call.next_text(511);
  if (!help && !call.answered()) return refuse(call, 2, "help text");
  call.number_from(3);
  const std::string specification = call.word(1023, "inputspec");
  if (call.answered()) return 0;
  const bool added = inputsource_open_gii(name.c_str(), help->c_str(), specification.c_str()) == 0;
  return added ? call.ok() : call.fail("Error adding source");
}

int tcp_cmd_input_del(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name)");
  call.word(127, "name");
  return call.answered() ? 0 : call.fail("Error removing source");  // they stay open
}

// ---- Texts for other programs ----

static int set_clipboard(command_call& call, ggi_clipboard which) {
  const std::string text = call.word(10239, "content");
  if (call.answered()) return 0;
  const window* const from = window_get_current();
  ggiWmhClipboardAdd(from ? from->visual : nullptr, which, text.c_str());
  return call.ok();
}

int tcp_cmd_selection_set(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(text)");
  return set_clipboard(call, GGI_WMH_SELECTION);
}

int tcp_cmd_clipboard_set(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(text)");
  return set_clipboard(call, GGI_WMH_CLIPBOARD);
}

// ---- What is bound to keys and the mouse ----

int tcp_cmd_allow(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(KEY|MOUSE)");
  const std::string subsystem = call.word(127, "Error parsing subsystem ID.");
  if (call.answered()) return 0;
  const bool keys = strcasecmp(subsystem.c_str(), "KEY") == 0;
  if (!keys && strcasecmp(subsystem.c_str(), "MOUSE") != 0) return call.invalid("Unknown subsystem.");
  call.number_from(1);
  if (!keys) {
    const std::string name = call.word(63, "No valid name");
    const uint32_t on = call.uint_in(0, 1, "(on/off:0/1)");
    return call.answered()
               ? 0
               : call.elements(mouse_allow(&global_state.mouse, name.c_str(), static_cast<int>(on)));
  }
  uint32_t key = any_key;
  char* const rest = call.rest();
  if (rest && *rest == '*') {
    ++*call.cursor();
    call.number_from(2);
  } else {
    key = call.uint_in(0, UINT32_MAX, "No valid keycode");
  }
  const uint32_t on = call.uint_in(0, 1, "May only turn key on or off (0/1)");
  return call.answered() ? 0 : call.elements(keys_allow(&global_state.key, key, static_cast<int>(on)));
}

int cmd_font_load_ttf(cmdentry* row, cmd_context* context, char* args) {
  command_call call(row, context, args, "(name path px py)");
  const std::string name = call.word(63, "name");
  const std::string path = call.file("path");
  const int32_t width = call.int_in(0, INT32_MAX, "px");
  const int32_t height = call.int_in(0, INT32_MAX, "py");
  if (call.answered()) return 0;
  font* const loaded = font_load_ttf(name.c_str(), path.c_str(), width, height);
  if (!loaded) return call.fail("Error loading font");
  font_register(loaded);
  return call.ok();
}
