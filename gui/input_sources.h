// Further input devices, which scripts open, and the description of an event that scripts see below
// $root.global.event.
#pragma once

#include <cstdint>
#include <string>

#include "core/export.h"
#include "platform/gii.h"

// Stays open until the program ends.
struct inputsource {
  std::string name, help;
  gii_source* device;
};

ZT_API int inputsource_open_gii(const char* name, const char* help, const char* specification);  // 1: refused
// Null when there is none.
ZT_API const inputsource* inputsource_find_by_name(const char* name);
ZT_API const inputsource* inputsource_find_by_origin(uint32_t origin);

// `index` selects one of the valuators that an event reports; 1 when there is none of that number.
ZT_API int global_eventdesc_set(const gii_event* event, int index);
ZT_API int global_eventdesc_setcb(uint32_t reason);  // of widget_cbtype; 1 when it has no name
