#include "modules/command/tagsort/tagsort.h"

#include "commands/voxel_call.h"

static cmdentry commands[] = {
    cmd_section("# Change class dependent on current class"),
    voxel_command("MARKCC", "Remark classes (fromset toset).", mod_command_tagsort_markcc),
    {"MARKC_MAP", "Set a range of the classmap (fromset toset)", mod_command_tagsort_markc_map},
    voxel_command("MARKCC_SIZE",
                  "Remark all connected areas dependent on size (size fromset smallset bigset).",
                  mod_command_tagsort_markcc_size),
    voxel_command("MARKCC_SIZE2D",
                  "Remark 2D connected areas dependent on size (axis size fromset smallset bigset).",
                  mod_command_tagsort_markcc_size2d),
    voxel_command("MARKCC_UNBOUNDED2D", "Remark 2D connected areas that hit the border (axis fromset toset).",
                  mod_command_tagsort_markcc_unbounded2d),
    voxel_command("MARKCC_CONNECTED2D", "Fill connected area ([opts] axis x y z targetset [sourceset])",
                  mod_command_tagsort_markcc_connected2d),
    voxel_command("MARKCC_CONNECTED", "Fill a connected area ([opt] x y z targetset [sourceset] [maxsteps])",
                  mod_command_tagsort_markcc_connected),
    voxel_command("MARKCC_CONNECTED_VIS",
                  "Visibly fill a connected area (x y z targetset [sourceset] [maxsteps])",
                  mod_command_tagsort_markcc_connected_vis),
    voxel_command("MARKCC_CONNECTED_CUT", "Fill connected area, honor overlay (x y z targetset steps)",
                  mod_command_tagsort_markcc_connected_cut),
    voxel_command("MARKCC_KILL_FACE",
                  "Start MARKCC_CONNECTED for every voxel on given face (axisset sourceset targetset)",
                  mod_command_tagsort_markcc_kill_face),
    voxel_command("MARKCC_DILATE", "Dilate class from by size to to (size from to [only]).",
                  mod_command_tagsort_markcc_dilate),
    voxel_command("MARKCC_HALFDILATE",
                  "Dilate class from by size (positive dir only) to to (size from to [only]).",
                  mod_command_tagsort_markcc_halfdilate),
    voxel_command("MARKCC_HALFDILATE1D",
                  "Dilate class from along given half-axes by size to to (size from to [only]).",
                  mod_command_tagsort_markcc_halfdilate1d),

    cmd_section("# Change class dependent on depth field"),
    voxel_command("MARKCD", "Mark a range of depth values (d d from to).", mod_command_tagsort_markcd),

    cmd_section("# Change class dependent on greyscale field"),
    voxel_command("MARKCG", "Mark a range of greyscale values (d d from to).", mod_command_tagsort_markcg),
    voxel_command("GREYTOCLASS", "Move a greyrange to the classfield (from to)",
                  mod_command_tagsort_greytoclass),

    cmd_section("# Change class dependent other conditions, like geometry"),
    voxel_command("MARKC_ALL", "Set all classes to a single value (to).", mod_command_tagsort_all),
    {},
};

ZT_COMMAND_MODULE(tagsort, commands)
