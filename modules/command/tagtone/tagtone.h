// Commands that change, filter and measure grey values, in "Norm" or in the back buffer.
#pragma once

#include "commands/voxel_call.h"
#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, tagtone);

// classes.cpp
command_function mod_command_tagtone_markgc, mod_command_tagtone_markgc_mix, mod_command_tagtone_markbitgd;
// noise.cpp
command_function mod_command_tagtone_markgc_noise;
// rgb.cpp
command_function mod_command_tagtone_markgc_fromrgb;
// arithmetic.cpp
command_function mod_command_tagtone_grey_add, mod_command_tagtone_grey_mult,
    mod_command_tagtone_markgg_delta, mod_command_tagtone_markgg_planeadd, mod_command_tagtone_markgg_imgsub;
// line_filters.cpp
command_function mod_command_tagtone_filtsep_steepen, mod_command_tagtone_filtsep_minmax,
    mod_command_tagtone_filtsep_median, mod_command_tagtone_filtsep_gaussrank;
// medians.cpp
command_function mod_command_tagtone_filt_median, mod_command_tagtone_filt_gaussmedian,
    mod_command_tagtone_filtb_median, mod_command_tagtone_filtb_gaussmedian;
// back_buffer.cpp
command_function mod_command_tagtone_copy_greytoback, mod_command_tagtone_copy_backtogrey,
    mod_command_tagtone_xchg_greyandback, mod_command_tagtone_mix_backtogrey, mod_command_tagtone_erase_back;
// normals.cpp
command_function mod_command_tagtone_norm, mod_command_tagtone_norm2, mod_command_tagtone_normal_flip,
    mod_command_tagtone_normal_transp, mod_command_tagtone_normal_affin;
// statistics.cpp
command_function mod_command_tagtone_getstats, mod_command_tagtone_gethistogram;

// What GETHISTOGRAM finds out about the classes of the first scratch set, in the first block.
struct grey_summary {
  int32_t count = 0;
  uint16_t min = 0, max = 0;
  double entropy = 0, relative_entropy = 0;
  double average = 0;
  uint32_t* histogram = nullptr;  // the caller's, of 65536 numbers
};
ZT_API int mod_command_tagtone_dogethistogram(grey_summary* summary);  // -1 without grey values
