// Commands on extra fields: making, moving, copying and storing them, other names for them, and the peaks in
// their values.
#pragma once

#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, field);

ZT_API int mod_command_field_add(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_del(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_show(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_move(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_copy(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_xcopy(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_load_ascii(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_save_ascii(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_load_rbd(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_field_addlink(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_dellink(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_showlink(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_field_movelink(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_field_hatop(cmdentry* row, cmd_context* context, char* args);
