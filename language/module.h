// Plug-in modules: shared libraries named after what they bring.
//
// modules/command/foo.so exports mod_command_foo_init and mod_command_foo_exit, which it declares with
// ZT_MODULE(command, foo). Both take the library's handle and return 0 for success; init registers the
// module's tables, exit removes them. A module whose init fails has registered nothing: it is unloaded at
// once.
//
// A module that cannot be loaded is logged and left out. Files load in the order of their names.
#pragma once

#include "core/export.h"
#include "core/global_state.h"
#include "core/log.h"

#define ZT_MODULE(kind, name)                          \
  ZT_API int mod_##kind##_##name##_init(void* handle); \
  ZT_API int mod_##kind##_##name##_exit(void* handle)

ZT_API int module_init(const char* kind);
ZT_API int module_save_init();
ZT_API int module_command_init();
ZT_API int module_renderer_init();
ZT_API int modules_finalize();
ZT_API int modules_exit();

// The first thing that a module's init asks: was it built for this program?
inline bool module_matches_host() {
  if (global_state.interface_tag == module_interface_tag) return true;
  debug_printf(LOG_SYS_DLL, LOG_SEV_ERROR, "Module version mismatch\n");
  return false;
}
