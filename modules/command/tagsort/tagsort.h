// Commands that mark voxels: they change "Class", by what a voxel is, where it lies or what it touches.
#pragma once

#include "language/command.h"
#include "language/module.h"

ZT_MODULE(command, tagsort);

ZT_API int mod_command_tagsort_markcc(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markc_map(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcd(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_greytoclass(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg_nearby(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_cg_ramp(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_fill_nlc(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_fill_nlcp(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_fill_bound_norm(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg_norm(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg_grad(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg_ridge(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg_polyp(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg_polyp_sv(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcg_surfclass(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_hedgehog(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_all(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_size(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_size2d(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_unbounded2d(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_fillconnected_int(cmdentry* row, cmd_context* context, char* args,
                                                 int visible);
ZT_API int mod_command_tagsort_markcc_connected(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_connected_vis(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_connected_cut(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_connected2d(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_kill_face(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_dilate(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_halfdilate(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_halfdilate1d(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_killside(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_most(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_border(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_flood(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_flood_dg(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_toposkel(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_hull(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_hull2d(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markcc_hull2d_ang(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_cube(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_cutcube(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_sphere(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_cutsphere(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_cutsphere_inview(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_plane(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_plane2(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_markc_renderer(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_histogram(cmdentry* row, cmd_context* context, char* args);
ZT_API int mod_command_tagsort_getdiameter(cmdentry* row, cmd_context* context, char* args);

ZT_API uint8_t bigmap[256];  // from the classes of large areas to those of small ones, by MARKCC_SIZE
