#include "language/input_vars.h"

#include "core/paths.h"

input_mouse_state input_mousestate;
pointer_vars global_pointer;
event_vars global_event;
evdata_vars global_evdata;

void evdata_set(const char* scope, const char* name, const char* type, const char* parameters) {
  zt_strncpy(global_evdata.scope, scope, sizeof global_evdata.scope);
  zt_strncpy(global_evdata.name, name, sizeof global_evdata.name);
  zt_strncpy(global_evdata.type, type, sizeof global_evdata.type);
  zt_strncpy(global_evdata.parameters, parameters, sizeof global_evdata.parameters);
}
