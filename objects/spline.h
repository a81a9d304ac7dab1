// Bezier patches: bicubic surfaces over 4 x 4 control points that users place and shape in the scene.
#pragma once

#include <cstdint>

#include "core/export.h"
#include "core/vectors.h"
#include "platform/ggi.h"

enum spline_flags : uint32_t {
  SPLINE_BORDER = 0x1,
  SPLINE_GRID = 0x2,         // the lines between
  SPLINE_FRONT_LINES = 0x4,  // the parts in front of the picture
  SPLINE_BACK_LINES = 0x8,   // and behind it
  SPLINE_LABEL = 0x10,
  SPLINE_CUT = 0x20,  // where the patch goes into what the picture shows
  SPLINE_HANDLES = 0x40,
  SPLINE_FILL = 0x80,
  SPLINE_BACK_FILL = 0x100,
  SPLINE_SHADE = 0x200,
  SPLINE_NORMALS = 0x400,
};

struct spline {
  spline* next = nullptr;
  ggi_color color = {0xffff, 0xffff, 0xffff, 0xffff};
  char name[32] = "";
  int32_t visflags = 0x5f;
  vector3 points[4][4];  // along u, then v
  int32_t grid = 10;     // lines each way, at most 1000

  ZT_API_CLASS spline();  // a flat square
};

// The list, newest first. It does not own its patches.
ZT_API spline* splineroot;
ZT_API int spline_add(spline* patch);  // 1 when the patch or its name is listed
ZT_API int spline_del(spline* patch);  // takes it out of the list; 1 when it is not there
ZT_API int spline_check_exists(const spline* patch);
ZT_API spline* spline_get_bynumber(int n);
ZT_API spline* spline_get_byname(const char* name);

ZT_API double spline_get_cubic(double t, int i);  // Bernstein polynomial 0 to 3
ZT_API vector3 spline_get_cubic_3d(const spline& patch, double u, double v);
ZT_API vector3 spline_get_cubic_3d_norm(const spline& patch, double u, double v);
ZT_API vector3 spline_estimate_center(const spline& patch);

ZT_API void spline_move(spline* patch, int i, int j, const vector3& way);  // one point; outside: all
ZT_API void spline_transform(spline* patch, const affine_map& map);
ZT_API void spline_trapez(spline* patch);     // all points from the corners
ZT_API void spline_autoinner(spline* patch);  // the inner ones from those around
