// The view vectors: a second description of the camera, from which navigation works, and moves and turns
// that a user gives relative to what the view shows.
//
// The camera follows from the view vectors by the view's own turn (`viewturn`, degrees) and move
// (`viewmove`).
#pragma once

#include "core/export.h"

struct vector3;
struct view;

ZT_API void view_fromcamera(view* where);
ZT_API void view_tocamera(view* where);          // and announces it
ZT_API void view_tocamera_onlypos(view* where);  // keeps the camera's axes

// From (right, down, forward) into world coordinates; angles in radians about the right, forward and down
// axis, in this order. All return 0.
ZT_API int view_make_movevec_reltoview(const view* where, const vector3* vector, vector3* result);
ZT_API int view_make_scalematrix_reltoview(const view* where, const vector3* scale, double* matrix);
ZT_API int view_make_turnmatrix_reltoview(const view* where, double a, double b, double c, double* matrix);
