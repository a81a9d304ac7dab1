// The handlers of the built-in commands, by the file that holds them. table.cpp gives them their names.
#pragma once

#include "language/command.h"

struct timer_entry;

// help.cpp
command_function tcp_cmd_help, tcp_cmd_man, tcp_cmd_apropos, tcp_cmd_debug, tcp_cmd_time;

// variables.cpp
command_function tcp_cmd_declare, tcp_cmd_undeclare, tcp_cmd_eval, tcp_cmd_echo, tcp_cmd_cecho,
    tcp_cmd_caption;

// voxel_search.cpp
command_function tcp_cmd_findvoxel, tcp_cmd_findvoxelcube, tcp_cmd_bfs;
// grow_region with the class that the current view paints with; 0 when the region is too large, too.
ZT_API int voxel_bfs(int x, int y, int z, int onlysteps);

// sync.cpp
command_function tcp_cmd_sync;

// control.cpp
command_function tcp_cmd_if, tcp_cmd_else, tcp_cmd_goto, tcp_cmd_loop_open, tcp_cmd_loop_close,
    tcp_cmd_loop_break, tcp_cmd_loop_continue, tcp_cmd_loop_case;
// Ends the first word at the cursor; `rest` receives what follows it, null when nothing does.
ZT_API int tcp_findknobs(char** cursor, char** rest);
// Runs a command in the current view; one that does not exist is answered twice, with 400 and 501.
ZT_API int tcp_execcommandparm(cmd_context* context, const char* command, char* parameters);

// macros.cpp
command_function tcp_cmd_runmacro, tcp_cmd_call, tcp_cmd_function, tcp_cmd_return, tcp_cmd_quit, tcp_cmd_exit;
ZT_API int tcp_cmd_runmacro_int(cmdentry* row, cmd_context* context, char* args);  // MACRO, for modules

// register.cpp
command_function tcp_cmd_register, tcp_cmd_unregister, tcp_cmd_resflags;

// session.cpp
command_function tcp_cmd_session_show, tcp_cmd_session_check, tcp_cmd_session_add, tcp_cmd_session_set;

// schedule.cpp
command_function tcp_cmd_schedule, tcp_cmd_usleep;

// waitbar.cpp
command_function tcp_cmd_waitbar;

// output.cpp
command_function tcp_cmd_mgi, tcp_cmd_script_output, tcp_cmd_scriptcache_flush;

// status_channel.cpp
command_function tcp_cmd_multicast, tcp_cmd_multicast_handler;

// timers.cpp
command_function tcp_cmd_timer_add, tcp_cmd_timer_event, tcp_cmd_timer_del;
ZT_API int tcp_cmd_timer_event_cb(timer_entry* timer, double now);  // queues an input event
// Schedules the timer's command line, which sees $root.global.event.
ZT_API int tcp_cmd_timer_add_cb(timer_entry* timer, double now);

// input.cpp
command_function tcp_cmd_getinput, tcp_cmd_event_inject, tcp_cmd_input_add, tcp_cmd_input_del,
    tcp_cmd_selection_set, tcp_cmd_clipboard_set, tcp_cmd_allow, cmd_font_load_ttf;

// process.cpp
command_function tcp_cmd_spawnprocess, tcp_cmd_spawn_bgtask, tcp_cmd_varfromprocess, tcp_cmd_cechoprocess,
    tcp_cmd_playaudio, tcp_cmd_file_view;

// volume_files.cpp
command_function tcp_cmd_load, tcp_cmd_merge, tcp_cmd_mergeclass, tcp_cmd_mergeroi, tcp_cmd_mergegrey,
    tcp_cmd_load_slices, tcp_cmd_save, tcp_cmd_saveP5, tcp_cmd_saveclass, tcp_cmd_savegrey;
