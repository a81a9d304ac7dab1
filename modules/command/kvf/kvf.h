// Filters that keep edges: neighbours count by their distance and by how far their values are. And how much
// noise there is.
#pragma once

#include "commands/voxel_call.h"
#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, kvf);

// noise.cpp
command_function mod_command_kvf_noise;
// cubes.cpp
command_function mod_command_kvf_kvf, mod_command_kvf_nlc, mod_command_kvf_nlc2, mod_command_kvf_nld,
    mod_command_kvf_nld_add, mod_command_kvf_nld_posadd, mod_command_kvf_nld_negadd;
// lines.cpp
command_function mod_command_kvf_kvfs, mod_command_kvf_kvfpn, mod_command_kvf_kvfpn2, mod_command_kvf_kvfsac,
    mod_command_kvf_filtsep_kvf_zfromb;
// fields.cpp
command_function mod_command_kvf_kvfs_field, mod_command_kvf_gds_field;
