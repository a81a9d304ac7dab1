#include "modules/command/kvf/kvf.h"

static cmdentry commands[] = {
    {"GETNOISE", "Estimate noise (x1 y1 z1 x2 y2 z2)", mod_command_kvf_noise},
    {"GETNOISE", "Estimate noise (typ x1 y1 z1 x2 y2 z2).", mod_command_kvf_noise},

    cmd_section("# Nonlinear gaussian based filters"),
    {"FILTB_KVF", "Nonlinear gaussian filter (sx sy sz sw [fx] [fy] [fz])", mod_command_kvf_kvf},
    {"FILTB_NLC", "Nonlinear coupling filter (sx sy sz sw [fx] [fy] [fz] [fw])", mod_command_kvf_nlc},
    {"FILTB_NLC2", "Nonlinear coupling filter (sx sy sz sw [fx] [fy] [fz] [fw])", mod_command_kvf_nlc2},

    cmd_section("# Nonlinear difference based filters"),
    {"FILTB_NLD", "Nonlinear difference filter (sx sy sz sw [fx] [fy] [fz] [fw])", mod_command_kvf_nld},
    {"FILTB_NLD_ADD", "Add result of nonlinear difference filter (sx sy sz sw [fx] [fy] [fz] [fw])",
     mod_command_kvf_nld_add},
    {"FILTB_NLD_POSADD",
     "Add result of nonlinear difference filter if positive. (sx sy sz sw [fx] [fy] [fz] [fw])",
     mod_command_kvf_nld_posadd},
    {"FILTB_NLD_NEGADD",
     "Add result of nonlinear difference filter if negative. (sx sy sz sw [fx] [fy] [fz] [fw])",
     mod_command_kvf_nld_negadd},

    cmd_section("# Nonlinear separated filters"),
    {"KVFS", "Nonlinear gaussian filter ([options] axis sigma sigmaw [fx])", mod_command_kvf_kvfs},
    voxel_command("KVFS_FIELD", "Filter (field axis sigma sigmaw fx).", mod_command_kvf_kvfs_field),
    {"KVFPN", "Separated nonlinear gaussian filter (axis sigma sigmaw fx dead)", mod_command_kvf_kvfpn},
    {"KVFPN2", "Separated nonlinear gaussian filter (axis sigma sigmaw fx dead)", mod_command_kvf_kvfpn2},
    {"KVFSAC", "Nonlinear gaussian filter (axis sigma sigmaw)", mod_command_kvf_kvfsac},
    voxel_command("FILTSEP_KVF_ZFROMB",
                  "Nonlinear gaussian filter - center from backbuffer (axis sigma sigmaw fx).",
                  mod_command_kvf_filtsep_kvf_zfromb),

    cmd_section("# Linear separated filters"),
    {"GDS_FIELD", "Linear differential gaussian (field axis sigma [amplify] [offset] [sigmafactor)",
     mod_command_kvf_gds_field},
    {},
};

ZT_COMMAND_MODULE(kvf, commands)
