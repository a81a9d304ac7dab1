// What follows when the rays are drawn, or the slices.
#pragma once

#include "view/render.h"

// Colours from depths in the modes that leave class rows and depths.
void render_postprocess(view* where, renderer* instance);

// Over the picture: the state of the view and the orientation cube.
void render_draw_overlay(view* where, renderer* instance);
// The same for slices, which show neither the cube nor modes of movement.
void render_draw_overlay_xy(view* where, renderer* instance);
