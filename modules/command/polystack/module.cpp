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

    cmd_section("# Several volumes"),
    {"VOL_JOIN", "Join the selected volumes along an axis (axis)", vol_join},
    {"VOL_GROUP", "Sort and group volumes by their metadata (operation ...)", vol_group},
    {},
};

int mod_command_polystack_init(void*) {
  if (!module_matches_host()) return 1;
  return command_register(&global_state.command, "polystack", commands,
                          reinterpret_cast<resource_owner>(mod_command_polystack_init), 3, 500);
}

int mod_command_polystack_exit(void*) { return command_unregister(&global_state.command, "polystack"); }
