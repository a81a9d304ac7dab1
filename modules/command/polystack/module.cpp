#include "modules/command/polystack/polystack.h"

static cmdentry commands[] = {
    cmd_section("# Volumes"),
    {"VOL_ADD", "Make a new volume (name sizes)", vol_add},
    {"VOL_DEL", "End a volume (volume)", vol_del},
    {"VOL_SET", "Choose the current volume (name)", vol_set},

    cmd_section("# Sizes of the current volume"),
    {"VOL_CUT", "Cut to the clip box, or to what has some classes ([classes])", vol_cut},
    {"VOL_PAD", "Add empty space around the voxels (sizes [position])", vol_pad},
    {"VOL_RESAMPLE", "Make an axis finer, or coarser below 0 (axis factor)", vol_resample},
    {"VOL_SWAP", "Exchange two axes (axis axis)", vol_swap},
    {"VOL_UNMOSAIC", "Take pictures apart that show many slices (across down)", vol_unmosaic},

    cmd_section("# Several volumes"),
    {"VOL_JOIN", "Join the selected volumes along an axis (axis)", vol_join},
    {"VOL_GROUP", "Sort and group volumes by their metadata (operation ...)", vol_group},

    cmd_section("# New volumes from series"),
    {"VOL_COLLAPSE", "Reduce a volume along an axis (source name axis mode [numbers])", vol_collapse},
    {"VOL_SUBSAMPLE", "Make one voxel of several (source name fx fy fz mode)", vol_subsample},
    {"VOL_DTI", "Map the diffusion tensors of a series (source name axis map)", vol_dti},
    {"VOL_GLM", "Fit a linear model to a series (source name axis design column [map])", vol_glm},
    {},
};

ZT_COMMAND_MODULE(polystack, commands)
