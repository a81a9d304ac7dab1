// What follows when the rays are drawn.
#pragma once

#include "view/render.h"

// Colours from depths in the modes that leave class rows and depths.
void render_postprocess(view* where, renderer* instance);
