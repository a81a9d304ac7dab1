// Commands that edit the tags of the current volume, the upper four bits of "Norm", and keep the grey values
// below them. They are found where a view shows the tags.
#pragma once

#include "language/command.h"

int mod_render_class_fillconnected(cmdentry* row, cmd_context* context, char* args);
int mod_render_class_findcolor(cmdentry* row, cmd_context* context, char* args);
int mod_render_class_halfdilate1d(cmdentry* row, cmd_context* context, char* args);
int mod_render_class_halfdilate(cmdentry* row, cmd_context* context, char* args);
int mod_render_class_dilate(cmdentry* row, cmd_context* context, char* args);
int mod_render_class_markcc(cmdentry* row, cmd_context* context, char* args);
int mod_render_class_markcd(cmdentry* row, cmd_context* context, char* args);
