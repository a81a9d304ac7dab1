// Flies a view through hollow structures: towards the farthest point that it sees, away from near walls.
//
// It looks at the depths of the view's own picture and moves the view vectors; whoever calls it derives the
// camera from them.
#pragma once

#include <cstdint>

#include "core/export.h"

struct view;

// A view's `autonavigate`.
enum autopilot_flags : uint32_t {
  AUTOPILOT_ON = 0x1,  // for the frame
  AUTOPILOT_FORWARD = 0x2,
  AUTOPILOT_STEER = 0x4,
  AUTOPILOT_SLIDE = 0x8,       // away from walls
  AUTOPILOT_ROLL = 0x10,       // until $root.module.internal.autopilot.rolldown is below
  AUTOPILOT_TURN_AWAY = 0x20,  // where there is no way ahead
  AUTOPILOT_RECORD = 0x40,     // the way as a mesh
};

ZT_API int autopilot_init();  // publishes the settings; 1 without a place for them
// One step; -1 when the view has no picture.
ZT_API int autopilot(view* where, uint32_t flags);
