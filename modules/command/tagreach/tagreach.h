// Commands that write "Depth": marks for what shall be drawn, distance maps, or values to see.
#pragma once

#include "commands/voxel_call.h"
#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, tagreach);

ZT_API int mod_command_tagreach_markdg(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagreach_markdc(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagreach_markdc_vis(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagreach_markdc_copy(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagreach_markdd(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagreach_markd_all(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagreach_markdg_curve(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagreach_makedist(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagreach_classtodepth(cmdentry* row, cmd_context* context, char* args);

// Named like its relatives, which mark classes.
ZT_API int mod_command_tagsort_markdg_grad(cmdentry* row, cmd_context* context, char* args);
