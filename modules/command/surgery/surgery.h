// Finds and measures structures: regions and what they touch, centres, lengths, projections, tubes.
#pragma once

#include "commands/voxel_call.h"
#include "language/module.h"

ZT_MODULE(command, surgery);

ZT_API int mod_command_surgery_find_neighbours(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_surgery_find_dg_neighbours(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_surgery_find_dg_adjpatches(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_surgery_find_cog(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_surgery_findg_cog(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_surgery_find_moments(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_surgery_find_closest(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_surgery_curvelen(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_surgery_project_to_field(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg_line(cmdentry* row, cmd_context* context, char* args);
