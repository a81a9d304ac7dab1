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
#include "language/command.h"

#define ZT_MODULE(kind, name)                          \
  ZT_API int mod_##kind##_##name##_init(void* handle); \
  ZT_API int mod_##kind##_##name##_exit(void* handle)

// Both functions of a module that brings a table of commands: ZT_COMMAND_MODULE(foo, commands)
#define ZT_COMMAND_MODULE(name, commands)                                               \
  int mod_command_##name##_init(void*) { return module_add_commands(#name, commands); } \
  int mod_command_##name##_exit(void*) { return command_unregister(&global_state.command, #name); }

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

inline int module_add_commands(const char* name, cmdentry* commands) {
  if (!module_matches_host()) return 1;
  return command_register(&global_state.command, name, commands, nullptr, RESOURCE_ACTIVE | RESOURCE_VISIBLE,
                          500);
}
