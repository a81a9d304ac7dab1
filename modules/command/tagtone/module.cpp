#include "modules/command/tagtone/tagtone.h"

// The minimum tells the handler which of the two it is.
constexpr cmdentry rank_command(const char* name, const char* help, double minimum) {
  cmdentry row = voxel_command(name, help, mod_command_tagtone_filtsep_minmax);
  row.minimum = minimum;
  return row;
}

static cmdentry commands[] = {
    cmd_section("# Setting grey values"),
    voxel_command("MARKGC", "Set grey values for a classset (classset targetgrey).",
                  mod_command_tagtone_markgc),
    voxel_command("MARKGC_MIX", "Mix in a grey values for a classset (classset targetgrey mix).",
                  mod_command_tagtone_markgc_mix),
    {"MARKGC_NOISE", "Add noise to the grey values ([-d dist][-c combine][-s seed] sigma mu [class])",
     mod_command_tagtone_markgc_noise},

    cmd_section("# Changing grey values"),
    voxel_command("MARKGG_ADD", "Add to grey values for a class (offset [class]).",
                  mod_command_tagtone_grey_add),
    voxel_command("MARKGG_MULT", "Multiply grey values for a class (factor [class]).",
                  mod_command_tagtone_grey_mult),
    {"MARKGG_DELTA", "Delta-ify the grey field. ([-i])", mod_command_tagtone_markgg_delta},
    voxel_command("MARKGG_PLANEADD",
                  "Add a plane to all grey values (axis planenum [planefact] [bgfact] [offset]).",
                  mod_command_tagtone_markgg_planeadd),
    {"MARKGG_IMGSUB",
     "Subtract [hyper-]plane from all others. ([opt] maskvector [planefact] [bgfact] [offset])",
     mod_command_tagtone_markgg_imgsub},

    cmd_section("# Filtering grey values"),
    voxel_command("FILTSEP_STEEPEN", "Steepen borders (axis size left right).",
                  mod_command_tagtone_filtsep_steepen),
    rank_command("FILTSEP_MIN", "1D minimum operator (axis size fromset toset).", -1),
    rank_command("FILTSEP_MAX", "1D maximum operator (axis size fromset toset).", 1),
    voxel_command("FILTSEP_MEDIAN", "1D median operator (axis size fromset toset).",
                  mod_command_tagtone_filtsep_median),
    voxel_command("FILTSEP_GAUSSRANK", "Gauss ranking operator (axis sigma size rank fromset toset).",
                  mod_command_tagtone_filtsep_gaussrank),
    voxel_command("FILT_MEDIAN", "recursive median operator (size).", mod_command_tagtone_filt_median),
    voxel_command("FILT_GAUSSMEDIAN", "recursive gaussmedian operator (sigma [width]).",
                  mod_command_tagtone_filt_gaussmedian),

    cmd_section("# Filters requiring backing store"),
    voxel_command("FILTB_MEDIAN", "median operator (size).", mod_command_tagtone_filtb_median),
    voxel_command("FILTB_GAUSSMEDIAN", "gaussmedian operator (sigma [width]).",
                  mod_command_tagtone_filtb_gaussmedian),

    cmd_section("# Backing store operations"),
    voxel_command("COPY_GREYTOBACK", "Copy grey values to backing store",
                  mod_command_tagtone_copy_greytoback),
    voxel_command("COPY_BACKTOGREY", "Restore grey values from backing store",
                  mod_command_tagtone_copy_backtogrey),
    voxel_command("XCHG_GREYANDBACK", "Exchange grey values and backing store",
                  mod_command_tagtone_xchg_greyandback),
    voxel_command("MIX_BACKTOGREY", "Mix backing store to grey values(factor)",
                  mod_command_tagtone_mix_backtogrey),
    voxel_command("ERASE_BACK", "Erase backing store", mod_command_tagtone_erase_back),

    cmd_section("# Statistics on grey values"),
    {"GETSTATS", "Get statistics ([set]).", mod_command_tagtone_getstats},
    {"GETHISTOGRAM", "Get histogram ([set]).", mod_command_tagtone_gethistogram},

    cmd_section("# Creating normals"),
    voxel_command("NORM2", "Create normals ([surfaceset] [innerset] [sigma] [sigmago] [minlen]).",
                  mod_command_tagtone_norm2),
    voxel_command("NORM", "Create normals (targetclass [sigma factor type minlen]).",
                  mod_command_tagtone_norm),

    cmd_section("# Changing normals"),
    voxel_command("NORMAL_FLIP", "flip sides of a class", mod_command_tagtone_normal_flip),
    voxel_command("NORMAL_TRANSP", "Set normals to cause transparent rendering (transparency classset)",
                  mod_command_tagtone_normal_transp),
    {"NORMAL_AFFIN", "Apply an affine transform to normals. (classset aphi bphi atheta btheta)",
     mod_command_tagtone_normal_affin},

    cmd_section("# Bitops on grey values"),
    voxel_command("MARKBITGD", "Make bit operations on grey for depth (mask newbits depth)",
                  mod_command_tagtone_markbitgd),
    voxel_command("MARKGC_FROMRGB", "Convert an RGB image to class/grey (classset).",
                  mod_command_tagtone_markgc_fromrgb),
    {},
};

ZT_COMMAND_MODULE(tagtone, commands)
