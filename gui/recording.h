// Recording: views and windows that have an open save plug-in give it a picture for every frame in which
// their content changed, or as many as real time asks for.
#pragma once

#include "core/export.h"

struct view;
struct window;

ZT_API int save_all_windows_and_views();  // at the end of each frame
// Give as many pictures as that to the plug-ins. How many views and windows did.
ZT_API int view_save_all(int frames);
ZT_API int window_save_all(int frames);
ZT_API int window_settovars(const window* from);  // into the metadata of the current volume

// How many pictures cover that time, in seconds. `owed` is kept between the calls: the time that is not
// covered yet, or below 0 what was covered too early.
int recorded_frames(double elapsed, double period, double* owed);

// For those that end.
ZT_API void window_stop_recording(window* which);
ZT_API void view_stop_recording(view* where);
