// Recorded flights: a position file holds the camera of each frame, and a view plays it back.
//
// The file has a header line of 21 bytes, then a record of 15 doubles for each frame.
#pragma once

#include <cstdio>

#include "core/export.h"

struct view;

// A view's `playdir`. The steps, and what is shown once, end in PLAY_STOPPED.
enum play_direction : int {
  PLAY_STOPPED = 0,
  PLAY_FORWARD = 1,
  PLAY_STEP_FORWARD = 2,
  PLAY_SHOW = 3,  // the next record, again and again
  PLAY_FAST_FORWARD = 5,
  PLAY_BACKWARD = -1,
  PLAY_STEP_BACKWARD = -2,
  PLAY_FAST_BACKWARD = -5,
};

ZT_API void posfile_save(const view* where, FILE* file);
ZT_API int posfile_load(view* where, FILE* file);         // 1 at the end of the file, -1 without a view
ZT_API int posfile_skip(view* where, FILE* file, int n);  // records; 0, or nonzero before the first
ZT_API int posfile_stop(view* where);                     // 1 when nothing was played
ZT_API int posfile_isplaying(const view* where);
ZT_API void posfile_doplay(view* where);  // what is due in a frame
