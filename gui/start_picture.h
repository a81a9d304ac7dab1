// What a window shows while the program starts.
#pragma once

#include "core/export.h"
#include "platform/ggi.h"

// "images/NAME.png" or ".ppm" of the shared data, else "images/start.png" or ".ppm". With `set_mode` the
// visual takes the picture's size. 0, or 1 when there is no picture.
ZT_API int intro_load(ggi_visual* visual, const char* name, int set_mode);
