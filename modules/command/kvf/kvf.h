// Filters that keep edges: neighbours count by their distance and by how far their values are. And how much
// noise there is.
#pragma once

#include "commands/voxel_call.h"
#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, kvf);

ZT_API int mod_command_kvf_noise(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_kvf_kvf(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_nlc(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_nlc2(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_nld(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_nld_add(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_nld_posadd(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_nld_negadd(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_kvf_kvfs(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_kvfpn(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_kvfpn2(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_kvfsac(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_filtsep_kvf_zfromb(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_kvf_kvfs_field(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_kvf_gds_field(cmdentry* row, cmd_context* context, char* args);
