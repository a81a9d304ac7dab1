#include "modules/command/tagreach/tagreach.h"

static cmdentry commands[] = {
    voxel_command("MARKDG", "Depth-mark a range of greyscale values (from-to).", mod_command_tagreach_markdg),
    voxel_command("MARKDC", "Depth-mark a set of classes (set).", mod_command_tagreach_markdc),
    voxel_command("MARKDC_VIS", "Depth-mark visible classes.", mod_command_tagreach_markdc_vis),
    {"MARKDC_COPY", "Copy classes to parts of the depth field. (from to)", mod_command_tagreach_markdc_copy},
    voxel_command("MARKDD", "Depth-mark a range of depths (from-to).", mod_command_tagreach_markdd),
    voxel_command("MARKD_ALL", "Depth-mark all voxels to a fixed value (d).", mod_command_tagreach_markd_all),
    {"MARKDG_GRAD", "Put local gradient in depth. (mingrad maxgrad mindepth maxdepth)",
     mod_command_tagsort_markdg_grad},

    cmd_section("# complex markings"),
    {"MARKDG_CURVE", "Set depth field on curvature. (set delta)", mod_command_tagreach_markdg_curve},
    voxel_command("MAKEDIST", "Create distance speedup info.", mod_command_tagreach_makedist),
    voxel_command("CLASSTODEPTH", "Move classfield to the depthfield", mod_command_tagreach_classtodepth),
    {},
};

ZT_COMMAND_MODULE(tagreach, commands)
