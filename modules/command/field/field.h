// Commands on extra fields: making, moving, copying and storing them, other names for them, and the peaks in
// their values.
#pragma once

#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, field);

// fields.cpp
command_function mod_command_field_add, mod_command_field_del, mod_command_field_show, mod_command_field_move,
    mod_command_field_copy, mod_command_field_xcopy, mod_command_field_load_ascii,
    mod_command_field_save_ascii, mod_command_field_load_rbd;
// links.cpp
command_function mod_command_field_addlink, mod_command_field_dellink, mod_command_field_showlink,
    mod_command_field_movelink;
// hats.cpp
command_function mod_command_field_hatop;
