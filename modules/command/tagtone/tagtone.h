// Commands that change, filter and measure grey values, in "Norm" or in the back buffer.
#pragma once

#include "commands/voxel_call.h"
#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, tagtone);

ZT_API int mod_command_tagtone_markgc(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_markgc_mix(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_markgc_noise(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_markgc_fromrgb(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_markbitgd(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_tagtone_grey_add(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_grey_mult(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_markgg_delta(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_markgg_planeadd(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_markgg_imgsub(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_tagtone_filtsep_steepen(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_filtsep_minmax(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_filtsep_median(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_filtsep_gaussrank(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_tagtone_filt_median(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_filt_gaussmedian(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_filtb_median(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_filtb_gaussmedian(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_tagtone_copy_greytoback(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_copy_backtogrey(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_xchg_greyandback(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_mix_backtogrey(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_erase_back(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_tagtone_norm(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_norm2(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_normal_flip(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_normal_transp(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_normal_affin(cmdentry* row, cmd_context* context, char* args);

ZT_API int mod_command_tagtone_getstats(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagtone_gethistogram(cmdentry* row, cmd_context* context, char* args);

// What GETHISTOGRAM finds out about the classes of the first scratch set, in the first block.
struct grey_summary {
  int32_t count = 0;
  uint16_t min = 0, max = 0;
  double entropy = 0, relative_entropy = 0;
  double average = 0;
  uint32_t* histogram = nullptr;  // the caller's, of 65536 numbers
};
ZT_API int mod_command_tagtone_dogethistogram(grey_summary* summary);  // -1 without grey values
