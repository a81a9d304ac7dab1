#include "gui/input_sources.h"

#include <cmath>
#include <deque>
#include <iterator>

#include "core/paths.h"
#include "gui/input_events.h"
#include "gui/widgets/widget.h"
#include "language/input_vars.h"

namespace {

std::deque<inputsource> sources;  // the newest first

template <size_t Size>
void copy_text(char (&to)[Size], const char* from) {
  zt_strncpy(to, from, Size);
}

template <class Condition>
const inputsource* find_source(Condition fits) {
  for (const inputsource& source : sources) {
    if (fits(source)) return &source;
  }
  return nullptr;
}

void describe_device(const gii_device_info& info) {
  auto& device = global_event.device;
  copy_text(device.name, info.name);
  device.vendor_id = static_cast<int32_t>(info.vendor_id);
  device.product_id = static_cast<int32_t>(info.product_id);
  device.num_registers = static_cast<int32_t>(info.registers);
  device.num_valuators = static_cast<int32_t>(info.valuators);
  device.num_buttons = static_cast<int32_t>(info.buttons);
}

void describe_key(const gii_event& event) {
  const gii_key_event& key = event.key;
  global_event.key = {static_cast<int32_t>(key.symbol), static_cast<int32_t>(key.label),
                      static_cast<int32_t>(key.button), static_cast<int32_t>(key.modifiers)};
}

void describe_move(const gii_event& event) {
  const gii_pointer_event& moved = event.pointer;
  global_event.pmove = {moved.x, moved.y, moved.z, moved.wheel};
}

void describe_button(const gii_event& event) {
  global_event.pbutton = static_cast<int32_t>(event.button.button);
}

const char* physical_type(uint32_t code) {
  static const char* const names[] = {"Unknown", "time",        "frequency", "length",   "velocity", "accel",
                                      "angle",   "angvelocity", "angaccel",  "area",     "volume",   "mass",
                                      "force",   "pressure",    "torque",    "energy",   "power",    "temp",
                                      "current", "voltage",     "resist",    "capacity", "induct"};
  return names[code < std::size(names) ? code : 0];
}

void describe_valuator(const gii_valuator_event& event, int index, const gii_source* device) {
  auto& shown = global_event.valuator;
  shown = {};
  shown.number = static_cast<int32_t>(event.first) + index;
  shown.value = event.value[index];
  copy_text(shown.phystype, physical_type(0));
  const gii_valuator_info* const info =
      device ? giiQueryValInfo(device, static_cast<uint32_t>(shown.number)) : nullptr;
  if (!info) return;
  copy_text(shown.name, info->longname);
  copy_text(shown.shortname, info->shortname);
  copy_text(shown.phystype, physical_type(info->physical_type));
  shown.min = info->minimum;
  shown.max = info->maximum;
  shown.center = info->center;
  if (info->divide == 0) return;
  shown.SI_value =
      std::ldexp((double{1} * shown.value + info->add) * info->multiply / info->divide, info->shift);
}

const struct {
  gii_event_type type;
  const char* name;
  void (*describe)(const gii_event& event);  // null for valuators
} event_types[] = {
    {evKeyPress, "KeyPress", describe_key},
    {evKeyRelease, "KeyRelease", describe_key},
    {evKeyRepeat, "KeyRepeat", describe_key},
    {evPtrRelative, "PtrRel", describe_move},
    {evPtrAbsolute, "PtrAbs", describe_move},
    {evPtrButtonPress, "PtrPress", describe_button},
    {evPtrButtonRelease, "PtrRelease", describe_button},
    {evValRelative, "ValRel", nullptr},
    {evValAbsolute, "ValAbs", nullptr},
};

}  // namespace

int inputsource_open_gii(const char* name, const char* help, const char* specification) {
  gii_source* const device = input_stem() ? giiOpen(input_stem(), specification) : nullptr;
  if (!device) return 1;
  sources.push_front({name, help, device});
  return 0;
}

const inputsource* inputsource_find_by_name(const char* name) {
  return find_source([&](const inputsource& source) { return source.name == name; });
}

const inputsource* inputsource_find_by_origin(uint32_t origin) {
  return find_source([&](const inputsource& source) { return giiGetOrigin(source.device) == origin; });
}

void input_sources_forget() { sources.clear(); }

int global_eventdesc_set(const gii_event* event, int index) {
  const inputsource* const source = inputsource_find_by_origin(event->any.origin);
  if (source) describe_device(*giiQueryDeviceInfo(source->device));
  for (const auto& row : event_types) {
    if (row.type != event->any.type) continue;
    copy_text(global_event.type, row.name);
    if (row.describe) {
      row.describe(*event);
      return 0;
    }
    const gii_valuator_event& valuators = event->valuator;
    const auto count = std::min<size_t>(valuators.count, std::size(valuators.value));
    if (index < 0 || static_cast<size_t>(index) >= count) return 1;
    describe_valuator(valuators, index, source ? source->device : nullptr);
    return 0;
  }
  copy_text(global_event.type, "Unknown");
  return 0;
}

int global_eventdesc_setcb(uint32_t reason) {
  const char* const name = widgetCbtypeToString(reason);
  if (!name) return 1;
  copy_text(global_event.cbtype, name);
  return 0;
}
