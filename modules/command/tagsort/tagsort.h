// Commands that mark voxels: they change "Class", by what a voxel is, where it lies or what it touches.
#pragma once

#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, tagsort);

// remap.cpp
command_function mod_command_tagsort_markcc, mod_command_tagsort_markc_map, mod_command_tagsort_markcd,
    mod_command_tagsort_markcg, mod_command_tagsort_greytoclass, mod_command_tagsort_all;
// profiles.cpp
command_function mod_command_tagsort_markcg_nearby, mod_command_tagsort_cg_ramp,
    mod_command_tagsort_markcg_grad, mod_command_tagsort_markcg_ridge;
// surface_fills.cpp
command_function mod_command_tagsort_fill_nlc, mod_command_tagsort_fill_nlcp;
// normals.cpp
command_function mod_command_tagsort_fill_bound_norm, mod_command_tagsort_markcg_norm;
// polyps.cpp
command_function mod_command_tagsort_markcg_polyp;
// fine_polyps.cpp
command_function mod_command_tagsort_markcg_polyp_sv;
// surface_classes.cpp
command_function mod_command_tagsort_markcg_surfclass;
// quills.cpp
command_function mod_command_tagsort_hedgehog;
// components.cpp
command_function mod_command_tagsort_markcc_size, mod_command_tagsort_markcc_size2d,
    mod_command_tagsort_markcc_unbounded2d;
// fills.cpp
command_function mod_command_tagsort_markcc_connected, mod_command_tagsort_markcc_connected_vis,
    mod_command_tagsort_markcc_connected_cut, mod_command_tagsort_markcc_connected2d,
    mod_command_tagsort_markcc_kill_face;
ZT_API int mod_command_tagsort_fillconnected_int(cmdentry* row, cmd_context* context, char* args,
                                                 int visible);
// dilation.cpp
command_function mod_command_tagsort_markcc_dilate, mod_command_tagsort_markcc_halfdilate,
    mod_command_tagsort_markcc_halfdilate1d;
// cleaning.cpp
command_function mod_command_tagsort_markcc_killside, mod_command_tagsort_markcc_most;
// borders.cpp
command_function mod_command_tagsort_markcc_border, mod_command_tagsort_markcc_flood,
    mod_command_tagsort_markcc_flood_dg;
// skeleton.cpp
command_function mod_command_tagsort_markcc_toposkel;
// hulls.cpp
command_function mod_command_tagsort_markcc_hull, mod_command_tagsort_markcc_hull2d,
    mod_command_tagsort_markcc_hull2d_ang;
// shapes.cpp
command_function mod_command_tagsort_cube, mod_command_tagsort_cutcube, mod_command_tagsort_sphere,
    mod_command_tagsort_cutsphere;
// planes.cpp
command_function mod_command_tagsort_cutsphere_inview, mod_command_tagsort_plane, mod_command_tagsort_plane2;
// picture.cpp
command_function mod_command_tagsort_markc_renderer;
// queries.cpp
command_function mod_command_tagsort_histogram, mod_command_tagsort_getdiameter;
