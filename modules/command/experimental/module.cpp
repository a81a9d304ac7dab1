#include "modules/command/experimental/experimental.h"

static cmdentry commands[] = {
    voxel_command("FINDFORK2", "Find forking points (old new radius).", mod_command_experimental_filltofork2),
    voxel_command("FINDFORK3", "Find forking points (old new [tolerance]).",
                  mod_command_experimental_filltofork3),
    voxel_command("LOWCOMP", " (dir input borders output).", mod_command_experimental_lowcomp),
    {},
};

ZT_COMMAND_MODULE(experimental, commands)
