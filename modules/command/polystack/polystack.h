// Commands on whole volumes: making, choosing and ending them, their sizes, and how several become one.
#pragma once

#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, polystack);

int vol_add(cmdentry* row, cmd_context* context, char* args);
int vol_del(cmdentry* row, cmd_context* context, char* args);
int vol_set(cmdentry* row, cmd_context* context, char* args);
int vol_cut(cmdentry* row, cmd_context* context, char* args);
int vol_pad(cmdentry* row, cmd_context* context, char* args);
int vol_resample(cmdentry* row, cmd_context* context, char* args);
int vol_swap(cmdentry* row, cmd_context* context, char* args);
int vol_unmosaic(cmdentry* row, cmd_context* context, char* args);
int vol_join(cmdentry* row, cmd_context* context, char* args);
int vol_group(cmdentry* row, cmd_context* context, char* args);

int vol_collapse(cmdentry* row, cmd_context* context, char* args);
int vol_subsample(cmdentry* row, cmd_context* context, char* args);
int vol_dti(cmdentry* row, cmd_context* context, char* args);
int vol_glm(cmdentry* row, cmd_context* context, char* args);
