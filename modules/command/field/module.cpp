#include "modules/command/field/field.h"

static cmdentry commands[] = {
    {"FIELD_ADD", "Add a field ([-f] name type dim [sizes]*)", mod_command_field_add},
    {"FIELD_DEL", "Delete a field (name)", mod_command_field_del},
    {"FIELD_SHOW", "Show the names of all fields in the path (path)", mod_command_field_show},
    {"FIELD_MOVE", "Move a field. ([-f] from to)", mod_command_field_move},
    {"FIELD_COPY", "Copy a field. ([-f] from to)", mod_command_field_copy},
    {"FIELD_XCOPY", "Copy a field to an already existing field. (from to)", mod_command_field_xcopy},
    {"FIELD_LOAD_ASCII", "Load an ascii-dump into a field (field filename)", mod_command_field_load_ascii},
    {"FIELD_SAVE_ASCII", "Save an ascii-dump of a field (field filename)", mod_command_field_save_ascii},
    {"FIELD_LOAD_RBD", "Load a rasterbuf from an MIREL-RBD file ([-f] field filename)",
     mod_command_field_load_rbd},
    {"FIELD_ADDLINK", "Add a symbolic link. ([-f] from to)", mod_command_field_addlink},
    {"FIELD_DELLINK", "Delete a link. (name)", mod_command_field_dellink},
    {"FIELD_SHOWLINK", "Show all links associated with the given path. (path)", mod_command_field_showlink},
    {"FIELD_MOVELINK", "Rename a link. ([-f] from to)", mod_command_field_movelink},
    {"FIELD_HATOP", "Use a 'hat operator' on the given field. (name radius height [maxerg])",
     mod_command_field_hatop},
    {},
};

ZT_COMMAND_MODULE(field, commands)
