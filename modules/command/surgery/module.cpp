#include "modules/command/surgery/surgery.h"

static cmdentry commands[] = {
    cmd_section("# Finding specific voxels or coordinates"),
    voxel_command("FIND_NEIGHBOURS", "Find neighbours (startvoxel from to cornercol outfd).",
                  mod_command_surgery_find_neighbours),
    voxel_command("FIND_DG_NEIGHBOURS", "Find DG differing neighbours (set outfd).",
                  mod_command_surgery_find_dg_neighbours),
    voxel_command("FIND_DG_ADJPATCHES", "Find DG adjacent patches (myset patchset minnum outfd).",
                  mod_command_surgery_find_dg_adjpatches),
    voxel_command("FIND_COG", "Find center of gravity (startvoxel tgtclass [from]).",
                  mod_command_surgery_find_cog),
    {"FINDG_COG", "Find COG based on grey values ([-c] startvec radiusvec [min] [max] [repeats])",
     mod_command_surgery_findg_cog},
    {"FIND_MOMENTS", "Find the center of gravity and inertial ellipsoid ([-g] [-c] inputset)",
     mod_command_surgery_find_moments},
    voxel_command("FIND_CLOSEST", "Find closest voxel (startvoxel centervoxel tgtclass [from]).",
                  mod_command_surgery_find_closest),

    cmd_section("# Measuring distances"),
    {"MEASURE_CURVELEN", "Measure slightly curved lengths (startvec endvec bucketwidth targetcol)",
     mod_command_surgery_curvelen},
    {"PROJECT_TO_FIELD", "Project a parallelepiped to a field (field startvec dirvecs[3] steps[3])",
     mod_command_surgery_project_to_field},
    {"MARKCG_LINE", "Try to find line/tube-like structures ([-sca] [-t tangfac] from to greydiff maxradius)",
     mod_command_tagsort_markcg_line},
    {},
};

ZT_COMMAND_MODULE(surgery, commands)
