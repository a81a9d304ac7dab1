// From recorded pictures to where they are wanted: the choice of a save plug-in, the names of its files, and
// the delivery of finished ones by other programs.
//
// A target is a path or begins with "file://", "dcmstore://", "ftp://", "lpr://" or "mailto:". A plug-in
// writes to the path that belongs to it and has that file delivered then:
//
//   const std::string path = module_save_get_temppath_for_uri(target);
//   ... write the file ...
//   return module_save_move_tempfile_to_uri(path.c_str(), target);
//
// The command lock is held; deliveries release it while they wait, so views and windows may end meanwhile.
#pragma once

#include "core/export.h"

struct var_scope;
struct view;
struct voxelfield;
struct window;

// "module:plug-in"; an empty text takes the one that $root.global.recordmode counts to. Null when there is
// none. The template makes the target's name; null or an empty one is $root.module.save.pathtemplate. The
// handle is the plug-in's.
ZT_API void* module_save_open(const char* plugin, const char* name_template, window* from, view* shown,
                              voxelfield* volume);
ZT_API int module_save_write(void* handle, const char* name_template, window* from, view* shown,
                             voxelfield* volume);
ZT_API int module_save_close(void* handle, window* from, view* shown, voxelfield* volume);

ZT_API const char* module_save_get_temppath_for_uri(const char* target);  // good until the next call
// 0 when it has arrived, and the temporary file is gone; else 1 or the status of the program that failed.
ZT_API int module_save_move_tempfile_to_uri(const char* temporary, const char* target);

// Without a plug-in: the picture of a view goes to the target as a PPM file, or into a command line behind
// "|". 0 when it has arrived.
ZT_API int save_view_picture(view* shown, const char* target);

void module_save_vars_init(var_scope* save);
